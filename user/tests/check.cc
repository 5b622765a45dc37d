/*
 * Gathers the parts of a line in a buffer and writes them with one call when the line's object
 * ends. Failed checks are printed this way and counted, for the exit status.
 */
#include "check.h"
#include <errno.h>
#include <unistd.h>

int failed_checks = 0;

output_line::~output_line()
{
    if (write(1, text_, length_) != int(length_))
        _exit(99);
}

void output_line::add_character(char character)
{
    // What is beyond 200 characters is dropped, even the line's end.
    if (length_ < sizeof(text_))
        text_[length_++] = character;
}

void output_line::add(const char *text)
{
    while (*text != '\0')
        add_character(*text++);
}

void output_line::add_number(long long number)
{
    char digits[20];
    unsigned count = 0;
    // Negated as unsigned, because the lowest number has no positive counterpart.
    unsigned long long rest = number < 0 ? -static_cast<unsigned long long>(number) : number;

    do
        digits[count++] = '0' + rest % 10;
    while ((rest /= 10) != 0);
    if (number < 0)
        add_character('-');
    while (count > 0)
        add_character(digits[--count]);
}

void check_failed(const char *condition, const char *file, int line)
{
    // Saved first, since printing may change it.
    int error = errno;

    failed_checks++;
    print(file, ":", line, ": failed: ", condition, " (errno ", error, ")");
}

pid_t started(pid_t pid)
{
    if (pid < 0) {
        print("no process could be started (errno ", errno, ")");
        _exit(99);
    }
    return pid;
}
