/* What the printing families share. */
#pragma once

#include "kern/print/kprintf.h"

/* Holds the output lock for one message, so that no other gets between its parts. */
class message
{
public:
    message() { kprintf_lock(); }
    ~message() { kprintf_unlock(); }
    message(const message &) = delete;
    message &operator=(const message &) = delete;
};

/* The body of a function that ends in `format, ...`: hand everything on as a list. */
#define FORWARD(function, ...)                                                                     \
    do {                                                                                           \
        va_list args;                                                                              \
        va_start(args, format);                                                                    \
        function(__VA_ARGS__, args);                                                               \
        va_end(args);                                                                              \
    } while (0)

/* What the aprint family reports on something that has a name. */
enum class report_kind { normal, error, verbose, naive, debug };
void aprint_named(report_kind, const char *name, const char *format, va_list);

/* After a message, without the lock. A panicking system wakes nobody. */
void wake_log_readers();
