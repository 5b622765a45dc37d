/* The modes of a terminal, as programs read and set them. */
#pragma once

#include <cstdint>

/* Places in `c_cc`. */
enum : int {
    VEOF = 0,
    VEOL = 1,
    VEOL2 = 2,
    VERASE = 3,
    VWERASE = 4,
    VKILL = 5,
    VREPRINT = 6,
    VINTR = 8,
    VQUIT = 9,
    VSUSP = 10,
    VDSUSP = 11, /* suspends when it is read, not when it is typed */
    VSTART = 12,
    VSTOP = 13,
    VLNEXT = 14,
    VDISCARD = 15,
    VMIN = 16,
    VTIME = 17,
    VSTATUS = 18,
    NCCS = 20,
};

inline constexpr std::uint8_t _POSIX_VDISABLE = 0xff;

struct termios {
    std::uint32_t c_iflag;
    std::uint32_t c_oflag;
    std::uint32_t c_cflag;
    std::uint32_t c_lflag;
    std::uint8_t c_cc[NCCS];
    std::int32_t c_ispeed; /* bits a second; 0: as the output */
    std::int32_t c_ospeed; /* 0: hang up */
};
static_assert(sizeof(termios) == 44);

/* `c_iflag` */
enum : std::uint32_t {
    IGNBRK = 0x1,
    BRKINT = 0x2,
    IGNPAR = 0x4,
    PARMRK = 0x8,
    INPCK = 0x10,
    ISTRIP = 0x20,
    INLCR = 0x40,
    IGNCR = 0x80,
    ICRNL = 0x100,
    IXON = 0x200,
    IXOFF = 0x400,
    IXANY = 0x800,
    IMAXBEL = 0x2000, /* ring the bell when the queue is full */
};

/* `c_oflag` */
enum : std::uint32_t {
    OPOST = 0x1,
    ONLCR = 0x2,
    OXTABS = 0x4,
    ONOEOT = 0x8, /* drop ^D */
    OCRNL = 0x10,
    ONOCR = 0x20,
    ONLRET = 0x40,
};

/* `c_cflag` */
enum : std::uint32_t {
    CIGNORE = 0x1, /* leave these flags and the speeds as they are */
    CSIZE = 0x300,
    CS5 = 0x0,
    CS6 = 0x100,
    CS7 = 0x200,
    CS8 = 0x300,
    CSTOPB = 0x400,
    CREAD = 0x800,
    PARENB = 0x1000,
    PARODD = 0x2000,
    HUPCL = 0x4000,
    CLOCAL = 0x8000,
    CRTSCTS = 0x10000,
    CDTRCTS = 0x20000,
    MDMBUF = 0x100000,  /* carrier is flow control */
    CHWFLOW = 0x130000, /* all of the three */
};

/* `c_lflag` */
enum : std::uint32_t {
    ECHOKE = 0x1,
    ECHOE = 0x2,
    ECHOK = 0x4,
    ECHO = 0x8,
    ECHONL = 0x10,
    ECHOPRT = 0x20,
    ECHOCTL = 0x40,
    ISIG = 0x80,
    ICANON = 0x100,
    ALTWERASE = 0x200,
    IEXTEN = 0x400,
    EXTPROC = 0x800, /* somebody else does the editing */
    TOSTOP = 0x400000,
    FLUSHO = 0x800000, /* output is being discarded */
    NOKERNINFO = 0x2000000,
    PENDIN = 0x20000000, /* what was typed before is to be edited as a line */
    NOFLSH = 0x80000000,
};

inline constexpr std::int32_t B9600 = 9600;
