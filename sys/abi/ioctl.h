/*
 * Commands of ioctl(). A command's word says how large its argument is and which way it goes;
 * the kernel moves it between the program's memory and a buffer of its own.
 */
#pragma once

#include <cstdint>

enum : std::uint32_t {
    IOC_VOID = 0x20000000, /* no argument, or a number */
    IOC_OUT = 0x40000000,  /* from the kernel */
    IOC_IN = 0x80000000,
};

constexpr std::uint32_t IOCPARM_LEN(std::uint32_t command)
{
    return command >> 16 & 0x1fff;
}
constexpr char IOCGROUP(std::uint32_t command)
{
    return command >> 8 & 0xff;
}

/* For every kind of file. */
enum : std::uint32_t {
    FIOCLEX = 0x20006601,   /* close the descriptor at exec */
    FIONCLEX = 0x20006602,  /* do not */
    FIOGETOWN = 0x4004667b, /* int: who gets its signals; a group is negative */
    FIOSETOWN = 0x8004667c,
    FIOASYNC = 0x8004667d, /* int: signals or none */
    FIONBIO = 0x8004667e,
    FIONREAD = 0x4004667f,    /* int: what can be read now */
    FIONWRITE = 0x40046679,   /* int: written and not read yet */
    FIONSPACE = 0x40046678,   /* int: room for writing */
    FIOGETBMAP = 0xc008667a,  /* 64 bits: a block of the file; where that is on the device */
    OFIOGETBMAP = 0xc004667a, /* the same in 32 bits */
    TIOCSPGRP = 0x80047476,   /* int: the owner, a process group */
    TIOCGPGRP = 0x40047477,
};

/* For sockets; those of network interfaces are in `abi/sockio.h`. */
enum : std::uint32_t {
    SIOCSPGRP = 0x80047308, /* as FIOSETOWN */
    SIOCGPGRP = 0x40047309,
    SIOCATMARK = 0x40047307,  /* int: whether all was read that came before the urgent byte */
    SIOCPEELOFF = 0xc004730a, /* make a socket of one of several associations */
};
