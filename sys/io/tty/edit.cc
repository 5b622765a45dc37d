/* Echo, and making erased characters vanish from the screen. */
#include "io/tty/char_type.h"
#include "io/tty/impl.h"
#include "kern/base/printf.h"
#include "lib/libkern/minmax.h"

static void echo_text(tty *tp, const char *text) REQUIRES(tty_lock)
{
    while (*text != '\0')
        ttyoutput(*text++, tp);
}

void ttyecho(int c, tty *tp)
{
    const std::uint32_t lflag = tp->t_termios.c_lflag;

    if (!(tp->t_state & TS_CNTTB))
        tp->t_termios.c_lflag &= ~FLUSHO;
    if (!echoes(tp) && !((lflag & (ECHONL | EXTPROC)) == ECHONL && c == '\n'))
        return;

    const int byte = c & 0xff;
    if (byte == 0x7f) {
        echo_text(tp, "^?");
    } else if ((lflag & ECHOCTL) && byte < ' ' && c != '\t' && c != '\n') {
        ttyoutput('^', tp);
        ttyoutput(byte + '@', tp);
    } else {
        ttyoutput(c, tp);
    }
}

static void ttyrubo(tty *tp, int columns) REQUIRES(tty_lock)
{
    while (columns-- > 0)
        echo_text(tp, "\b \b");
}

/*
 * Everybody waits while a line is gone over, to show it again or to measure a tab: the last
 * characters of a long one have to do. Pending input, which can want that at each character, has an
 * allowance for all of it.
 */
static constexpr int MOST_AT_ONCE = 2048;

static int within_reach(const tty *tp, int count) REQUIRES(tty_lock)
{
    if (count > MOST_AT_ONCE + 1) /* measure_tab() does not notice that a single one is missing */
        count = MOST_AT_ONCE;
    return tp->t_allowance ? min(count, *tp->t_allowance) : count;
}

static void echo_last(clist *q, int count, tty *tp) REQUIRES(tty_lock)
{
    int c;

    if (tp->t_allowance)
        *tp->t_allowance -= count;
    for (std::uint8_t *p = lastc(q, count, &c); p; p = nextc(q, p, &c))
        ttyecho(c, tp);
}

/*
 * How far a tab behind what is left of the line had moved the cursor. Another one before it tells
 * where that was: a line may consist of thousands, which are erased together. 0: the line has to be
 * shown again.
 */
static int measure_tab(tty *tp) REQUIRES(tty_lock)
{
    const std::int16_t column = tp->t_column;
    int shown = tp->t_rawq.c_count;
    if (shown > MOST_AT_ONCE)
        shown = min(shown, tp->t_echocount - 1); /* only the end, if it was shown again */
    else if (tp->t_echocount < shown)
        return 0;
    const int reach = within_reach(tp, shown);
    const int behind = countc_behind(&tp->t_rawq, '\t', reach);
    if (behind == reach && reach < shown)
        return 0;

    tp->t_state |= TS_CNTTB;
    tp->t_termios.c_lflag |= FLUSHO;
    tp->t_column = behind == shown ? tp->t_echocol : std::int16_t{0};
    echo_last(&tp->t_rawq, behind, tp);
    tp->t_termios.c_lflag &= ~FLUSHO;
    tp->t_state &= ~TS_CNTTB;

    const int width = 8 - (tp->t_column & 7);
    tp->t_column = column;
    return width;
}

/* False: the line was typed again without the character. */
static bool rub_out(int c, tty *tp) REQUIRES(tty_lock)
{
    if (tp->t_echocount == 0) {
        ttyretype(tp);
        return false;
    }
    if (c == ('\t' | TTY_QUOTE) || c == ('\n' | TTY_QUOTE)) {
        ttyrubo(tp, 2);
        return true;
    }
    switch (class_of(c)) {
    case ORDINARY:
        ttyrubo(tp, !continues_character(c));
        return true;
    case CONTROL:
    case BACKSPACE:
    case NEWLINE:
    case VTAB:
    case RETURN:
        if (tp->t_termios.c_lflag & ECHOCTL)
            ttyrubo(tp, 2);
        return true;
    case TAB: {
        int width = measure_tab(tp);
        if (width == 0) {
            ttyretype(tp);
            return false;
        }
        for (; width > 0; width--)
            ttyoutput('\b', tp);
        return true;
    }
    default:
        printf("ttyrub: would panic c = %d, val = %d\n", c, class_of(c));
        return true;
    }
}

void ttyrub(int c, tty *tp)
{
    if (!echoes(tp))
        return;
    tp->t_termios.c_lflag &= ~FLUSHO;
    if (tp->t_termios.c_lflag & ECHOE) {
        if (!rub_out(c, tp))
            return;
    } else if (tp->t_termios.c_lflag & ECHOPRT) {
        if (!(tp->t_state & TS_ERASE)) {
            tp->t_state |= TS_ERASE;
            ttyoutput('\\', tp);
        }
        ttyecho(c, tp);
    } else {
        ttyecho(tp->t_termios.c_cc[VERASE], tp);
    }
    tp->t_echocount--;
}

void ttyretype(tty *tp)
{
    const int shown = within_reach(tp, tp->t_rawq.c_count);
    const int all = within_reach(tp, tp->t_canq.c_count + tp->t_rawq.c_count);

    if (tp->t_termios.c_cc[VREPRINT] != _POSIX_VDISABLE)
        ttyecho(tp->t_termios.c_cc[VREPRINT], tp);
    ttyoutput('\n', tp);
    echo_last(&tp->t_canq, max(0, all - shown), tp);
    echo_last(&tp->t_rawq, shown, tp);
    tp->t_state &= ~TS_ERASE;
    tp->t_echocount = shown;
    tp->t_echocol = 0;
}

static bool is_blank(int c)
{
    return c == ' ' || c == '\t';
}

static int letter_kind(int c)
{
    return char_type[c & 0xff] & ALPHA;
}

/*
 * Blanks, then a word. With ALTWERASE it ends where letters do, or begin; but what follows a word
 * directly, such as a full stop, goes with it.
 */
void tty_erase_word(tty *tp)
{
    const bool by_letters = tp->t_termios.c_lflag & ALTWERASE;
    clist *q = &tp->t_rawq;
    int c;

    while (is_blank(c = unputc(q)))
        ttyrub(c, tp);
    if (c == -1)
        return;
    const int last = c;
    ttyrub(c, tp);
    c = unputc(q);
    const int kind = letter_kind(last) ? letter_kind(last) : letter_kind(c);
    while (c != -1 && !is_blank(c) && !(by_letters && letter_kind(c) != kind)) {
        ttyrub(c, tp);
        c = unputc(q);
    }
    if (c != -1)
        putc(c, q);
}

void tty_kill_line(tty *tp)
{
    const std::uint32_t lflag = tp->t_termios.c_lflag;
    int c;

    if ((lflag & ECHOKE) && tp->t_rawq.c_count == tp->t_echocount && !(lflag & ECHOPRT)) {
        while ((c = unputc(&tp->t_rawq)) != -1)
            ttyrub(c, tp);
    } else {
        ttyecho(tp->t_termios.c_cc[VKILL], tp);
        if (lflag & (ECHOK | ECHOKE))
            ttyecho('\n', tp);
        ndflush(&tp->t_rawq, tp->t_rawq.c_count);
        tp->t_echocount = 0;
    }
    tp->t_state &= ~TS_LOCAL;
}
