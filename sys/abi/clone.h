/* What a child made by clone shares with its parent. The lowest byte is its exit signal. */
#pragma once

enum : int {
    CLONE_CSIGNAL = 0xff,
    CLONE_VM = 0x100,
    CLONE_FS = 0x200, /* the current directory */
    CLONE_FILES = 0x400,
    CLONE_SIGHAND = 0x800,
    CLONE_PTRACE = 0x2000, /* refused */
    CLONE_VFORK = 0x4000,
};
