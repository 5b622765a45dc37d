/* What happens to a character that has been received. */
#include "dev/switch/devsw.h"
#include "io/descriptor/open_flags.h"
#include "io/tty/char_type.h"
#include "io/tty/impl.h"
#include "lib/libkern/minmax.h"

/* What is left to do when a character was dealt with. */
enum class after {
    rest,         /* it counts as input: stopped output may go on */
    restart,      /* output goes on */
    start_output, /* nothing but that */
    nothing,
};

/* As POSIX has it, in the line: 0377, 0, and the character. */
static void mark_error(int c, tty *tp) REQUIRES(tty_lock)
{
    clist *q = &tp->t_rawq;

    // All three or none: a reader could not tell a part of the mark from data. They are quoted so
    // that is_cc() does not match them.
    if (q->c_size - q->c_count < 3)
        return;
    putc(0xff | TTY_QUOTE, q);
    putc(0 | TTY_QUOTE, q);
    putc((c & 0xff) | TTY_QUOTE, q);
    if (!(tp->t_termios.c_lflag & ICANON))
        ttwakeup(tp);
}

/* False: there is no character left to go on with. */
static bool take_error(int *character, tty *tp) REQUIRES(tty_lock)
{
    const std::uint32_t iflag = tp->t_termios.c_iflag;
    const int error = *character & TTY_ERRORMASK;
    const int c = *character &= ~TTY_ERRORMASK;

    // A framing error with a zero byte is a break. With neither IGNBRK nor BRKINT it goes on below
    // and is read as 0377, 0, 0 under PARMRK, or else as a single 0.
    if ((error & TTY_FE) && c == 0) {
        if (iflag & IGNBRK)
            return false;
        if (iflag & BRKINT) {
            ttyflush(tp, FREAD | FWRITE);
            ttysig(tp, TTYSIG_PG1, SIGINT);
            return false;
        }
    } else if ((error & TTY_FE) || ((error & TTY_PE) && (iflag & INPCK))) {
        if (iflag & IGNPAR)
            return false;
    } else {
        return true; /* nobody asked for parity */
    }
    if (iflag & PARMRK) {
        mark_error(c, tp);
        return false;
    }
    *character = 0;
    return true;
}

/* A 0377 is doubled where it would look like the mark of an error. */
static bool marks_errors(const tty *tp)
{
    // INPCK and PARMRK must be set and the other two clear: ISTRIP would make 0177 of a 0377, and
    // IGNPAR drops characters with errors instead of marking them.
    return (tp->t_termios.c_iflag & (ISTRIP | IGNPAR | INPCK | PARMRK)) == (INPCK | PARMRK);
}

static void double_mark(tty *tp) REQUIRES(tty_lock)
{
    clist *q = &tp->t_rawq;

    if (q->c_size - q->c_count < 2)
        return;
    putc(0xff | TTY_QUOTE, q);
    putc(0xff | TTY_QUOTE, q);
    if (!(tp->t_termios.c_lflag & ICANON))
        ttwakeup(tp);
}

static bool controls_input_flow(const tty *tp)
{
    return (tp->t_termios.c_iflag & IXOFF) || (tp->t_termios.c_cflag & CHWFLOW);
}

// Asks the other end to stop once half of t_qsize is held. While a reader of lines has no complete
// one it is not asked, because the end of the line must still come in. With a t_qsize of 1000 the
// stop comes at 500, and tty_unblock_input() lets go below 200 in t_rawq; the gap keeps the two
// from alternating at each character.
static void ttyblock(tty *tp) REQUIRES(tty_lock)
{
    const termios &t = tp->t_termios;
    const int total = tp->t_rawq.c_count + tp->t_canq.c_count;

    if (tp->t_rawq.c_count > tp->t_qsize) {
        ttyflush(tp, FREAD | FWRITE);
        tp->t_state &= ~TS_TBLOCK;
    }
    if (total < tp->t_qsize / 2 || (tp->t_state & TS_TBLOCK) ||
        ((t.c_lflag & ICANON) && tp->t_canq.c_count == 0))
        return;
    // The state changes only if the stop character found room in the output queue; otherwise the
    // next character tries again.
    if ((t.c_iflag & IXOFF) && t.c_cc[VSTOP] != _POSIX_VDISABLE &&
        putc(t.c_cc[VSTOP], &tp->t_outq) == 0) {
        tp->t_state |= TS_TBLOCK;
        ttstart(tp);
    }
    if ((t.c_cflag & CHWFLOW) && tp->t_hwiflow && tp->t_hwiflow(tp, 1))
        tp->t_state |= TS_TBLOCK;
}

void tty_unblock_input(tty *tp)
{
    const termios &t = tp->t_termios;

    /* Who waits for a line needs the rest of it. */
    const bool needs_rest = (t.c_lflag & ICANON) && tp->t_canq.c_count == 0;
    if (!(tp->t_state & TS_TBLOCK) || (tp->t_rawq.c_count >= tp->t_qsize / 5 && !needs_rest))
        return;
    // As with the stop, TS_TBLOCK stays set if the start character does not fit, so that a later
    // call repeats it.
    if ((t.c_iflag & IXOFF) && t.c_cc[VSTART] != _POSIX_VDISABLE &&
        putc(t.c_cc[VSTART], &tp->t_outq) == 0) {
        tp->t_state &= ~TS_TBLOCK;
        ttstart(tp);
    }
    if ((t.c_cflag & CHWFLOW) && tp->t_hwiflow && tp->t_hwiflow(tp, 0))
        tp->t_state &= ~TS_TBLOCK;
}

static void toggle_discard(int c, tty *tp) REQUIRES(tty_lock)
{
    std::uint32_t &lflag = tp->t_termios.c_lflag;

    if (lflag & FLUSHO) {
        lflag &= ~FLUSHO;
        return;
    }
    ttyflush(tp, FWRITE);
    ttyecho(c, tp);
    // FLUSHO is set last because ttyecho(), also when called through ttyretype(), clears it.
    if (tp->t_rawq.c_count + tp->t_canq.c_count > 0)
        ttyretype(tp);
    lflag |= FLUSHO;
}

static bool take_signal(int c, tty *tp) REQUIRES(tty_lock)
{
    int signal, flush = FREAD | FWRITE;

    if (is_cc(tp, VINTR, c)) {
        signal = SIGINT;
    } else if (is_cc(tp, VQUIT, c)) {
        signal = SIGQUIT;
    } else if (is_cc(tp, VSUSP, c)) {
        signal = SIGTSTP;
        // A suspended program may go on later, so its output is kept and only the input is
        // dropped.
        flush = FREAD;
    } else {
        return false;
    }
    // Flushed before the echo, or the echoed character would be thrown away with the rest of the
    // output.
    if (!(tp->t_termios.c_lflag & NOFLSH))
        ttyflush(tp, flush);
    ttyecho(c, tp);
    ttysig(tp, TTYSIG_PG1, signal);
    return true;
}

/* A character that edits the line instead of becoming a part of it. */
static bool edit_line(int c, tty *tp) REQUIRES(tty_lock)
{
    if (is_cc(tp, VERASE, c)) {
        bool first = false;
        // Takes bytes off the end up to and including the first byte of a character: one of three
        // bytes needs three rounds. On an empty line nothing happens, but the erase character is
        // still used up.
        while (!first && tp->t_rawq.c_count > 0) {
            const int last = unputc(&tp->t_rawq);
            first = !continues_character(last);
            ttyrub(last, tp);
        }
        return true;
    }
    if (is_cc(tp, VKILL, c)) {
        tty_kill_line(tp);
        return true;
    }
    // Erase and kill work without IEXTEN; the ones below need it.
    if (!(tp->t_termios.c_lflag & IEXTEN))
        return false;
    if (is_cc(tp, VWERASE, c))
        tty_erase_word(tp);
    else if (is_cc(tp, VREPRINT, c))
        ttyretype(tp);
    else if (is_cc(tp, VSTATUS, c))
        ttysig(tp, TTYSIG_PG1, SIGINFO);
    else
        return false;
    return true;
}

// Without IMAXBEL a full queue loses everything, input and output. With it just the new character
// is lost, and the bell rings while the output queue is below its high-water mark.
static void refuse_input(tty *tp) REQUIRES(tty_lock)
{
    if (!(tp->t_termios.c_iflag & IMAXBEL))
        ttyflush(tp, FREAD | FWRITE);
    else if (tp->t_outq.c_count < tp->t_hiwat)
        ttyoutput('\a', tp);
}

/* Put the cursor back on the ^ of ^D. */
static void step_back_over_eof(int column, tty *tp) REQUIRES(tty_lock)
{
    const int moved = tp->t_column - column;

    // An echoed ^D moves the cursor by two and is stepped back by two; if nothing was shown there
    // is no step, and after a single column there is one.
    for (int i = moved == 0 ? 0 : moved == 1 ? 1 : 2; i > 0; i--)
        ttyoutput('\b', tp);
}

static void store_typed(int c, tty *tp) REQUIRES(tty_lock)
{
    const std::uint32_t lflag = tp->t_termios.c_lflag;

    /* The last place is for the line's end: without one, nobody could read any of it. */
    const bool keeps_place = (lflag & ICANON) && !ends_line(tp, c);
    // With a t_qsize of 1000 and ICANON, an ordinary character is refused from 999 held ones on, a
    // line's end only from 1000.
    if (tp->t_rawq.c_count + tp->t_canq.c_count >= tp->t_qsize - keeps_place)
        return refuse_input(tp);
    if (putc(c, &tp->t_rawq) != 0)
        return;
    // Without lines nothing is edited: the character stays in t_rawq, where the reader is woken
    // for it, and t_echocount is left alone.
    if (!(lflag & ICANON)) {
        ttwakeup(tp);
        ttyecho(c, tp);
        return;
    }

    // The finished line moves to t_canq, out of reach of erasing, which works on t_rawq; so the
    // count of characters that can be rubbed out starts again.
    if (ends_line(tp, c)) {
        tp->t_echocount = 0;
        catq(&tp->t_rawq, &tp->t_canq);
        ttwakeup(tp);
    } else if (tp->t_echocount++ == 0) {
        // Taken before the echo: measure_tab() starts from this column when it has to go back to
        // the beginning of the line.
        tp->t_echocol = tp->t_column;
    }
    // Ends the run of erased characters that ttyrub() opened with a backslash under ECHOPRT.
    if (tp->t_state & TS_ERASE) {
        tp->t_state &= ~TS_ERASE;
        ttyoutput('/', tp);
    }
    const int column = tp->t_column;
    ttyecho(c, tp);
    if (is_cc(tp, VEOF, c) && (lflag & ECHO))
        step_back_over_eof(column, tp);
}

/* Of the characters that mean something. */
static after process_typed(int c, tty *tp) REQUIRES(tty_lock)
{
    const std::uint32_t iflag = tp->t_termios.c_iflag, lflag = tp->t_termios.c_lflag;

    // The character after VLNEXT is taken literally. The quote makes it differ from the plain
    // values compared below: 0x03 becomes 0x103, which is_cc() does not match, and a quoted '\r'
    // or '\n' is not translated.
    if (tp->t_state & TS_LNCH) {
        tp->t_state &= ~TS_LNCH;
        c |= TTY_QUOTE;
    }
    if (lflag & IEXTEN) {
        if (is_cc(tp, VLNEXT, c)) {
            if (lflag & ECHO) {
                if (lflag & ECHOE) {
                    ttyoutput('^', tp);
                    // The cursor goes back onto the ^, so that the echo of the next character
                    // overwrites it.
                    ttyoutput('\b', tp);
                } else {
                    ttyecho(c, tp);
                }
            }
            tp->t_state |= TS_LNCH;
            return after::rest;
        }
        if (is_cc(tp, VDISCARD, c)) {
            toggle_discard(c, tp);
            return after::start_output;
        }
    }
    if ((lflag & ISIG) && take_signal(c, tp))
        return after::rest;
    if (iflag & IXON) {
        if (is_cc(tp, VSTOP, c)) {
            if (!(tp->t_state & TS_TTSTOP)) {
                tp->t_state |= TS_TTSTOP;
                cdev_stop(tp, 0);
                return after::nothing;
            }
            // Reached when output is already stopped. If one character serves as both stop and
            // start, its second use sets output going: ttyinput_wlock() lets after::rest through
            // when the two are equal.
            return is_cc(tp, VSTART, c) ? after::rest : after::nothing;
        }
        if (is_cc(tp, VSTART, c))
            return after::restart;
    }
    // Translated before edit_line() and store_typed(), so that a '\r' turned into '\n' ends the
    // line like a typed one.
    if (c == '\r') {
        if (iflag & IGNCR)
            return after::rest;
        if (iflag & ICRNL)
            c = '\n';
    } else if (c == '\n' && (iflag & INLCR)) {
        c = '\r';
    }
    if (!((lflag & ICANON) && edit_line(c, tp)))
        store_typed(c, tp);
    return after::rest;
}

static after receive_character(int c, tty *tp) REQUIRES(tty_lock)
{
    if (c & TTY_ERRORMASK) {
        if (!take_error(&c, tp))
            return after::rest;
    } else if (c == 0xff && marks_errors(tp)) {
        double_mark(tp);
        return after::rest;
    }
    // Comes before the character is stored, so the other end is asked to stop while there is still
    // room for what is under way.
    if (controls_input_flow(tp))
        ttyblock(tp);
    // A line that ttypend() types again keeps its eighth bits as they were stored.
    if ((tp->t_termios.c_iflag & ISTRIP) && !(tp->t_state & TS_TYPEN))
        c &= ~0x80;
    // With EXTPROC control characters, translation and editing are passed over; the character goes
    // straight into the queue.
    if (!(tp->t_termios.c_lflag & EXTPROC))
        return process_typed(c, tp);
    store_typed(c, tp);
    return after::rest;
}

int ttyinput_wlock(int c, tty *tp)
{
    const termios &t = tp->t_termios;

    KASSERT(mutex_owned(&tty_lock));
    // The older characters go first, to keep the order of typing. ttypend() calls back into this
    // function, but clears PENDIN before it does.
    if (t.c_lflag & PENDIN)
        ttypend(tp);
    tk_nin++;
    if (t.c_lflag & ICANON) {
        tp->t_cancc++;
        tk_cancc++;
    } else {
        tp->t_rawcc++;
        tk_rawcc++;
    }

    switch (receive_character(c, tp)) {
    case after::nothing:
        return 0;
    case after::rest:
        // Stopped output stays stopped after ordinary input, unless IXANY is set or start and stop
        // are the same character.
        if ((tp->t_state & TS_TTSTOP) && !(t.c_iflag & IXANY) && t.c_cc[VSTART] != t.c_cc[VSTOP])
            return 0;
        [[fallthrough]];
    case after::restart:
        tp->t_termios.c_lflag &= ~FLUSHO;
        tp->t_state &= ~TS_TTSTOP;
        [[fallthrough]];
    case after::start_output:
        return ttstart(tp);
    }
    return 0;
}

int ttyinput(int c, tty *tp)
{
    if (!(tp->t_termios.c_cflag & CREAD))
        return 0;
    mutex_spin_guard guard(tty_lock);
    return ttyinput_wlock(c, tp);
}

/*
 * The line so far is typed again into an empty queue: what comes out of that may be shorter, or
 * complete lines. Without memory it stays pending until the next character or read.
 */
void ttypend(tty *tp)
{
    // A copy of the structure, which takes over the old ring while t_rawq gets the fresh one; the
    // old ring is freed at the end.
    clist typed = tp->t_rawq;
    clist fresh;

    if (!clalloc_now(&fresh, typed.c_size, 1))
        return;
    // How many characters may be gone over again during the whole replay. within_reach() limits
    // requests to what is left, and echo_last() subtracts from it.
    int allowance = 16384;
    tp->t_allowance = &allowance;
    tp->t_rawq = fresh;
    // Must be cleared before the loop, or the first character would start the replay again.
    tp->t_termios.c_lflag &= ~PENDIN;
    tp->t_state |= TS_TYPEN;
    int c;
    // getc() returns the quote along with the byte, so what was literal before stays literal.
    while ((c = getc(&typed)) != -1)
        ttyinput_wlock(c, tp);
    tp->t_state &= ~TS_TYPEN;
    // The allowance is a local variable; the pointer must not outlive this call.
    tp->t_allowance = nullptr;
    if (allowance == 0 && echoes(tp)) { /* then not all was shown that should have been */
        ttyretype(tp);
        ttstart(tp);
    }
    clfree(&typed);
}

namespace
{

/* Characters that nobody looks at. */
class plain_characters
{
public:
    explicit plain_characters(const tty *tp)
    {
        const termios &t = tp->t_termios;
        constexpr std::uint32_t iflags = ISTRIP | INLCR | IGNCR | ICRNL | IXON;
        constexpr std::uint32_t lflags = ECHO | ECHONL | ISIG | ICANON | IEXTEN;

        // With none of these options set no character gets special treatment, and whole runs are
        // accepted without looking at them.
        all_ = !(t.c_iflag & iflags) && !(t.c_lflag & lflags) && !marks_errors(tp);
        if (all_)
            return;
        // One bit for each of the 256 values: 0x03 is bit 3 of word 0, and 0xff is bit 31 of word
        // 7. Entries that are disabled set a bit as well, which just ends a run early.
        for (std::uint8_t c : t.c_cc)
            special_[c / 32] |= 1u << c % 32;
        if (marks_errors(tp))
            special_[7] |= 1u << 31;
        // Words 4 to 7 cover 0x80 to 0xff, the values that stripping would change.
        if (t.c_iflag & ISTRIP)
            special_[4] = special_[5] = special_[6] = special_[7] = ~0u;
    }

    // The length of the run at the front, up to the first character that needs a closer look; 0 if
    // that is the first one.
    int count(const std::uint8_t *chars, int limit) const
    {
        if (all_)
            return limit;
        int n = 0;
        while (n < limit && is_plain(chars[n]))
            n++;
        return n;
    }

private:
    bool is_plain(std::uint8_t c) const
    {
        return (char_type[c] & CLASS_MASK) == ORDINARY && !(special_[c / 32] >> c % 32 & 1);
    }

    bool all_;
    std::uint32_t special_[8] = {};
};

} // namespace

static void echo_run(const std::uint8_t *chars, int count, tty *tp) REQUIRES(tty_lock)
{
    // b_to_q() returns what did not fit, so the counters and the column take in just what reached
    // the output queue.
    const int shown = count - b_to_q(chars, count, &tp->t_outq);

    tk_nout += shown;
    tp->t_outcc += shown;
    if (tp->t_termios.c_oflag & OPOST)
        tp->t_column += shown;
}

// Takes a run of plain characters from the front in one go and returns how many were used up. 0
// means that there is no room for a run, or that the state or the first character calls for
// ttyinput_wlock().
int ttyinput_run(tty *tp, const std::uint8_t *chars, int count)
{
    const termios &t = tp->t_termios;
    const int held = tp->t_rawq.c_count + tp->t_canq.c_count;
    int room = tp->t_qsize - (t.c_lflag & ICANON ? 1 : 0) - held;

    KASSERT(mutex_owned(&tty_lock));
    // With the receiver off the characters count as used up, as ttyinput() drops them too.
    if (!(t.c_cflag & CREAD))
        return count;
    if ((tp->t_state & (TS_TTSTOP | TS_LOCAL)) || (t.c_lflag & (PENDIN | EXTPROC | FLUSHO)))
        return 0;
    // Goes no further than half of t_qsize, where ttyblock() begins to act and which a run passes
    // by. With a t_qsize of 1000 and 100 held, room shrinks from 899 to 400 under ICANON.
    if (controls_input_flow(tp) && !(tp->t_state & TS_TBLOCK))
        room = min(room, tp->t_qsize / 2 - held);
    if (room <= 0)
        return 0;
    count = plain_characters(tp).count(chars, min(count, room));
    if (count == 0)
        return 0;

    tk_nin += count;
    b_to_q(chars, count, &tp->t_rawq);
    if (t.c_lflag & ICANON) {
        tp->t_cancc += count;
        tk_cancc += count;
        // The same bookkeeping as in store_typed(): the column where the line begins is noted
        // before the echo moves it.
        if (tp->t_echocount == 0)
            tp->t_echocol = tp->t_column;
        tp->t_echocount += count;
    } else {
        tp->t_rawcc += count;
        tk_rawcc += count;
        // Under ICANON nobody is woken, since the characters that end a line are not plain and so
        // are not in the run.
        ttwakeup(tp);
    }
    if (t.c_lflag & ECHO) {
        echo_run(chars, count, tp);
        ttstart(tp);
    }
    return count;
}
