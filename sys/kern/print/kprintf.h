/*
 * The machinery under printf.h: the formatter, the way of a character to its sinks, and
 * the lock that keeps messages whole.
 */
#pragma once

#include "abi/types.h"
#include "kern/base/printf.h"

/* With this bit putchar() takes a log priority, not a character. */
inline constexpr unsigned KLOG_PRI = 0x80000000;

extern "C" {
using console_putc = void(int c);
using console_flush = void();
extern console_putc *v_putc;
extern console_flush *v_flush;
extern tty *volatile constty; /* gets the console's output while it is set */
extern int log_ts_prec;       /* fraction digits of a line's time, 0 to 9 */

/*
 * Returns the number of characters the text has. With KPR_BUFONLY they go to `buffer`
 * (none: only count), up to the end that `sink` points to (none: no limit), and the end
 * is replaced by the position reached; otherwise `sink` is a terminal or null. Takes no
 * lock.
 */
int kprintf(const char *format, int flags, void *sink, char *buffer, va_list) PRINTF_LIKE(1, 0);

void putchar(int c, int flags, tty *); /* puts the time before a line's first character */
void putone(int c, int flags, tty *);

/*
 * Before kprintf_init() nothing is locked: output works from the first instruction on. A
 * panic that strikes in the middle of a message passes the lock by.
 */
void kprintf_init();
void kprintf_lock();
void kprintf_unlock();

void klogpri(int priority); /* logpri() under the lock */
}

/* What stands before a line: seconds, and 0 to 9 digits of their fraction, rounded. */
void format_uptime(char *text, std::size_t size, timespec uptime, int digits);
