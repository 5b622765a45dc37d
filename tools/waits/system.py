"""All functions of the kernel: who calls whom, what is held there, and who waits for what."""

import collections
import re

from dump import split
from kernel import (CALLS_ALL, FAULT, GIVES, LEFT_OUT, NEEDED, NEEDED_LATER, REGISTERS, SAME, TAKES,
                    THREADS_ONLY, TOUCHES, TRIES, TRIES_IF, TRUE_IF_TAKEN, WAITS, ZERO_IF_TAKEN)

# A lock that is held, by a guard if that has a name here. As long as nobody has looked at the
# result of taking it, it is held only if that was 0 (`zero`), or was not. `again`: it is the
# caller's, and had been given back for a while.
Held = collections.namedtuple("Held", "lock guard result zero again",
                              defaults=("", None, None, False))
# What a function holds at some point, and what it has given back of its callers' locks.
State = collections.namedtuple("State", "held given")
NOTHING = State(frozenset(), frozenset())
Parameter = collections.namedtuple("Parameter", "number")

OF_ONE_SOURCE = re.compile(r"_Z[NKZ]*L|.*_GLOBAL__N_")
COMMON_NAMES = {"lock", "lock_", "mutex", "mutex_", "mtx", "mtx_", "interlock", "rw_lock", "lk"}
SHARED_FIELDS = {"function"}  # what threads and work queues are given has that name, too
LEAST_SPIN_LEVEL = 3  # IPL_VM
LEAVES = TOUCHES | WAITS.keys()


def record(text):
    """`struct 5mount * mp` -> `mount`"""
    match = re.search(r"(?:struct|union|class) \d*([\w:]+)", text or "")
    return match and match[1]


def line_of(call):
    return int(call.place.split(":")[1])


def either(a, b):
    """Where two ways meet."""
    perhaps = {h._replace(result=h.result or "?") for h in a.held ^ b.held}
    return State(a.held & b.held | perhaps, a.given & b.given)


class System:
    def __init__(self, units, sources, allowed):
        """`units`: the functions of each source. `sources`: the texts of all files, headers too.
        `allowed`: lines of tools/waits/allowed, without reasons."""
        self.functions, self.units = {}, {}
        self.by_title, self.by_record = collections.defaultdict(list), collections.defaultdict(list)
        for unit, functions in sorted(units.items()):
            names = self.units[unit] = {}
            for f in functions:
                key = names[f.name] = f"{f.name} {unit}" if OF_ONE_SOURCE.match(f.name) else f.name
                if key in self.functions:
                    continue
                f.unit, f.key = unit, key
                self.functions[key] = f
                self.by_title[f.title].append(key)
                if len(f.parameters) == 1 and (name := record(f.types[f.parameters[0]])):
                    self.by_record[name].append(key)
        self.allowed, self.used = allowed, set()
        self.find_tables(sources)
        self.resolved = {}
        self.find_effects()
        self.spin = self.spin_locks()
        self.find_given_locks()
        self.needed = self.find_needed()

    def faults(self):
        """What nobody has allowed, as find_pairs() gives it."""
        return {(lock, what, holder): path
                for (lock, what, holder), path in sorted(self.find_pairs().items())
                if lock not in self.spin and (what == "PAGE" or lock in self.needed) and
                not self.is_allowed(f"{lock} {what} {holder}", f"{lock} {what} *")}

    def is_allowed(self, *lines):
        """Does tools/waits/allowed have one of these?"""
        found = self.allowed.intersection(lines)
        self.used |= found
        return bool(found)

    # Who calls whom.

    def find_tables(self, sources):
        """Which functions may a field point to? Tables say it, `.fo_read = pipe_read`, and code."""
        self.fields = collections.defaultdict(dict)
        self.pointers = {}  # constant ones, and lists of them, by which the core calls up
        for path, text in sources.items():
            for name, one, list_ in re.findall(
                    r"constinit [\w ]+\*const (\w+)(?:\[\])? = (?:(\w+)|\{([\w,\s]+)\});", text):
                keys = sum([self.by_title.get(to, []) for to in [one, *split(list_)]], [])
                self.pointers[name] = dict.fromkeys(keys)
            for field, name in re.findall(r"\.(\w+)\s*=\s*&?(\w+)\b(?!\s*[(.\-])", text):
                alike = self.by_title.get(name, ())
                near = [key for key in alike if self.functions[key].unit == path]
                self.fields[field].update(dict.fromkeys(near or [k for k in alike if " " not in k]))
        self.handed = collections.defaultdict(dict)  # to a function, as which of its parameters
        for _ in range(3):
            for f in self.functions.values():
                for call in sum(f.blocks.values(), []):
                    for number, text in enumerate(call.arguments):
                        name = f.origin(text).lstrip("&")
                        if name in f.parameters:
                            given = self.handed.get((f.key, f.parameters.index(name)))
                        else:
                            given = {key: None} if (key := self.named(f, name)) else None
                        if given and (to := self.named(f, call.function)):
                            self.handed[to, number].update(given)
        for f in self.functions.values():
            for place, values in f.values.items():
                if field := re.search(r"(?:->|\.)(\w+)(\[.*\])?$", place):
                    for value in values:
                        if key := self.named(f, value.lstrip("&")):
                            self.fields[field[1]][key] = None

    def named(self, f, name):
        """The function of that name, as `f` sees it."""
        return self.units[f.unit].get(name) or (name if name in self.functions else None)

    def title(self, f, call):
        key = self.named(f, call.function)
        return self.functions[key].title if key else call.function

    def targets(self, f, call):
        """The functions that a call may lead to."""
        if id(call) not in self.resolved:
            key = self.named(f, call.function)
            if key and self.functions[key].title == CALLS_ALL:
                found = [*self.pointers.get(f.origin(call.arguments[0]).lstrip("&"), ())]
            else:
                found = [key] if key else self.pointed_to(f, call)
            self.resolved[id(call)] = found
        return self.resolved[id(call)]

    def pointed_to(self, f, call):
        given = [record(f.type_of(f.origin(a).lstrip("&"))) for a in call.arguments]
        if len(given) == 1 and re.match(r"vop_\w+_args", given[0] or ""):
            return self.by_record[given[0]]
        name = f.origin(call.function)
        if name in self.pointers:
            return [*self.pointers[name]]
        found = dict(self.handed.get((f.key, f.parameters.index(name)), {})) \
            if name in f.parameters else {}
        for value in f.values.get(call.function, ()):
            if field := re.search(r"(?:->|\.)(\w+)(\[.*\])?$", f.origin(value)):
                found.update({} if field[1] in SHARED_FIELDS else self.fields.get(field[1], {}))
        return [key for key in found if self.fits(self.functions[key], given)]

    def fits(self, to, given):
        """Could the function be called with such records?"""
        wanted = [record(to.types[name]) for name in to.parameters]
        return len(wanted) == len(given) and all(
            not a or not b or a == b for a, b in zip(wanted, given))

    def goes_on(self, f, call):
        """The functions that a call leads to, as far as they matter."""
        title = self.title(f, call)
        if LEFT_OUT.fullmatch(title) or REGISTERS.fullmatch(title):
            return []
        return [key for key in self.targets(f, call)
                if not self.is_allowed(f"{f.title} > {self.functions[key].title}")]

    # Locks.

    def lock(self, f, text, depth=0):
        """The name of a lock, or the parameter that it is. None: nobody knows."""
        text = f.origin(text).lstrip("&*")
        if text in f.parameters:
            return Parameter(f.parameters.index(text))
        if match := re.match(r"([\w.$]+) \((.*)\)$", text):
            to = self.functions.get(self.named(f, match[1]))
            if not to or depth == 4 or "return" not in to.values:
                return match[1]
            lock = self.lock(to, to.values["return"][0], depth + 1)
            return self.bound(f, split(match[2]), lock)
        parts = re.split(r"->|\.(?=[A-Za-z_])", re.sub(r"\bD\.\d+\.", "", text.split("[")[0]))
        if len(parts) == 1 and (parts[0] == "0B" or f.type_of(parts[0])):
            return None
        name = re.sub(r"^_ZL?\d+", "", parts[-1])
        if name not in COMMON_NAMES:
            return None if name.isdigit() else SAME.get(name, name)
        owner = re.sub(r"^_ZL?\d+", "", parts[-2]) if len(parts) > 1 else "?"
        return f"{record(f.type_of(owner)) or owner}.{name}"

    def bound(self, f, arguments, what):
        """The lock that a function means that is called with these arguments."""
        if isinstance(what, Parameter):
            return self.lock(f, arguments[what.number]) if what.number < len(arguments) else None
        return what

    def locks_of(self, f, call, what):
        """Those that an entry of TAKES or GIVES means."""
        if isinstance(what, int):
            return {self.lock(f, call.arguments[what])}
        return {what} if isinstance(what, str) else {*what}

    def step(self, f, call, state):
        """The state after a call."""
        title, result, guard = self.title(f, call), None, ""
        if title in TAKES:
            takes, gives = self.locks_of(f, call, TAKES[title]), set()
            if title in TRUE_IF_TAKEN or title in ZERO_IF_TAKEN:
                result = call.result
        elif title in GIVES:
            takes, gives = set(), self.locks_of(f, call, GIVES[title])
        else:
            targets = self.targets(f, call)
            effect = self.effects.get(targets[0], ((), ())) if len(targets) == 1 else ((), ())
            takes, gives = ({self.bound(f, call.arguments, lock) for lock in locks}
                            for locks in effect)
            if "::" in title and call.arguments and re.match(r"&\w+$", call.arguments[0]):
                guard = call.arguments[0]
        if not takes and not gives and "::~" not in title:
            return state
        mine = {h for h in state.held if h.lock in gives or guard and h.guard == guard and
                (gives or "::~" in title)}
        held, given = set(state.held - mine), set(state.given)
        given.update(h.lock for h in mine if h.again)
        if not mine and not guard:
            given.update(filter(None, gives))
        for lock in filter(None, takes):
            # The scope of a guard may give its lock back for a while.
            self.guards[f.key, lock] = owner = guard or self.guards.get((f.key, lock), "")
            held.add(Held(lock, owner, result, title in ZERO_IF_TAKEN, lock in given))
            given.discard(lock)
        return State(frozenset(held), frozenset(given))

    def branch(self, f, block, to, state):
        """Behind the look at a result it is known whether a lock was taken."""
        if block not in f.conditions or not any(h.result for h in state.held):
            return state
        match = re.match(r"(\S+) (==|!=) 0B?$", f.conditions[block])
        if not match or f.after[block][0] == f.after[block][-1]:
            return state
        name, is_zero = match[1], (match[2] == "==") == (to == f.after[block][0])
        for _ in range(9):
            if mine := {h for h in state.held if h.result == name}:
                sure = {h._replace(result=None, zero=None) for h in mine if h.zero == is_zero}
                return State(state.held - mine | sure, state.given)
            values = f.values.get(name, ())
            match = re.match(r"(~)?(?:\(\w+\) )?(\S+?)( [!=]= 0B?)?$", values[0]) \
                if len(values) == 1 else None
            if not match:
                break
            name = match[2]
            is_zero ^= bool(match[1]) ^ ("==" in (match[3] or ""))
        return state

    def flow(self, f):
        """The states before all blocks, and at the end."""
        states, end = {min(f.blocks): NOTHING} if f.blocks else {}, NOTHING
        ahead = list(states)
        while ahead:
            block = ahead.pop()
            state = states[block]
            for call in f.blocks[block]:
                state = self.step(f, call, state)
            if not f.after[block]:
                end = state
            for to in f.after[block]:
                new = self.branch(f, block, to, state)
                if to in states:
                    new = either(states[to], new)
                if states.get(to) != new:
                    states[to] = new
                    ahead.append(to)
        return states, end

    def find_effects(self):
        """The states in all functions, and what those take or give back for their callers."""
        self.effects, self.states, self.guards = {}, {}, {}
        self.callers = collections.defaultdict(dict)
        for key, f in self.functions.items():
            for call in sum(f.blocks.values(), []):
                for to in self.targets(f, call):
                    self.callers[to][key] = None
        ahead = dict.fromkeys(self.functions)
        for _ in range(6):
            changed = {}
            for key in ahead:
                self.states[key], end = self.flow(self.functions[key])
                effect = {h.lock for h in end.held if not h.result and not h.again}, end.given
                if effect != self.effects.get(key, (set(), set())):
                    self.effects[key] = effect
                    changed.update(self.callers[key])
            ahead = changed

    # Waiting.

    def waits(self, f, call):
        """What a call itself waits for: MEMORY, a program's PAGE, or nothing."""
        title = self.title(f, call)
        if title in TOUCHES:
            return "PAGE"
        return self.asked(f, call, *WAITS[title]) if WAITS[title] else "MEMORY"

    def asked(self, f, call, number, bit, value):
        """MEMORY, if a bit of an argument is so; or which parameter of the caller decides that."""
        found = {bit * value}
        if number < len(call.arguments):
            found = self.bits(f, call.arguments[number], bit)
        parameters = [p.number for p in found if isinstance(p, Parameter)]
        return "MEMORY" if bit * value in found else (min(parameters), bit, value) if parameters \
            else None

    def bits(self, f, text, bit, depth=0):
        """What a bit may be: 0, itself, or that of a parameter."""
        text = f.origin(text)
        if re.fullmatch(r"-?\d+", text):
            return {int(text) & bit}
        if text in f.parameters:
            return {Parameter(f.parameters.index(text))}
        if depth == 9:
            return {0, bit}
        if match := re.fullmatch(r"(\S+) \| (\S+)", text):
            a, b = (self.bits(f, part, bit, depth + 1) for part in match.groups())
            return {bit if bit in (x, y) else x or y for x in a for y in b}
        parts = f.values.get(text, ())
        return set().union(*[self.bits(f, part, bit, depth + 1) for part in parts]) or {0, bit}

    def find_pairs(self):
        """Locks, and what is waited for with them: {(lock, what, title of the holder): path}."""
        callers, known = collections.defaultdict(list), collections.defaultdict(list)
        ahead, pairs = collections.deque(), {}

        def note(key, call, state, what, given, path):
            f = self.functions[key]
            path = (f"{f.title} {call.place}", path)
            if isinstance(what, str):
                for h in state.held:
                    if isinstance(h.lock, str) and h.lock not in given:
                        pairs.setdefault((h.lock, what, f.title), path)
            given = (given - {h.lock for h in state.held if not h.again}) | state.given
            if not any(before <= given for before in known[key, what]):
                known[key, what].append(given)
                ahead.append((key, what, given, path))

        for key, f in self.functions.items():
            for call, state in self.calls(key):
                title = self.title(f, call)
                if title in LEAVES:
                    if what := self.waits(f, call):
                        note(key, call, state, what, frozenset(), (title, None))
                elif title not in TAKES:
                    for to in self.goes_on(f, call):
                        callers[to].append((key, call, state))
        while ahead:
            key, what, given, path = ahead.popleft()
            for caller, call, state in callers[key]:
                asked = what if isinstance(what, str) else self.asked(
                    self.functions[caller], call, *what)
                if asked:
                    note(caller, call, state, asked, given, path)
        return pairs

    def calls(self, key):
        """All calls of a function, each with the state before it."""
        f = self.functions[key]
        for block, state in self.states[key].items():
            for call in f.blocks[block]:
                yield call, state
                state = self.step(f, call, state)

    def missing(self):
        """Names that this tool relies on, and that the kernel does not have any more."""
        known = {self.title(f, call) for f in self.functions.values()
                 for call in sum(f.blocks.values(), [])}
        return sorted({*TAKES, *GIVES, *LEAVES, *NEEDED_LATER, *THREADS_ONLY} - known | NEEDED.keys() -
                      self.by_title.keys())

    def spin_locks(self):
        """Nobody can sleep with these, and the kernel checks that."""
        levels = collections.defaultdict(set)
        for key, f in self.functions.items():
            for call, _ in self.calls(key):
                if self.title(f, call) == "mutex_init":
                    lock, level = self.lock(f, call.arguments[0]), f.origin(call.arguments[2])
                    levels[lock].add(int(level) if level.isdigit() else 0)
        return {lock for lock, known in levels.items() if min(known) >= LEAST_SPIN_LEVEL}

    def only_tries(self, f, call):
        """Does a call that takes a lock go on without it, if somebody else has it?"""
        title = self.title(f, call)
        if title not in TRIES_IF:
            return TRIES.match(title)
        number, bit = TRIES_IF[title]
        return self.bits(f, call.arguments[number], bit) == {bit}

    def waited_for(self, f, call):
        """The locks that a call waits for: its own, and those that it is given."""
        title = self.title(f, call)
        if title in TAKES:
            if self.only_tries(f, call) or self.is_allowed(f"{f.title} >> {title}"):
                return set()
            return self.locks_of(f, call, TAKES[title])
        return {self.bound(f, call.arguments, lock)
                for to in self.goes_on(f, call) for lock in self.given_locks[to]
                if not self.is_allowed(f"{f.title} >> {self.functions[to].title}")}

    def find_given_locks(self):
        """Which of their parameters are locks that functions wait for?"""
        self.given_locks = collections.defaultdict(set)
        ahead = [*self.functions]
        while ahead:
            key = ahead.pop()
            f = self.functions[key]
            found = {lock for call in sum(f.blocks.values(), [])
                     for lock in self.waited_for(f, call) if isinstance(lock, Parameter)}
            if found != self.given_locks[key]:
                self.given_locks[key] = found
                ahead += self.callers[key]

    def find_needed(self):
        """Locks that those wait for without whom no memory comes free: {lock: path}. Who has one of
        these is needed himself, as long as he has it."""
        ahead = {(key, None): None for title in NEEDED for key in self.by_title[title]}
        holders = collections.defaultdict(list)
        for key, f in self.functions.items():
            for call, state in self.calls(key):
                if self.title(f, call) in NEEDED_LATER:
                    for a in call.arguments:
                        if to := self.named(f, a.lstrip("&")):
                            ahead.setdefault((to, None), None)
                for h in state.held:
                    holders[h.lock].append((f, call))
        found, seen, faults = {}, set(ahead), self.by_title[FAULT]
        ahead = collections.deque((key, held, None) for key, held in ahead)

        def take(lock, path):
            if lock in found or not isinstance(lock, str):
                return
            found[lock] = path
            if lock in self.spin or self.is_allowed(f"{lock} MEMORY *"):
                return
            for f, call in holders[lock]:
                if not self.is_allowed(f"{lock} MEMORY {f.title}"):
                    look(f, call, lock, (lock, path))

        def look(f, call, held, path):
            title, path = self.title(f, call), (f"{f.title} {call.place}", path)
            if title in GIVES and held in self.locks_of(f, call, GIVES[title]):
                return
            for lock in self.waited_for(f, call):
                take(lock, path)
            if title in TAKES:
                return
            # With a lock in hand, to touch a page is a fault of its own.
            for to in self.goes_on(f, call) or (faults if title in TOUCHES and not held else ()):
                if not self.is_allowed(f"{f.title} >> {self.functions[to].title}") \
                        and (to, held) not in seen:
                    seen.add((to, held))
                    ahead.append((to, held, path))

        while ahead:
            key, held, path = ahead.popleft()
            f = self.functions[key]
            last = max((line_of(call) for call in sum(f.blocks.values(), [])
                        if self.title(f, call) == NEEDED.get(f.title)), default=None)
            for call, state in self.calls(key):
                if (not last or line_of(call) <= last) and held not in state.given:
                    look(f, call, held, path)
        return found
