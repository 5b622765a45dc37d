"""Volumes of which one field is damaged, and the first call that has to notice."""

import re
import struct

MOUNT, ENOENT, EIO, EINVAL, ESTALE, EFTYPE = "mount", 2, 5, 22, 70, 79
OPTIONS = "--size", "512K", "--block", "4096", "--fragment", "512", "--journal", "65536"
END = (512 << 10) // 512  # of the volume, in fragments; the disk is longer
SUPERBLOCK = 65536
FILE_SIZE, HELD, FIRST_BLOCK, INDIRECT = (16, "Q"), (24, "Q"), (112, "q"), (208, "q")  # of an inode
POINTER = (16, "q")  # of an indirect block
INODE, LENGTH, NAME_LENGTH = (0, "I"), (4, "H"), (7, "B")  # of an entry
LETTER, END_OF_NAME = (10, "c"), (13, "3s")  # of its name
LINK_LENGTH = "superblock", (1320, "i")

# What fails and how; then what is changed: where, which field, and what it becomes.
CASES = [
    # The superblock: sizes, what a group has and where, the summary, and what a short link holds.
    *((MOUNT, EINVAL, ("superblock", (at, form), value)) for at, form, value in (
        (12, "i", 0), (16, "i", 8), (44, "I", 0), (44, "I", 2), (48, "i", 4095), (52, "i", 256),
        (56, "i", 4), (72, "i", -8192), (76, "i", -1024), (80, "i", 13), (84, "i", 10),
        (92, "i", 0), (96, "i", 2), (104, "i", 1375), (104, "i", 8193), (116, "i", 513),
        (120, "i", 17), (156, "i", 15), (156, "i", 9000), (160, "i", 175), (160, "i", 4097),
        (184, "i", 0), (184, "i", 17), (184, "i", 1 << 15), (188, "i", 0), (188, "i", 512),
        (188, "i", 1023), (1080, "q", -1), (1088, "q", -1), (1088, "q", 1 << 40), (1096, "q", 0),
        (1096, "q", END), (1316, "i", -1), (1316, "i", 513), (1320, "i", -1), (1320, "i", 121),
        (1336, "q", 4094), (1344, "q", 510))),
    # A log in units of 16 KiB, which is sound but for that: less is read at once.
    (MOUNT, EFTYPE, ("superblock", (864, "H"), 0x101), ("superblock", (872, "Q"), END // 32),
     ("superblock", (880, "Q"), 4), ("superblock", (888, "Q"), 16384),
     ("superblock", (1312, "I"), 0x100), ("log", (0, "4s"), b"WABL"), ("log", (4, "i"), 16384),
     *(("log", (at, "I"), value) for at, value in ((36, 1), (40, 14), (44, 14))),
     ("log", (64, "q"), 32768), ("log", (72, "q"), 32768)),
    # The header of a group: its number, where the last searches ended, and its maps.
    *(("handle", EIO, ("group", (at, "i"), value)) for at, value in (
        (4, 0), (12, 1), (40, -1), (40, 1 << 20), (44, 1 << 20), (48, 1 << 20), (92, 160),
        (92, 4096), (96, 160), (96, 168), (96, 4096), (104, 168), (104, 438), (104, 4096),
        (108, 160), (108, 168), (108, 4096),
        (112, 1 << 20), (116, 1 << 20), (120, 1 << 20), (120, 17))),
    ("handle", ESTALE, ("group", (120, "i"), 0)),
    # A volume without a root. Whoever mounts it is in the directory that it covers.
    ("readlink", ENOENT, ("root", (0, "H"), 0)),
    # Links: one is longer than its inode has room for.
    ("readlink", EIO, (*LINK_LENGTH, 0), ("link", FILE_SIZE, 121)),
    ("readlink", EIO, (*LINK_LENGTH, 0), ("link", FILE_SIZE, 3000)),
    # Names, when they are told and when one is looked for: then, what is behind is not there.
    *((call, error, (f"{call}/first!", field, value))
      for call, error in (("list", EIO), ("find", ENOENT))
      for field, value in ((LENGTH, 0), (LENGTH, 8), (LENGTH, 18), (LENGTH, 484), (LENGTH, 1024),
                           (NAME_LENGTH, 0), (NAME_LENGTH, 200), (END_OF_NAME, b"xxx"))),
    *(("list", EIO, ("list/first!", LETTER, letter)) for letter in (b"/", b"\0")),
    *((call, error, (f"{call}/first!", INODE, 0), (f"{call}/first!", LENGTH, length))
      for call, error in (("list", EIO), ("find", ENOENT)) for length in (0, 8)),
    *(("find", EIO, ("find/second!", INODE, number)) for number in (64, (1 << 32) - 1)),
    # Addresses of blocks. A file that has such ones can still be cut and removed.
    *((call, error, (name, field, address))
      for name, call, error, *fields in (
          ("read", "read", EIO, FIRST_BLOCK, INDIRECT), ("read*", "read", EIO, POINTER),
          ("write", "write", EIO, FIRST_BLOCK, INDIRECT), ("write*", "write", EIO, POINTER),
          ("cut", "none", 0, FIRST_BLOCK, INDIRECT), ("cut*", "cut", EIO, POINTER))
      for field in fields for address in (-1, END, 1 << 52, (1 << 63) - 1)),
    # A directory that is longer than its blocks; one that would have them, and has a hole.
    ("list", EIO, ("list", FILE_SIZE, 1 << 30)),
    ("rename", EIO, ("up/middle/low", FILE_SIZE, 1 << 30), ("up/middle/low", HELD, 1 << 21)),
    # A directory that is below itself.
    ("rename", EIO, ("up/..!", INODE, "up/middle")),
    ("rename", EIO, ("up/..!", INODE, "up")),
    # One with a gigabyte of chunks without names, which are all the same. It has that from files, of
    # which one is cut later.
    ("cut", EIO, ("write*", (0, "4096s"), struct.pack(">IH506x", 0, 512) * 8),
     *((where, (at, "q"), block) for where, places, block in (
         ("read*", range(0, 4096, 8), "write*"), ("cut*", range(0, 4096, 8), "read*"),
         ("endless", range(112, 208, 8), "write*"), ("endless", [208], "read*"),
         ("endless", [216], "cut*")) for at in places),
     ("endless", FILE_SIZE, 1 << 30), ("endless", HELD, 1 << 21)),
]


def fill(folder):
    for name in "list", "find", "up/middle/low", "moved", "endless":
        (folder / name).mkdir(parents=True)
    for name in "list", "find":
        for file in "first", "second":
            (folder / name / file).touch()
    for name in "read", "write", "cut":
        (folder / name).write_bytes(b"x" * 60000)
    (folder / "link").symlink_to("read")


def number(volume, at, form):
    return struct.unpack_from(">" + form, volume, at)[0]


def inode(volume, index):
    table = number(volume, SUPERBLOCK + 16, "i")
    return table * 512 + index * 256


def find(volume, path):
    """Where the inode is, with a `!` the entry, with a `*` the first indirect block, of what the
    folder `fields` has."""
    at = inode(volume, 2)
    for name in ["fields", *path.rstrip("!*").split("/")]:
        entry = number(volume, at + 112, "q") * 512
        while volume[entry + 8:entry + 9 + volume[entry + 7]] != name.encode() + b"\0":
            entry += number(volume, entry + 4, "H")
        at = inode(volume, number(volume, entry, "I"))
    if path.endswith("*"):
        return number(volume, at + INDIRECT[0], "q") * 512
    return entry if path.endswith("!") else at


def damage(volume, changes):
    changed = bytearray(volume)
    for where, (offset, form), value in changes:
        if where == "superblock":
            at = SUPERBLOCK
        elif where == "root":
            at = inode(volume, 2)
        elif where == "log":
            at = END * 512
        elif where == "group":
            at = number(volume, SUPERBLOCK + 12, "i") * 512
        else:
            at = find(volume, where)
        if isinstance(value, str):
            place = find(volume, value)
            value = place // 512 if value.endswith("*") else (place - inode(volume, 0)) // 256
        struct.pack_into(">" + form, changed, at + offset, value)
    return bytes(changed)


def unnoticed(log):
    """The cases that did not end as they should."""
    for i, (call, error, *changes) in enumerate(CASES):
        part = log.partition(f"volume {i} begins")[2].partition(f"volume {i} ends")[0]
        first = re.search(r"first error: (\w+ \d+)", part)
        if not first or first[1] != f"{call} {error}":
            yield f"{changes}: {first and first[1]}, not {call} {error}"
