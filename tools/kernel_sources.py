"""The kernel's sources, for the checks that read them all."""

import functools
import hashlib
import pathlib
import re

root = pathlib.Path(__file__).resolve().parent.parent
folders = [root / "sys", root / "common/lib", root / "sys/arch/include"]  # to include from


def sources(*places):
    """Those below the places, or all. Tests may do as they like."""
    for place in map(pathlib.Path, places or folders[:2]):
        for file in sorted(place.resolve().glob("**/[!.]*.cc")) or [place.resolve()]:
            if not re.search(r"_test\.cc$|/kern/test/|/genassym\.cc$", str(file.relative_to(root))):
                yield file


@functools.cache
def look_into(file):
    """What is in a file, as a short number, and which of the kernel's files it includes."""
    text = file.read_bytes()
    names = re.findall(rb'^\s*#\s*include\s+"(.*?)"', text, re.MULTILINE)
    places = [[folder / name.decode() for folder in (file.parent, *folders)] for name in names]
    found = [next(filter(pathlib.Path.exists, paths), None) for paths in places]
    return hashlib.sha256(text).hexdigest()[:16], [path for path in found if path]


def fingerprint(source, *also):
    """A number that changes with the source, with all that it includes, and with other files."""
    seen, ahead = {}, [source, *also]
    while ahead:
        file = ahead.pop()
        if file not in seen:
            seen[file], included = look_into(file)
            ahead += included
    return hashlib.sha256("".join(sorted(seen.values())).encode()).hexdigest()[:16]
