/*
 * Kernel output. One formatter serves the console, the message buffer, terminals, the
 * debugger and strings.
 *
 * `printf` goes to the console and the message buffer, `log` to the message buffer, and
 * to the console as well while nobody reads the log device. The `aprint` family reports
 * on devices that are being configured; boot flags choose what of it is shown. All of
 * these hold one lock for a whole message, at the highest interrupt level, so they work
 * anywhere and nothing on a hot path should print.
 */
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#define PRINTF_LIKE(text, first) __attribute__((format(printf, text, first)))

struct device;
struct ifnet;
struct proc;
struct session;
struct tty;

/* Where output goes. Can be combined, except KPR_BUFONLY. */
enum : int {
    KPR_CONS = 0x1,
    KPR_TTY = 0x2, /* the terminal that is handed in */
    KPR_LOG = 0x4, /* the message buffer */
    KPR_BUFONLY = 0x8,
    KPR_DDB = 0x10,
    KPR_NOLOCK = 0x1000,  /* the caller holds the terminal's lock */
    KPR_NOSTAMP = 0x2000, /* no time at the start of the line */
};

/* Priorities of log records. */
enum : int {
    LOG_EMERG = 0,
    LOG_ALERT = 1,
    LOG_CRIT = 2,
    LOG_ERR = 3,
    LOG_WARNING = 4,
    LOG_NOTICE = 5,
    LOG_INFO = 6,
    LOG_DEBUG = 7,
};

extern "C" {
void printf(const char *format, ...) PRINTF_LIKE(1, 2);
void vprintf(const char *format, va_list) PRINTF_LIKE(1, 0);
void printf_nolog(const char *format, ...) PRINTF_LIKE(1, 2);
void printf_nostamp(const char *format, ...) PRINTF_LIKE(1, 2);
void printf_tolog(const char *format, ...) PRINTF_LIKE(1, 2);
void printf_flags(int flags, const char *format, ...) PRINTF_LIKE(2, 3);
void vprintf_flags(int flags, const char *format, va_list) PRINTF_LIKE(2, 0);
void device_printf(device *, const char *format, ...) PRINTF_LIKE(2, 3);

/* The length the whole text would have; the buffer is always terminated unless its size is 0. */
int snprintf(char *buffer, std::size_t size, const char *format, ...) PRINTF_LIKE(3, 4);
int vsnprintf(char *buffer, std::size_t size, const char *format, va_list) PRINTF_LIKE(3, 0);
/* Into memory from kmem_alloc() of the returned length + 1. May sleep. */
int vasprintf(char **text, const char *format, va_list) PRINTF_LIKE(2, 0);

/* Devices that are being configured. */
void aprint_normal(const char *format, ...) PRINTF_LIKE(1, 2);
void aprint_normal_dev(device *, const char *format, ...) PRINTF_LIKE(2, 3);
void aprint_error(const char *format, ...) PRINTF_LIKE(1, 2);
void aprint_error_dev(device *, const char *format, ...) PRINTF_LIKE(2, 3);
void aprint_naive(const char *format, ...) PRINTF_LIKE(1, 2);
void aprint_naive_dev(device *, const char *format, ...) PRINTF_LIKE(2, 3);
void aprint_verbose(const char *format, ...) PRINTF_LIKE(1, 2);
void aprint_verbose_dev(device *, const char *format, ...) PRINTF_LIKE(2, 3);
void aprint_debug(const char *format, ...) PRINTF_LIKE(1, 2);
void aprint_debug_dev(device *, const char *format, ...) PRINTF_LIKE(2, 3);
/* The same on network interfaces. */
void aprint_normal_ifnet(ifnet *, const char *format, ...) PRINTF_LIKE(2, 3);
void aprint_error_ifnet(ifnet *, const char *format, ...) PRINTF_LIKE(2, 3);
void aprint_naive_ifnet(ifnet *, const char *format, ...) PRINTF_LIKE(2, 3);
void aprint_verbose_ifnet(ifnet *, const char *format, ...) PRINTF_LIKE(2, 3);
void aprint_debug_ifnet(ifnet *, const char *format, ...) PRINTF_LIKE(2, 3);
int aprint_get_error_count(); /* since the last call */

/* Log records. */
void log(int priority, const char *format, ...) PRINTF_LIKE(2, 3);
void vlog(int priority, const char *format, va_list) PRINTF_LIKE(2, 0);
void addlog(const char *format, ...) PRINTF_LIKE(1, 2); /* more of the record before */
void logpri(int priority);
void tablefull(const char *table, const char *hint);

/* A user's terminal. */
void ttyprintf(tty *, const char *format, ...) PRINTF_LIKE(2, 3);
void uprintf(const char *format, ...) PRINTF_LIKE(1, 2);
void uprintf_locked(const char *format, ...) PRINTF_LIKE(1, 2); /* proc_lock is held */
session *tprintf_open(proc *);
void tprintf(session *, const char *format, ...) PRINTF_LIKE(2, 3);
void tprintf_close(session *);

/* The debugger. */
void db_printf(const char *format, ...) PRINTF_LIKE(1, 2);
void db_vprintf(const char *format, va_list) PRINTF_LIKE(1, 0);

void twiddle(); /* shows on the console that something is going on */
}
