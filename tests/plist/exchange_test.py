#!/usr/bin/env python3
"""Exchange property lists with Python's plistlib, in both directions."""
import plistlib
import random
import subprocess
import sys

CHARACTERS = "abcXYZ 019<>&\"'/;=-äß€𝄞\t\n"


def text(longest):
    return "".join(random.choices(CHARACTERS, k=random.randint(0, longest)))


def value(depth, kinds):
    kind = random.choice(kinds if depth else kinds[:-2])
    if kind is bool:
        return random.random() < 0.5
    if kind is int:
        return random.randint(-(2**63), 2**63 - 1) >> random.randint(0, 63)
    if kind is str:
        return text(40) + "."  # the two write an empty string differently
    if kind is bytes:
        return random.randbytes(random.randint(0, 100))
    if kind is list:
        return [value(depth - 1, kinds) for _ in range(random.randint(0, 5))]
    return {text(30): value(depth - 1, kinds) for _ in range(random.randint(0, 5))}


def convert(program, documents):
    done = subprocess.run([program], input=b"\0".join(documents) + b"\0", capture_output=True)
    if done.returncode:
        sys.exit(f"{program}: status {done.returncode}\n{done.stderr.decode()}")
    return done.stdout.split(b"\0")[:-1]


def body(document):
    """All but the document type, whose name differs."""
    return document[document.index(b"<plist ") :]


def main(program):
    random.seed(1)
    same_form = [bool, int, str, list, dict]
    trees = [{"": value(6, same_form)} for _ in range(500)]
    texts = [plistlib.dumps(tree) for tree in trees]
    for tree, theirs, ours in zip(trees, texts, convert(program, texts), strict=True):
        assert body(ours) == body(theirs), f"{theirs.decode()}\nbecomes\n{ours.decode()}"
        assert plistlib.loads(ours) == tree

    # Data has line breaks in one form and none in the other.
    trees = [{"": value(6, [bytes] + same_form)} for _ in range(500)]
    first = convert(program, [plistlib.dumps(tree) for tree in trees])
    for tree, ours, again in zip(trees, first, convert(program, first), strict=True):
        assert plistlib.loads(ours) == tree, f"{tree}\nbecomes\n{ours.decode()}"
        assert again == ours

    # Unsigned numbers are hexadecimal, which Python reads but does not write.
    document = b"<plist><dict><key>n</key><integer>0xffffffffffffffff</integer></dict></plist>"
    assert plistlib.loads(convert(program, [document])[0]) == {"n": 2**64 - 1}


main(sys.argv[1])
