/* Complaints: the program's name, the text, and, but for the ones with x, what errno says. */
#pragma once

extern "C" {
void warn(const char *format, ...) __attribute__((format(printf, 1, 2)));
void warnx(const char *format, ...) __attribute__((format(printf, 1, 2)));
[[noreturn]] void err(int status, const char *format, ...) __attribute__((format(printf, 2, 3)));
[[noreturn]] void errx(int status, const char *format, ...) __attribute__((format(printf, 2, 3)));
}
