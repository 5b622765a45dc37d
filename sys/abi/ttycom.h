/* Commands of ioctl() for terminals and pseudo-terminals. Numbers are ints. */
#pragma once

#include "abi/ioctl.h"
#include "abi/termios.h"

struct winsize {
    std::uint16_t ws_row;
    std::uint16_t ws_col;
    std::uint16_t ws_xpixel;
    std::uint16_t ws_ypixel;
};
static_assert(sizeof(winsize) == 8);

/* A pseudo-terminal's descriptors, or its minor number in their place, and its names. */
struct ptmget {
    std::int32_t cfd;
    std::int32_t sfd;
    char cn[1024]; /* of the master */
    char sn[1024]; /* of the slave */
};
static_assert(sizeof(ptmget) == 2056);

enum : std::uint32_t {
    TIOCGETA = 0x402c7413, /* termios */
    TIOCSETA = 0x802c7414,
    TIOCSETAW = 0x802c7415, /* when all output is out */
    TIOCSETAF = 0x802c7416, /* and without what was typed */
    TIOCGWINSZ = 0x40087468,
    TIOCSWINSZ = 0x80087467,

    TIOCOUTQ = 0x40047473,
    TIOCFLUSH = 0x80047410, /* FREAD, FWRITE or 0 for both */
    TIOCDRAIN = 0x2000745e,
    TIOCSTART = 0x2000746e,
    TIOCSTOP = 0x2000746f,
    TIOCSTI = 0x80017472, /* one byte, as if it had been typed */
    TIOCSTAT = 0x80047465,
    TIOCSQSIZE = 0x80047480,
    TIOCGQSIZE = 0x40047481,

    TIOCEXCL = 0x2000740d,
    TIOCNXCL = 0x2000740e,
    TIOCHPCL = 0x20007402,
    TIOCSCTTY = 0x20007461,
    TIOCNOTTY = 0x20007471,
    TIOCGSID = 0x40047463,
    TIOCCONS = 0x80047462, /* gets what is written to the console */

    TIOCGETD = 0x4004741a, /* line discipline by number */
    TIOCSETD = 0x8004741b,
    TIOCGLINED = 0x40207442, /* by name, of 32 bytes */
    TIOCSLINED = 0x80207443,

    /* The driver's. */
    TIOCSFLAGS = 0x8004745c,
    TIOCGFLAGS = 0x4004745d,
    TIOCSBRK = 0x2000747b,
    TIOCCBRK = 0x2000747a,
    TIOCSDTR = 0x20007479,
    TIOCCDTR = 0x20007478,
    TIOCMSET = 0x8004746d,
    TIOCMBIS = 0x8004746c,
    TIOCMBIC = 0x8004746b,
    TIOCMGET = 0x4004746a,
    TIOCDCDTIMESTAMP = 0x40107458,

    /* Pseudo-terminals. */
    TIOCEXT = 0x80047460,
    TIOCUCNTL = 0x80047466,
    TIOCREMOTE = 0x80047469,
    TIOCPKT = 0x80047470,
    TIOCSIG = 0x2000745f,
    TIOCGRANTPT = 0x20007447,
    TIOCPTMGET = 0x48087446,
    TIOCPTSNAME = 0x48087448,
};

/* Commands of older programs: the kernel knows them only where a module for such programs does. */
enum : std::uint32_t {
    OTIOCSETD = 0x80047401,
    OTIOCSETP = 0x80067409,
    OTIOCSETN = 0x8006740a,
    OTIOCSETC = 0x80067411,
    OTIOCSLTC = 0x80067475,
    OTIOCLBIS = 0x8004747f,
    OTIOCLBIC = 0x8004747e,
    OTIOCLSET = 0x8004747d,
};

/* What the first byte of a read in packet mode says; 0: data follow. */
enum : std::uint8_t {
    TIOCPKT_FLUSHREAD = 0x1,
    TIOCPKT_FLUSHWRITE = 0x2,
    TIOCPKT_STOP = 0x4,
    TIOCPKT_START = 0x8,
    TIOCPKT_NOSTOP = 0x10, /* ^S and ^Q are like any other */
    TIOCPKT_DOSTOP = 0x20,
    TIOCPKT_IOCTL = 0x40, /* the new termios follow */
};

/* Lines of a modem. */
enum : int {
    TIOCM_LE = 0x1,
    TIOCM_DTR = 0x2,
    TIOCM_RTS = 0x4,
    TIOCM_CTS = 0x20,
    TIOCM_CD = 0x40,
    TIOCM_RI = 0x80,
    TIOCM_DSR = 0x100,
};
