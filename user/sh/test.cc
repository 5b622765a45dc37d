/* test, also called [: its number of arguments tells what they mean. */
#include "shell.h"
#include <array>
#include <err.h>
#include <fcntl.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

enum outcome { holds = 0, fails = 1, wrong = 2 };

static outcome outcome_of(bool is_true)
{
    return is_true ? holds : fails;
}

static outcome test_one(const char *sign, const char *operand)
{
    if (sign[0] != '-' || sign[1] == '\0' || sign[2] != '\0')
        return wrong;
    struct stat status = {};
    const bool there =
        (sign[1] == 'L' || sign[1] == 'h' ? lstat(operand, &status) : stat(operand, &status)) == 0;
    const mode_t type = status.st_mode & S_IFMT;

    switch (sign[1]) {
    case 'n':
        return outcome_of(*operand);
    case 'z':
        return outcome_of(!*operand);
    case 'e':
        return outcome_of(there);
    case 'f':
        return outcome_of(there && type == S_IFREG);
    case 'd':
        return outcome_of(there && type == S_IFDIR);
    case 'b':
        return outcome_of(there && type == S_IFBLK);
    case 'c':
        return outcome_of(there && type == S_IFCHR);
    case 'p':
        return outcome_of(there && type == S_IFIFO);
    case 'h':
    case 'L':
        return outcome_of(there && type == S_IFLNK);
    case 's':
        return outcome_of(there && status.st_size > 0);
    case 'r':
        return outcome_of(access(operand, R_OK) == 0);
    case 'w':
        return outcome_of(access(operand, W_OK) == 0);
    case 'x':
        return outcome_of(access(operand, X_OK) == 0);
    case 't':
        return outcome_of(isatty(strtoll(operand, nullptr, 10)));
    }
    return wrong;
}

static outcome test_two(const char *left, const char *sign, const char *right)
{
    if (strcmp(sign, "=") == 0)
        return outcome_of(strcmp(left, right) == 0);
    if (strcmp(sign, "!=") == 0)
        return outcome_of(strcmp(left, right) != 0);

    static constexpr char signs[][4] = {"-eq", "-ne", "-lt", "-le", "-gt", "-ge"};
    unsigned which = 0;
    while (which < std::size(signs) && strcmp(sign, signs[which]) != 0)
        which++;
    char *left_end, *right_end;
    const long long a = strtoll(left, &left_end, 10), b = strtoll(right, &right_end, 10);
    if (which == std::size(signs) || *left_end || *right_end || !*left || !*right)
        return wrong;
    const bool results[] = {a == b, a != b, (a < b), a <= b, (a > b), a >= b};
    return outcome_of(results[which]);
}

static outcome test_words(int count, char **words)
{
    if (count == 0)
        return fails;
    if (count == 1)
        return outcome_of(*words[0]);
    if (count == 3)
        if (const outcome result = test_two(words[0], words[1], words[2]); result != wrong)
            return result;
    if (strcmp(words[0], "!") == 0) {
        const outcome inner = test_words(count - 1, words + 1);
        return inner == wrong ? wrong : outcome_of(inner == fails);
    }
    return count == 2 ? test_one(words[0], words[1]) : wrong;
}

int test(int count, char **words)
{
    const char *const name = words[0];

    if (strcmp(name, "[") == 0 && strcmp(words[--count], "]") != 0) {
        warnx("[: no ]");
        return give_up();
    }
    const outcome result = test_words(count - 1, words + 1);
    if (result != wrong)
        return result;
    warnx("%s: not a condition for this shell", name);
    return give_up();
}
