/* Formatted output, and complaints. */
#include "format.h"
#include "lib/libkern/text.h"
#include <err.h>
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

extern char **program_arguments;

int vfprintf(FILE *file, const char *format, va_list args)
{
    // A FILE * is nothing but the descriptor's number here and must not be dereferenced. The text
    // is written when this record's scope ends, so it is out before the caller goes on.
    written_text text(reinterpret_cast<int>(file));
    return text.format(format, args);
}

int fprintf(FILE *file, const char *format, ...)
{
    va_list args;
    va_start(args, format);
    const int length = vfprintf(file, format, args);
    va_end(args);
    return length;
}

int printf(const char *format, ...)
{
    va_list args;
    va_start(args, format);
    const int length = vfprintf(stdout, format, args);
    va_end(args);
    return length;
}

static void complain(const char *reason, const char *format, va_list args)
{
    written_text text(2);
    auto add = [&](const char *part) {
        while (*part)
            text.add(*part++);
    };
    // A program may be started without any words, not even its name.
    const char *name = program_arguments[0] ? program_arguments[0] : "?";
    const char *slash = strrchr(name, '/');
    add(slash ? slash + 1 : name);
    add(": ");
    if (isatty(2)) {
        /* Names of files may be in it, which others chose. */
        char message[2048];
        // At a terminal a longer message is cut to 2047 characters; the other branch has no such
        // limit.
        vsnprintf(message, sizeof(message), format, args);
        silence_controls(message);
        add(message);
    } else {
        text.format(format, args);
    }
    if (reason) {
        add(": ");
        add(reason);
    }
    add("\n");
}

// A macro, because va_start() must be in the function that has the `...`. The reason is evaluated
// before complain() runs, so its isatty() and write() cannot change the errno that is reported.
#define COMPLAIN(reason)                                                                           \
    do {                                                                                           \
        va_list args;                                                                              \
        va_start(args, format);                                                                    \
        complain(reason, format, args);                                                            \
        va_end(args);                                                                              \
    } while (0)

void warn(const char *format, ...)
{
    COMPLAIN(strerror(errno));
}

void warnx(const char *format, ...)
{
    COMPLAIN(nullptr);
}

int status_with_output(int status)
{
    if (output_error == 0)
        return status;
    errno = output_error;
    // Cleared so that a second call does not complain again; warn() takes the reason from errno.
    output_error = 0;
    warn("standard output");
    // A failure the program already had keeps its own status; only 0 turns into 1.
    return status != 0 ? status : 1;
}

void err(int status, const char *format, ...)
{
    COMPLAIN(strerror(errno));
    exit(status);
}

void errx(int status, const char *format, ...)
{
    COMPLAIN(nullptr);
    exit(status);
}
