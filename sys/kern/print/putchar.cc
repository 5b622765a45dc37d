/* The way of a character to its sinks, with the time at the start of every line. */
#include "dev/switch/cons.h"
#include "io/tty/tty.h"
#include "kern/base/debugger.h"
#include "kern/base/system.h"
#include "kern/print/kprintf.h"
#include "kern/print/msgbuf.h"
#include "kern/sync/pserialize.h"
#include "kern/time/clock/timecounter.h"
#include "machine/atomic.h"

constinit console_putc *v_putc = cnputc;
constinit console_flush *v_flush = cnflush;
constinit tty *volatile constty = nullptr;
constinit int log_ts_prec = 7;

// One flag for all sinks: a newline sent to any of them makes the next stamped character bring the
// time.
static constinit bool needtstamp = true;

// Uses putone because needtstamp is still set while put_time runs: through putchar it would call
// itself without end.
static void put_text(const char *text, int flags, tty *tp)
{
    while (*text != '\0')
        putone(*text++, flags, tp);
}

static void put_priority(unsigned priority)
{
    char text[23];

    snprintf(text, sizeof(text), "<%u>", priority);
    put_text(text, KPR_LOG, nullptr);
}

void format_uptime(char *text, std::size_t size, timespec uptime, int digits)
{
    std::uint32_t unit = 1; /* nanoseconds in one step of the last digit */
    for (int i = digits; i < 9; i++)
        unit *= 10;
    // Rounds to the nearest step. With 7 digits the unit is 100, and 123456789 becomes 1234568.
    // The sum stays below 1500000000 and fits 32 bits.
    std::uint32_t nanoseconds = uptime.tv_nsec + unit / 2;
    // Rounding may reach the next second: 999999960 plus 50 leaves 10 nanoseconds and one second
    // more.
    if (nanoseconds >= 1000000000) {
        nanoseconds -= 1000000000;
        uptime.tv_sec++;
    }
    snprintf(text, size, "[% 4jd.%.*ld] ", static_cast<std::intmax_t>(uptime.tv_sec), digits,
             static_cast<long>(nanoseconds / unit));
}

static void put_time(int flags, tty *tp)
{
    // format_uptime needs 0 to 9 digits: with fewer than 0 its unit would overflow. The setting
    // itself is corrected.
    if (log_ts_prec < 0)
        log_ts_prec = 0;
    if (log_ts_prec > 9)
        log_ts_prec = 9;

    char text[64];
    timespec uptime;
    getnanouptime(&uptime);
    format_uptime(text, sizeof(text), uptime, log_ts_prec);
    put_text(text, flags, tp);
}

void putchar(int c, int flags, tty *tp)
{
    // A negative value carries a priority. It leaves needtstamp alone, so the time follows the
    // priority.
    if (c < 0)
        return put_priority(c & ~KLOG_PRI);

    if (c == '\n') {
        needtstamp = true;
    } else if (c != '\0' && needtstamp && !(flags & KPR_NOSTAMP)) {
        put_time(flags, tp);
        needtstamp = false;
    }
    putone(c, flags, tp);
    // Time and priority go through putone and thus do not reach the debugger.
    if (flags & KPR_DDB)
        db_putchar(c);
}

/* The redirection ends when its terminal no longer takes output. */
static void forget_constty(tty *tp)
{
    // Clears constty only while it is still this terminal, so a redirection set meanwhile stays.
    atomic_cas_ptr(&constty, tp, nullptr);
}

void putone(int c, int flags, tty *tp)
{
    int s = 0;

    /* A terminal that is being torn down waits for the readers of constty. */
    bool guarded = !cold;
    if (guarded)
        s = pserialize_read_enter();

    if (panicstr)
        constty = nullptr;
    // Read once, so that the test, the output and the choice of the console below all concern the
    // same terminal.
    tty *redirect = constty;

    if ((flags & KPR_CONS) && !tp && redirect) {
        if (tputchar(c, flags | KPR_TTY, redirect) < 0)
            forget_constty(redirect);
    } else if ((flags & KPR_TTY) && tp) {
        if (tputchar(c, flags, tp) < 0 && (flags & KPR_CONS))
            forget_constty(tp);
    }
    if ((flags & KPR_LOG) && c != '\0' && c != '\r' && c != 0x7f)
        logputchar(c);
    if ((flags & KPR_CONS) && !redirect && c != '\0')
        v_putc(c);

    if (guarded)
        pserialize_read_exit(s);
}
