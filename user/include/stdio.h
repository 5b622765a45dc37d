/* Output with a format. Nothing is kept back: when a function returns, the text is written. */
#pragma once

#include <cstdarg>
#include <cstddef>

struct FILE;

/* Nothing but descriptors. */
#define stdout (reinterpret_cast<FILE *>(1))
#define stderr (reinterpret_cast<FILE *>(2))

extern "C" {
int printf(const char *format, ...) __attribute__((format(printf, 1, 2)));
int fprintf(FILE *, const char *format, ...) __attribute__((format(printf, 2, 3)));
int vfprintf(FILE *, const char *format, va_list) __attribute__((format(printf, 2, 0)));
int snprintf(char *, std::size_t, const char *format, ...) __attribute__((format(printf, 3, 4)));
int vsnprintf(char *, std::size_t, const char *format, va_list)
    __attribute__((format(printf, 3, 0)));

int rename(const char *from, const char *to) asm("__posix_rename");
int renameat(int fd1, const char *from, int fd2, const char *to);
}

inline int fflush(FILE *)
{
    return 0;
}
