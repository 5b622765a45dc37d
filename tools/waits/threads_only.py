"""Does what the clock and soft interrupts call lead to something that only threads may do?"""

import collections

from kernel import NEEDED_LATER, THREADS_ONLY
from system import LEAVES


def called_later(kernel):
    """The functions that callouts and soft interrupts are given, also by way of others."""
    for f in kernel.functions.values():
        for call in sum(f.blocks.values(), []):
            if kernel.title(f, call) in NEEDED_LATER:
                for text in call.arguments:
                    name = f.origin(text).lstrip("&")
                    if name in f.parameters:
                        yield from kernel.handed.get((f.key, f.parameters.index(name)), ())
                    elif key := kernel.named(f, name):
                        yield key


def waits(kernel, f, call, left):
    """What a call waits for, or which of the caller's parameters decides that."""
    if kernel.title(f, call) in LEAVES:
        return {kernel.waits(f, call)} - {None}
    return {asked for to in kernel.goes_on(f, call) for what in left[to]
            if (asked := kernel.asked(f, call, *what))}


def left_to_callers(kernel):
    """The parameters with which functions are told whether to wait for memory."""
    left = collections.defaultdict(set)
    ahead = [*kernel.functions]
    while ahead:
        key = ahead.pop()
        f = kernel.functions[key]
        found = {what for call in sum(f.blocks.values(), [])
                 for what in waits(kernel, f, call, left) if not isinstance(what, str)}
        if found != left[key]:
            left[key] = found
            ahead += kernel.callers[key]
    return left


def ways(kernel):
    """The shortest ways to such calls, each from its end."""
    ahead = collections.deque((key, None) for key in dict.fromkeys(called_later(kernel)))
    seen, left = {key for key, _ in ahead}, left_to_callers(kernel)
    while ahead:
        key, path = ahead.popleft()
        f = kernel.functions[key]
        for call in sum(f.blocks.values(), []):
            title, there = kernel.title(f, call), (f"{f.title} {call.place}", path)
            surely = title in THREADS_ONLY or \
                any(isinstance(what, str) for what in waits(kernel, f, call, left))
            if surely and not kernel.is_allowed(f"{f.title} >>> {title}"):
                yield title, there
            if surely or title in THREADS_ONLY | LEAVES:
                continue
            for to in kernel.goes_on(f, call):
                if to not in seen and \
                        not kernel.is_allowed(f"{f.title} >>> {kernel.functions[to].title}"):
                    seen.add(to)
                    ahead.append((to, there))
