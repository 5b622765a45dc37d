/*
 * Flags of an open file as the kernel keeps them: the program's value and one, so that the two
 * low bits tell what the file may be used for.
 */
#pragma once

enum : int {
    FREAD = 0x1,
    FWRITE = 0x2,
    FNONBLOCK = 0x4,
    FAPPEND = 0x8,
    FASYNC = 0x40, /* tell the owner by SIGIO */
    FFSYNC = 0x80,
    FHASLOCK = 0x4000, /* holds a lock on the whole file */
    FDSYNC = 0x10000,
    FRSYNC = 0x20000,
    FALTIO = 0x40000,
    FDIRECT = 0x80000,
    FSCAN = 0x100000, /* seen by the collector of descriptors in transit */
    FNOSIGPIPE = 0x1000000,
    FEXEC = 0x4000000,
    FSILENT = 0x40000000, /* the kernel looks whether a device is there */

    FMASK = 0x050f00cf,      /* what stays of the flags of an open */
    FCNTLFLAGS = 0x010f00cc, /* what fcntl() may change */
};

/* Programs pass any value, also the largest. */
constexpr int FFLAGS(int user_flags)
{
    return int(unsigned(user_flags) + 1);
}
constexpr int OFLAGS(int kernel_flags)
{
    return int(unsigned(kernel_flags) - 1);
}
