/*
 * Commands to terminals, as up to release 4.3, and to pseudo-terminals, as up to 6.0.
 *
 * The modes of a terminal once were one word, of which programs see the lower half in one record
 * and the upper half, the "local mode", in another. It is made of today's modes when it is asked
 * for; what they cannot tell, raw mode's PASS8 and LITOUT, is kept in `t_flags`.
 */
#include "compat/common/hooks.h"
#include "compat/common/records.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/filedesc.h"
#include "io/tty/ldisc.h"
#include "io/tty/tty.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"

// Old programs have these numbers compiled in, so none may change. look_or_set and
// compat_43_ttioctl answer the first group, compat_60_ttioctl and compat_60_ptmioctl the last two.
enum : std::uint32_t {
    OTIOCHPCL = 0x20007402,
    OTIOCCONS = 0x20007462,
    OTIOCGETD = 0x40047400,
    OTIOCGETP = 0x40067408,
    OTIOCGETC = 0x40067412,
    OTIOCGLTC = 0x40067474,
    OTIOCLGET = 0x4004747c,

    OTIOCPTMGET = 0x40287446,
    OTIOCPTSNAME = 0x40287448,
};

/* The old word. */
enum : std::uint32_t {
    TANDEM = 0x1,
    CBREAK = 0x2,
    OECHO = 0x8,
    CRMOD = 0x10,
    RAW = 0x20,
    ODDP = 0x40,
    EVENP = 0x80,
    // Both parity bits at once, 0x40 | 0x80, so it is also the mask by which set_parity picks out
    // the parity.
    ANYP = 0xc0,
    XTABS = 0xc00,
    CRTBS = 0x10000,
    PRTERA = 0x20000,
    CRTERA = 0x40000,
    OMDMBUF = 0x100000,
    LITOUT = 0x200000,
    NOHANG = 0x1000000,
    CRTKIL = 0x4000000,
    PASS8 = 0x8000000,
    CTLECH = 0x10000000,
    DECCTQ = 0x40000000,
    // The upper half, which with_local_mode changes and with_parameters carries over.
    LOCAL_MODE = 0xffff0000,
};

/* These have the same bits in both. */
static constexpr std::uint32_t SAME_LOCAL = TOSTOP | FLUSHO | PENDIN | NOFLSH;

/* Where a bit of the old word stands for one of today's, or for its absence. */
static constexpr struct {
    std::uint32_t old;
    std::uint32_t termios::*word;
    std::uint32_t bit;
    // True where the old bit stands for the absence of today's: NOHANG is set just when HUPCL is
    // clear.
    bool inverted;
} local_bits[] = {
    {PRTERA, &termios::c_lflag, ECHOPRT, false}, {CRTERA, &termios::c_lflag, ECHOE, false},
    {OMDMBUF, &termios::c_cflag, MDMBUF, false}, {NOHANG, &termios::c_cflag, HUPCL, true},
    {CRTKIL, &termios::c_lflag, ECHOKE, false},  {CTLECH, &termios::c_lflag, ECHOCTL, false},
    {DECCTQ, &termios::c_iflag, IXANY, true},
};

// `on` is a bool, so callers can pass a masked word such as `flags & XTABS`; whatever is not zero
// counts as true.
static void set_bits(std::uint32_t *word, std::uint32_t bits, bool on)
{
    *word = on ? *word | bits : *word & ~bits;
}

/* Parity, and how much of a line is edited. */
static std::uint32_t old_line_mode(const termios &t, std::uint32_t kept)
{
    std::uint32_t flags = 0;

    if (t.c_cflag & PARENB) {
        // Parity that is made but not checked on input reads as ANYP. With INPCK on, PARODD tells
        // ODDP from EVENP.
        flags |= !(t.c_iflag & INPCK) ? ANYP : t.c_cflag & PARODD ? ODDP : EVENP;
        if (!(t.c_lflag & ICANON))
            flags |= CBREAK;
    } else if (!(t.c_lflag & ICANON)) {
        // Neither line editing, flow control by characters, signals nor extensions: that is raw
        // mode. set_character_size gives raw mode the same modes whether or not LITOUT and PASS8
        // were asked for, so these two come from the word kept in `t_flags`.
        if (!(t.c_iflag & IXON) && !(t.c_lflag & (ISIG | IEXTEN)))
            return RAW | (kept & (LITOUT | PASS8));
        flags |= CBREAK;
    }
    // The reverse of set_character_size: with 8 bits, absent output processing shows as LITOUT and
    // absent stripping as PASS8. With 7 bits neither is reported.
    if ((t.c_cflag & CSIZE) == CS8) {
        if (!(t.c_oflag & OPOST))
            flags |= LITOUT;
        if (!(t.c_iflag & ISTRIP))
            flags |= PASS8;
    }
    return flags;
}

// Builds the whole old word from the modes in force, so a change made through today's commands
// shows here too. Of `t_flags` it uses just the two bits that raw mode hides.
static std::uint32_t old_flags(const tty *tp) REQUIRES(tty_lock)
{
    const termios &t = tp->t_termios;
    // OECHO is taken straight out of `c_lflag`, which relies on ECHO having the same bit.
    std::uint32_t flags = old_line_mode(t, tp->t_flags) | (t.c_lflag & (SAME_LOCAL | OECHO));

    if (t.c_iflag & IXOFF)
        flags |= TANDEM;
    // One old bit covers two of today's, and either is enough to report it. set_flags writes both,
    // so reading and setting again a terminal with ICRNL alone turns ONLCR on as well.
    if (t.c_iflag & ICRNL || t.c_oflag & ONLCR)
        flags |= CRMOD;
    if (t.c_oflag & OXTABS)
        flags |= XTABS;
    // For NOHANG with HUPCL clear the test is false != true, so the old bit is set; with HUPCL set
    // it is true != true, and the bit stays out.
    for (const auto &row : local_bits)
        if (((t.*row.word & row.bit) != 0) != row.inverted)
            flags |= row.old;
    // CRTBS has no mode of its own. It follows from the other two, and set_local_mode takes no
    // notice of it.
    if (flags & (CRTERA | CRTKIL))
        flags |= CRTBS;
    return flags;
}

// Needs the whole old word, since RAW is in the lower half and LITOUT and PASS8 are in the upper
// one. LITOUT alone gives CS8 with OPOST off and ISTRIP still on, which old_line_mode reads back
// as LITOUT without PASS8.
static void set_character_size(std::uint32_t flags, termios *t)
{
    const bool whole = flags & (RAW | LITOUT | PASS8);

    t->c_cflag = (t->c_cflag & ~CSIZE) | (whole ? CS8 : CS7);
    set_bits(&t->c_iflag, ISTRIP, !(flags & (RAW | PASS8)));
    set_bits(&t->c_oflag, OPOST, !(flags & (RAW | LITOUT)));
}

// ODDP gives PARENB, INPCK and PARODD; EVENP the same without PARODD. ANYP turns checking off and
// leaves PARODD as it was, while no parity clears PARENB alone.
static void set_parity(std::uint32_t flags, termios *t)
{
    const std::uint32_t parity = flags & ANYP;

    set_bits(&t->c_cflag, PARENB, parity != 0);
    if (parity)
        set_bits(&t->c_iflag, INPCK, parity != ANYP);
    if (parity == ODDP || parity == EVENP)
        set_bits(&t->c_cflag, PARODD, parity == ODDP);
}

// Puts the lower half into `t`. The caller passes the upper half too, because set_character_size
// looks at LITOUT and PASS8.
static void set_flags(std::uint32_t flags, termios *t)
{
    set_bits(&t->c_iflag, IXOFF, flags & TANDEM);
    set_bits(&t->c_lflag, ECHO, flags & OECHO);
    set_bits(&t->c_iflag, ICRNL, flags & CRMOD);
    set_bits(&t->c_oflag, ONLCR, flags & CRMOD);
    set_bits(&t->c_oflag, OXTABS, flags & XTABS);
    if (flags & RAW) {
        // Of the input modes just IXOFF outlives this, as TANDEM set it above; ICRNL goes even if
        // CRMOD was asked for. With the next two lines it leaves what old_line_mode knows as raw
        // mode.
        t->c_iflag &= IXOFF;
        t->c_lflag &= ~(ISIG | ICANON | IEXTEN);
        t->c_cflag &= ~PARENB;
    } else {
        // Signals and flow control come back on when raw mode is left, so that CBREAK without
        // ICANON is not taken for RAW when the modes are read again.
        t->c_iflag |= BRKINT | IXON | IMAXBEL;
        t->c_lflag |= ISIG | IEXTEN;
        set_bits(&t->c_lflag, ICANON, !(flags & CBREAK));
        set_parity(flags, t);
    }
    set_character_size(flags, t);
}

// Puts the upper half into `t`. Rows are applied in the reverse of old_flags: NOHANG set gives
// true != true, so HUPCL is cleared.
static void set_local_mode(std::uint32_t flags, termios *t)
{
    for (const auto &row : local_bits)
        set_bits(&(t->*row.word), row.bit, ((flags & row.old) != 0) != row.inverted);
    t->c_lflag = (t->c_lflag & ~SAME_LOCAL) | (flags & SAME_LOCAL);
    // LITOUT and PASS8 belong to the local mode, so a change of it can change the character size.
    set_character_size(flags, t);
}

/* Speeds by their codes. */
static constexpr std::int32_t compatspcodes[] = {0,    50,   75,    110,   134,   150,
                                                 200,  300,  600,   1200,  1800,  2400,
                                                 4800, 9600, 19200, 38400, 57600, 115200};
static constexpr int FASTEST = std::size(compatspcodes) - 1;

// Codes 0 to 17 index the table, so 13 means 9600. A larger number is taken as the speed itself:
// 100 means 100.
static int speed_of(std::uint8_t code)
{
    return code <= FASTEST ? compatspcodes[code] : code;
}

// A speed that is not in the table is reported as the fastest code: 7200 gives 17, the code of
// 115200.
static std::uint8_t code_of(int speed)
{
    int code = FASTEST;

    // The search also stops at 0 when nothing matched, so the comparison after it is needed to
    // tell speed 0 from an unknown one.
    while (code > 0 && compatspcodes[code] != speed)
        code--;
    return compatspcodes[code] == speed ? code : FASTEST;
}

static void get_parameters(const tty *tp, sgttyb43 *to) REQUIRES(tty_lock)
{
    const termios &t = tp->t_termios;

    to->sg_ospeed = code_of(t.c_ospeed);
    // An input speed of 0 means the same as the output speed.
    to->sg_ispeed = t.c_ispeed ? code_of(t.c_ispeed) : to->sg_ospeed;
    to->sg_erase = t.c_cc[VERASE];
    to->sg_kill = t.c_cc[VKILL];
    // The record has room for the lower half alone; OTIOCLGET gives the other.
    to->sg_flags = std::uint16_t(old_flags(tp));
}

// Makes the modes to set but leaves `t_termios` alone: the changes go into a copy, which the
// caller hands to ttioctl after the lock is dropped. `t_flags` is written here.
static termios with_parameters(tty *tp, const sgttyb43 &wanted)
{
    mutex_spin_guard guard(tty_lock);
    termios t = tp->t_termios;

    t.c_ispeed = speed_of(wanted.sg_ispeed);
    t.c_ospeed = speed_of(wanted.sg_ospeed);
    t.c_cc[VERASE] = wanted.sg_erase;
    t.c_cc[VKILL] = wanted.sg_kill;
    // old_flags must be asked before `t_flags` is overwritten, for in raw mode it takes LITOUT and
    // PASS8 from there.
    tp->t_flags = int((old_flags(tp) & LOCAL_MODE) | wanted.sg_flags);
    set_flags(tp->t_flags, &t);
    return t;
}

// Like with_parameters, for the upper half: the lower half stays as old_flags finds it.
static termios with_local_mode(tty *tp, unsigned long command, std::uint32_t wanted)
{
    mutex_spin_guard guard(tty_lock);
    termios t = tp->t_termios;
    // Programs pass the local mode shifted down by 16: 0x20 becomes 0x200000, which is LITOUT. The
    // lower half of `bits` is zero, so none of the commands below can touch the lower half of the
    // word.
    const std::uint32_t old = old_flags(tp), bits = wanted << 16;

    tp->t_flags = int(command == OTIOCLBIS   ? old | bits
                      : command == OTIOCLBIC ? old & ~bits
                                             : (old & ~LOCAL_MODE) | bits);
    set_local_mode(tp->t_flags, &t);
    return t;
}

/* The records of six special characters, in their order. */
static constexpr std::uint8_t terminal_characters[] = {VINTR, VQUIT, VSTART, VSTOP, VEOF, VEOL};
static constexpr std::uint8_t local_characters[] = {VSUSP,    VDSUSP,  VREPRINT,
                                                    VDISCARD, VWERASE, VLNEXT};

static void get_characters(const tty *tp, const std::uint8_t (&places)[6], std::uint8_t *to)
{
    for (std::uint8_t place : places)
        *to++ = tp->t_termios.c_cc[place];
}

// Writes into the terminal at once, without ttioctl. `from` must hold six bytes in the order of
// `places`.
static void set_characters(tty *tp, const std::uint8_t (&places)[6], const std::uint8_t *from)
    REQUIRES(tty_lock)
{
    for (std::uint8_t place : places)
        tp->t_termios.c_cc[place] = *from++;
}

/* Old numbers: 2 was the discipline that is 0 today. */
static int get_discipline(const tty *tp)
{
    // A terminal without a discipline also reads as 2. compat_43_ttioctl turns 2 back into 0 when
    // the discipline is set.
    return tp->t_ldisc && tp->t_ldisc->l_no ? tp->t_ldisc->l_no : 2;
}

/* What needs only the terminal's lock. */
static int look_or_set(tty *tp, unsigned long command, void *data)
{
    auto *characters = static_cast<std::uint8_t *>(data);
    auto *number = static_cast<std::int32_t *>(data);
    mutex_spin_guard guard(tty_lock);

    switch (command) {
    case OTIOCGETP:
        get_parameters(tp, static_cast<sgttyb43 *>(data));
        return 0;
    case OTIOCGETC:
        get_characters(tp, terminal_characters, characters);
        return 0;
    case OTIOCSETC:
        set_characters(tp, terminal_characters, characters);
        // Byte 5 is the place of VEOL. Old programs know one such character, so turning it off
        // must turn off the second one as well, or it would still end lines.
        if (characters[5] == _POSIX_VDISABLE)
            tp->t_termios.c_cc[VEOL2] = _POSIX_VDISABLE;
        return 0;
    case OTIOCGLTC:
        get_characters(tp, local_characters, characters);
        return 0;
    case OTIOCSLTC:
        set_characters(tp, local_characters, characters);
        return 0;
    // The shift keeps the sign, so a word with the top bit set gives a negative number: 0x80000000
    // becomes -32768. with_local_mode shifts the copies of the sign out again.
    case OTIOCLGET:
        *number = std::int32_t(old_flags(tp)) >> 16;
        return 0;
    case OTIOCGETD:
        *number = get_discipline(tp);
        return 0;
    case OTIOCHPCL:
        tp->t_termios.c_cflag |= HUPCL;
        return 0;
    // Tells the caller that the command is not one of these, so that others may be tried.
    default:
        return EPASSTHROUGH;
    }
}

// Commands that change modes, the discipline or the console are turned into today's and given to
// ttioctl, so its checks and its calls to the driver apply. The rest goes to look_or_set.
int compat_43_ttioctl(tty *tp, unsigned long command, void *data, int flags, lwp *l)
{
    termios modes;
    std::int32_t number;

    switch (command) {
    case OTIOCSETP:
    case OTIOCSETN:
        modes = with_parameters(tp, *static_cast<const sgttyb43 *>(data));
        // TIOCSETAF waits for output to drain and throws away unread input; TIOCSETA takes effect
        // at once.
        return ttioctl(tp, command == OTIOCSETP ? TIOCSETAF : TIOCSETA, &modes, flags, l);
    case OTIOCLBIS:
    case OTIOCLBIC:
    case OTIOCLSET:
        modes = with_local_mode(tp, command, *static_cast<const std::uint32_t *>(data));
        return ttioctl(tp, TIOCSETA, &modes, flags, l);
    case OTIOCSETD:
        number = *static_cast<const std::int32_t *>(data);
        number = number == 2 ? 0 : number;
        return ttioctl(tp, TIOCSETD, &number, flags, l);
    case OTIOCCONS:
        // The old command had no argument, while today's takes a number that says on or off.
        number = 1;
        return ttioctl(tp, TIOCCONS, &number, flags, l);
    default:
        return look_or_set(tp, command, data);
    }
}

static void close_both(const ptmget &pair)
{
    for (int fd : {pair.cfd, pair.sfd})
        fd_guard(fd).close();
}

// The initialiser also clears both names, so no stale bytes follow the strings. strlcpy returns
// the length of its source, so a name fits if that is less than the field: 15 characters fit in 16
// bytes, 16 do not.
static int fill_names(const ptmget &now, ptmget60 *old)
{
    *old = {.cfd = now.cfd, .sfd = now.sfd};
    const bool fits = strlcpy(old->cn, now.cn, sizeof(old->cn)) < sizeof(old->cn) &&
                      strlcpy(old->sn, now.sn, sizeof(old->sn)) < sizeof(old->sn);
    return fits ? 0 : E2BIG;
}

/* Of a device for pseudo-terminals: a new pair, or the names of an old one. */
static int compat_60_ptmget_ioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    const bool is_new = command == OTIOCPTMGET;
    auto *now = kmem_new<ptmget>();
    int error = cdev_ioctl(dev, is_new ? TIOCPTMGET : TIOCPTSNAME, now, flags, l);

    if (error == 0) {
        error = fill_names(*now, static_cast<ptmget60 *>(data));
        // Just a new pair was opened by this call. For OTIOCPTSNAME the descriptors are not ours
        // to close.
        if (error && is_new)
            close_both(*now); /* nobody would hear of them */
    }
    kmem_delete(now);
    return error;
}

// Reached through a terminal, whose own device then gets today's command.
int compat_60_ttioctl(tty *tp, unsigned long command, void *data, int flags, lwp *l)
{
    if (command != OTIOCPTMGET && command != OTIOCPTSNAME)
        return EPASSTHROUGH;
    return compat_60_ptmget_ioctl(tp->t_dev, command, data, flags, l);
}

// Of the two commands just the one for a new pair is taken here.
int compat_60_ptmioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    return command == OTIOCPTMGET ? compat_60_ptmget_ioctl(dev, command, data, flags, l)
                                  : EPASSTHROUGH;
}
