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


def ways(kernel):
    """The shortest ways to such calls, each from its end."""
    ahead = collections.deque((key, None) for key in dict.fromkeys(called_later(kernel)))
    seen = {key for key, _ in ahead}
    while ahead:
        key, path = ahead.popleft()
        f = kernel.functions[key]
        for call in sum(f.blocks.values(), []):
            title, there = kernel.title(f, call), (f"{f.title} {call.place}", path)
            if title in THREADS_ONLY or title in LEAVES:
                surely = title in THREADS_ONLY or isinstance(kernel.waits(f, call), str)
                if surely and not kernel.is_allowed(f"{f.title} >>> {title}"):
                    yield title, there
                continue
            for to in kernel.goes_on(f, call):
                if to not in seen and \
                        not kernel.is_allowed(f"{f.title} >>> {kernel.functions[to].title}"):
                    seen.add(to)
                    ahead.append((to, there))
