/*
 * What the system tests print and check with. Some of them also run on the host, where they
 * must print the same, so nothing here differs between the two.
 */
#pragma once

#include <concepts>
#include <sys/types.h>

/* Collects a line and writes it at once, so that lines of several processes do not mix. */
class output_line
{
public:
    ~output_line();
    void add(const char *);
    void add(std::integral auto number) { add_number(number); }

private:
    void add_character(char);
    void add_number(long long);

    unsigned length_ = 0;
    char text_[200];
};

/* Texts and numbers. */
template <class... Parts>
void print(const Parts &...parts)
{
    output_line line;
    (line.add(parts), ...);
    line.add("\n");
}

/* For the exit status of the program: 0 when every check held. */
extern int failed_checks;

void check_failed(const char *condition, const char *file, int line);

/*
 * The result of fork() and the like, where the test needs the new process. Without one the program
 * ends here: as a process's number, -1 would mean all others, and kill() would reach them.
 */
pid_t started(pid_t);

#define CHECK(condition) ((condition) ? (void)0 : check_failed(#condition, __FILE_NAME__, __LINE__))
