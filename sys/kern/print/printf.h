/*
 * Kernel output. One formatter serves the console, the message buffer, terminals, the
 * debugger and strings; `printf` goes to the console and the message buffer.
 */
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#define PRINTF_LIKE(text, first) __attribute__((format(printf, text, first)))

extern "C" {
void printf(const char *format, ...) PRINTF_LIKE(1, 2);
void vprintf(const char *format, va_list) PRINTF_LIKE(1, 0);
void printf_nolog(const char *format, ...) PRINTF_LIKE(1, 2);
void printf_tolog(const char *format, ...) PRINTF_LIKE(1, 2);

/* The length the whole text would have; the buffer is always terminated unless its size is 0. */
int snprintf(char *buffer, std::size_t size, const char *format, ...) PRINTF_LIKE(3, 4);
int vsnprintf(char *buffer, std::size_t size, const char *format, va_list) PRINTF_LIKE(3, 0);
}
