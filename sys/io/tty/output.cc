/* The way out of a terminal: from a character to the output queue, and what empties it. */
#include "abi/errno.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/open_flags.h"
#include "io/tty/char_type.h"
#include "io/tty/impl.h"
#include "kern/print/kprintf.h"
#include "kern/print/message.h"
#include "kern/signal/in_sleep.h"
#include "kern/time/clock/ticks.h"

/* Returns whether there was room. What is discarded has room. */
static bool queue_output(int c, tty *tp) REQUIRES(tty_lock)
{
    // Counted before the test for FLUSHO, so discarded characters are in this total but not in
    // `t_outcc`, which drain_terminal() compares with the queue.
    tk_nout++;
    if (tp->t_termios.c_lflag & FLUSHO)
        return true;
    if (putc(c, &tp->t_outq) != 0)
        return false;
    tp->t_outcc++;
    return true;
}

// Spaces up to the next multiple of 8. At column 5 that is three; if the queue takes one, the
// column becomes 6 and the tab is returned, and the next try needs two.
static int output_tab(tty *tp) REQUIRES(tty_lock)
{
    static constexpr std::uint8_t spaces[] = "        ";
    int width = 8 - (tp->t_column & 7);
    int left = 0;

    if (!(tp->t_termios.c_lflag & FLUSHO)) {
        left = b_to_q(spaces, width, &tp->t_outq);
        width -= left;
        tk_nout += width;
        tp->t_outcc += width;
    }
    tp->t_column += width;
    return left > 0 ? '\t' : -1; /* the rest comes with the next try */
}

// Called once the character is queued or discarded, so that a character to be tried again does not
// move the column twice.
static void move_column(int c, tty *tp) REQUIRES(tty_lock)
{
    switch (class_of(c)) {
    case ORDINARY:
        tp->t_column++;
        break;
    case BACKSPACE:
        if (tp->t_column > 0)
            tp->t_column--;
        break;
    case NEWLINE:
        // A bare line feed goes straight down; it returns to column 0 only if the modes say so.
        if (tp->t_termios.c_oflag & (ONLCR | ONLRET))
            tp->t_column = 0;
        break;
    case TAB:
        tp->t_column = (tp->t_column + 8) & ~7;
        break;
    case RETURN:
        tp->t_column = 0;
        break;
    }
}

// Returns -1 when done with the character, or else what the caller has to offer again when there
// is room.
int ttyoutput(int c, tty *tp)
{
    const std::uint32_t oflag = tp->t_termios.c_oflag;

    KASSERT(mutex_owned(&tty_lock));
    // Without OPOST the character goes out as it is, and the column is not followed.
    if (!(oflag & OPOST))
        return queue_output(c, tp) ? -1 : c;

    c &= 0xff;
    if (c == '\t' && (oflag & OXTABS) && !(tp->t_termios.c_lflag & EXTPROC))
        return output_tab(tp);
    if (c == 0x04 && (oflag & ONOEOT))
        return -1;
    if (c == '\n' && (oflag & ONLCR)) {
        /* Both or none: who tries again begins with the carriage return. */
        if (!(tp->t_termios.c_lflag & FLUSHO) && tp->t_outq.c_size - tp->t_outq.c_count < 2)
            return c;
        // Cannot fail: two places were free, or the output is being discarded.
        queue_output('\r', tp);
    } else if (c == '\r') {
        // Comes after the test for ONLCR, so a newline made here does not get a return in front of
        // it.
        if (oflag & OCRNL)
            c = '\n';
        else if ((oflag & ONOCR) && tp->t_column == 0)
            return -1;
    }
    if (!queue_output(c, tp))
        return c;
    move_column(c, tp);
    return -1;
}

int ttstart(tty *tp)
{
    if (tp->t_oproc)
        tp->t_oproc(tp);
    return 0;
}

void ttwakeup(tty *tp)
{
    selnotify(&tp->t_rsel, 0, NOTE_SUBMIT);
    if (tp->t_state & TS_ASYNC)
        ttysig(tp, TTYSIG_PG2, SIGIO);
    cv_broadcast(&tp->t_rawcv);
}

static void wake_writers(tty *tp) REQUIRES(tty_lock)
{
    cv_broadcast(&tp->t_outcv);
    selnotify(&tp->t_wsel, 0, NOTE_SUBMIT);
}

void ttyflush(tty *tp, int direction)
{
    KASSERT(mutex_owned(&tty_lock));
    if (direction & FREAD) {
        ndflush(&tp->t_canq, tp->t_canq.c_count);
        ndflush(&tp->t_rawq, tp->t_rawq.c_count);
        // These describe characters in the raw queue, which has just been emptied.
        tp->t_echocount = tp->t_echocol = 0;
        tp->t_state &= ~TS_LOCAL;
        ttwakeup(tp);
    }
    if (direction & FWRITE) {
        tp->t_state &= ~TS_TTSTOP;
        // The driver is stopped before the queue is emptied, as it may be sending from it.
        cdev_stop(tp, direction);
        ndflush(&tp->t_outq, tp->t_outq.c_count);
        wake_writers(tp);
    }
    if (direction & FREAD)
        tty_unblock_input(tp); /* nobody will read what would have done so */
}

bool ttypull(tty *tp)
{
    // Writers are woken only at the low mark, so that they can add a good piece and are not woken
    // for each character sent.
    if (tp->t_outq.c_count <= tp->t_lowat)
        wake_writers(tp);
    return tp->t_outq.c_count != 0;
}

/* Not if only a pseudo terminal's master is there: it would wait for itself. */
static bool is_draining(const tty *tp) REQUIRES(tty_lock)
{
    return (tp->t_outq.c_count > 0 || (tp->t_state & TS_BUSY)) && (tp->t_state & TS_ISOPEN) &&
           ttyconnected(tp);
}

// With `ticks` 0 there is no time limit, but the wait ends when what was queued at the start has
// gone.
static int drain_terminal(tty *tp, int ticks, bool interruptible)
{
    unsigned start = getticks();
    bool has_sent = false;
    mutex_spin_guard guard(tty_lock);
    const unsigned count_before = tp->t_outcc;

    while (is_draining(tp)) {
        tp->t_oproc(tp);
        // Starting the output may have emptied the queue at once, and then nobody would wake a
        // sleeper.
        if (!is_draining(tp))
            break;
        /* What others have added meanwhile gets no time of its own: they may never stop. */
        const unsigned count = tp->t_outq.c_count;
        // The queue is first in, first out. If 100 characters were added since the start and no
        // more than 100 are left, those left are all new ones.
        const bool only_new = count > 0 && tp->t_outcc - count_before >= count;
        if (only_new && ticks == 0)
            break;
        /* A line has so long for each part that it sends, a program that reads for everything. */
        const bool sends = !only_new && tp->t_state & TS_BUSY;
        if (sends || has_sent)
            start = getticks();
        has_sent = sends;
        const int left = ticks == 0 ? 0 : ticks - int(getticks() - start);
        const bool late = ticks != 0 && left <= 0;
        const int error = late ? EWOULDBLOCK : ttysleep(tp, &tp->t_outcv, interruptible, left);
        // A line that sends nothing for so long loses its output, or a close could hang on it.
        if (error == EWOULDBLOCK)
            ttyflush(tp, FWRITE);
        if (error != 0)
            return error;
    }
    return 0;
}

int ttywait_timo(tty *tp, int ticks)
{
    return drain_terminal(tp, ticks, true);
}

int ttywait(tty *tp)
{
    return ttywait_timo(tp, 0);
}

int ttywflush(tty *tp)
{
    int error = drain_terminal(tp, 5 * hz, true);

    /* Nobody can begin a close anew, so a stop has to wait: the output would be lost. */
    if (error == ERESTART && only_has_to_stop())
        error = drain_terminal(tp, 5 * hz, false);
    // After a timeout the output is gone and the close goes on, so the input is flushed as well.
    // After a signal it is kept.
    if (error == 0 || error == EWOULDBLOCK) {
        mutex_spin_guard guard(tty_lock);
        ttyflush(tp, FREAD);
    }
    return error;
}

static int put_to_terminal(int c, tty *tp) REQUIRES(tty_lock)
{
    if (!ttyconnected(tp))
        return -1;
    constexpr std::uint32_t adds_return = OPOST | ONLCR;
    // Kernel messages end in a bare newline, which would leave the next line hanging at the old
    // column.
    if (c == '\n' && (tp->t_termios.c_oflag & adds_return) != adds_return)
        ttyoutput('\r', tp);
    ttyoutput(c, tp);
    ttstart(tp);
    return 0;
}

int tputchar(int c, int flags, tty *tp)
{
    if (flags & KPR_NOLOCK) {
        mutex_is_held(tty_lock); /* as the flag says */
        return put_to_terminal(c, tp);
    }
    mutex_spin_guard guard(tty_lock);
    return put_to_terminal(c, tp);
}

int ttycheckoutq_wlock(tty *tp, int wait)
{
    // The 200 are slack. With a high mark of 1000, a queue of 1150 passes at once, while one of
    // 1250 has to come down to 1000.
    if (tp->t_outq.c_count <= tp->t_hiwat + 200)
        return 1;
    while (tp->t_outq.c_count > tp->t_hiwat) {
        ttstart(tp);
        if (!wait)
            return 0;
        // Wakes come at the low mark, but the high mark is enough here, so it looks again after a
        // second at the latest.
        const int error = ttysleep(tp, &tp->t_outcv, true, hz);
        // After a signal it goes round once more without sleeping, and returns 0 if the queue is
        // still too full.
        if (error != 0 && error != EWOULDBLOCK)
            wait = 0;
    }
    return 1;
}

int ttycheckoutq(tty *tp, int wait)
{
    mutex_spin_guard guard(tty_lock);
    return ttycheckoutq_wlock(tp, wait);
}

// The caller must hold tty_lock, as KPR_NOLOCK tells tputchar() not to take it.
void ttyprintf_nolock(tty *tp, const char *format, ...)
{
    FORWARD(kprintf, format, KPR_TTY | KPR_NOLOCK | KPR_NOSTAMP, tp, nullptr);
}
