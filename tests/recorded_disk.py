"""What a disk has when its power fails: the board has recorded all that was written to it."""

import struct

SECTOR = 512
CACHED, THROUGH, FLUSHED = range(3)
EVENT = struct.Struct("=QII")  # see board/usb/disk/image.h


class Recorded:
    """What the disk has at some moment of a recorded run."""

    def __init__(self, disk, record):
        self.medium, self.record, self.at = bytearray(disk), record, 0
        self.unflushed, self.promises = [], {}

    def next_write(self):
        """False: there is no other one."""
        while self.at < len(self.record):
            sector, length, kind = EVENT.unpack_from(self.record, self.at)
            self.at += EVENT.size
            if kind == FLUSHED:
                for start, data, _ in self.unflushed:
                    self.medium[start:start + len(data)] = data
                self.unflushed = []
                continue
            data = self.record[self.at:self.at + length]
            self.at += length
            self.unflushed.append((sector * SECTOR, data, kind == THROUGH))
            if data.startswith(b"promise: "):
                self.hear(data[:data.index(b"\n")].decode())
            return True
        return False

    def hear(self, text):
        _, what, path, *numbers = text.split()
        if what == "synced":
            self.promises[path] = tuple(map(int, numbers))
        else:
            self.promises.pop(path, None)

    def after_power_cut(self, rng):
        disk = bytearray(self.medium)
        for start, data, through in self.unflushed:
            fate = 0 if through else rng.randrange(4)
            for at in range(0, len(data), SECTOR):
                if fate < 2 or (fate == 2 and rng.randrange(2)):
                    disk[start + at:start + at + SECTOR] = data[at:at + SECTOR]
        return disk
