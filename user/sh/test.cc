/* test, also called [. */
#include "../bin/streams.h"
#include "options.h"
#include "shell.h"
#include <err.h>

namespace
{

// A descent by precedence: either() calls both(), which calls one(), and one() comes back to
// either() for brackets. They share at_, and each moves it past the words that it has understood,
// so whatever is left at the end belongs to no condition.
class condition
{
public:
    condition(int count, char **words) : at_(words), end_(words + count) {}

    /* 0: it holds; 1: it does not; 2, after a complaint: it is none. */
    int status()
    {
        // Without any words the answer is 1 and no complaint, which is why one() must not be
        // asked: it would complain about the end.
        const bool holds = at_ != end_ && either();
        if (at_ != end_)
            fail(*at_);
        return failed_ ? 2 : !holds;
    }

private:
    bool either()
    {
        bool holds = both();
        // both() stands first because it must run even if the result is known already: it also
        // takes its words, which status() would otherwise find left over.
        while (take("-o"))
            holds = both() || holds;
        return holds;
    }
    bool both()
    {
        bool holds = one();
        // Binds closer than -o: in `a -o b -a ""` the right side fails as a whole, and `a` still
        // makes it true.
        while (take("-a"))
            holds = one() && holds;
        return holds;
    }
    bool one();
    bool about_file(char sign, const char *name);
    long long order(const char *left, const char *right, char by);
    long long number(const char *text);

    bool take(const char *word)
    {
        const bool there = at_ != end_ && strcmp(*at_, word) == 0;
        at_ += there;
        return there;
    }
    void fail(const char *word)
    {
        // One mistake often leads to others, so only the first is told.
        if (!failed_)
            warnx("test: %s: not expected here", word);
        failed_ = true;
    }

    char **at_, **const end_;
    bool failed_ = false;
};

struct comparison {
    char sign[4], by;
    bool less, equal, greater; /* when it holds */
};

// The second column chooses how order() compares; the last three tell for which of its results the
// sign holds. So -le has 1, 1, 0.
constexpr comparison comparisons[] = {
    {"=", 't', 0, 1, 0},   {"==", 't', 0, 1, 0},  {"!=", 't', 1, 0, 1},  {"<", 't', 1, 0, 0},
    {">", 't', 0, 0, 1},   {"-eq", 'n', 0, 1, 0}, {"-ne", 'n', 1, 0, 1}, {"-lt", 'n', 1, 0, 0},
    {"-le", 'n', 1, 1, 0}, {"-gt", 'n', 0, 0, 1}, {"-ge", 'n', 0, 1, 1}, {"-ot", 'a', 1, 0, 0},
    {"-nt", 'a', 0, 0, 1}, {"-ef", 'f', 0, 1, 0},
};

const comparison *find_comparison(const char *sign)
{
    for (const comparison &c : comparisons)
        if (strcmp(c.sign, sign) == 0)
            return &c;
    return nullptr;
}

/* How many words there are tells what they mean: a sign that stands alone is a text. */
bool condition::one()
{
    // Counted before a word is taken; the tests below rely on this number, not on what is left by
    // then.
    const auto left = end_ - at_;

    if (left == 0) {
        fail("the end");
        return false;
    }
    // Comes before "!" and "(", so that `! = x` compares two texts and negates nothing.
    if (const comparison *const c = left >= 3 ? find_comparison(at_[1]) : nullptr) {
        at_ += 3;
        const long long found = order(at_[-3], at_[-1], c->by);
        return found < 0 ? c->less : found == 0 ? c->equal : c->greater;
    }
    if (left >= 2 && take("!"))
        return !one();
    if (left >= 3 && take("(")) {
        const bool holds = either();
        if (!take(")"))
            fail("a bracket that never ends");
        return holds;
    }
    const char *const word = *at_++;
    // With `-n` alone, left is 1 and the word is a text that is not empty. The check for '\0' also
    // matters to strchr(), which would find the end of its own text for a lone "-".
    if (left >= 2 && word[0] == '-' && word[1] != '\0' && word[2] == '\0' &&
        strchr("nzefdbcphLSsrwxugkt", word[1]))
        return about_file(word[1], *at_++);
    return *word != '\0';
}

bool condition::about_file(char sign, const char *name)
{
    static constexpr struct {
        char sign;
        mode_t mask, mode;
    } kinds[] = {
        {'f', S_IFMT, S_IFREG},  {'d', S_IFMT, S_IFDIR},  {'b', S_IFMT, S_IFBLK},
        {'c', S_IFMT, S_IFCHR},  {'p', S_IFMT, S_IFIFO},  {'S', S_IFMT, S_IFSOCK},
        {'h', S_IFMT, S_IFLNK},  {'L', S_IFMT, S_IFLNK},  {'u', S_ISUID, S_ISUID},
        {'g', S_ISGID, S_ISGID}, {'k', S_ISVTX, S_ISVTX},
    };
    // Stays zero if there is no such file; then no kind matches, and the size is 0.
    struct stat status = {};
    // stat() would follow a link and never report one.
    const bool is_link = sign == 'L' || sign == 'h';
    const bool there = (is_link ? lstat : stat)(name, &status) == 0;

    for (const auto &kind : kinds)
        if (kind.sign == sign)
            return (status.st_mode & kind.mask) == kind.mode;
    switch (sign) {
    case 'n':
        return *name;
    case 'z':
        return !*name;
    case 't':
        return isatty(int(number(name)));
    case 's':
        return status.st_size > 0;
    case 'e':
        return there;
    }
    // Only r, w and x come this far.
    return access(name, sign == 'r' ? R_OK : sign == 'w' ? W_OK : X_OK) == 0;
}

long long condition::number(const char *text)
{
    char *end;
    const long long found = strtoll(text, &end, 10);
    const bool any = end != text;

    // strtoll() itself skips blanks in front; those behind are allowed here. "12 " is 12, while
    // "12x" and "" are complaints.
    while (is_blank(*end))
        end++;
    if (!any || *end)
        fail(text);
    return found;
}

/* Below 0: the left one is less. By text, number, age of files, or whether they are the same. */
long long condition::order(const char *left, const char *right, char by)
{
    if (by == 't')
        return strcmp(left, right);
    if (by == 'n') {
        const long long a = number(left), b = number(right);
        // A difference could overflow; this gives just -1, 0 or 1.
        return (a > b) - (a < b);
    }
    struct stat a = {}, b = {};
    const bool there = stat(left, &a) == 0 && stat(right, &b) == 0;
    // 0 for the same file and 1 otherwise, also when one is missing.
    if (by == 'f')
        return !there || !is_same_file(a, b);
    const auto seconds = a.st_mtim.tv_sec - b.st_mtim.tv_sec;
    return seconds != 0 ? seconds : a.st_mtim.tv_nsec - b.st_mtim.tv_nsec;
}

} // namespace

int test(char **words)
{
    int count = count_words(words);
    // Drops the bracket from the count: `[ a = b ]` has five words, then four, and without its
    // name three. A lone "[" is compared with "]" itself and refused.
    if (strcmp(words[0], "[") == 0 && strcmp(words[--count], "]") != 0) {
        warnx("[: no ]");
        return 2;
    }
    return condition(count - 1, words + 1).status();
}
