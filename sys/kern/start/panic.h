/* The ways of stopping that are not orderly. */
#pragma once

#include "kern/base/assert.h"
#include <cstdarg>

extern "C" {
[[noreturn]] void vpanic(const char *format, va_list) __attribute__((format(printf, 1, 0), cold));

/* Write positions in the message buffer around the panic's message, for crash-dump tools. */
extern int panicstart;
extern int panicend;
}
