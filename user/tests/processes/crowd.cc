/*
 * Several processes make, change and remove files at random, all at once. Everything follows from
 * the numbers in `plan`: the same program leaves the same files on another machine, and prints the
 * same sums of what calls returned and files had in them. Only where space ran out that machine has
 * to hear of it: `../failed` names the processes and which of their calls.
 */
#include "check.h"
#include "random.h"
#include <errno.h>
#include <fcntl.h>
#include <initializer_list>
#include <stdio.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

// Each process draws weighted actions from its own random sequence, builds a path for each, makes
// the call and mixes the outcome into a running sum. `main` reads the plan and forks; a child
// takes its number from `self` and runs `work`, which prints the sum every 50 steps. Processes
// touch only names of their own or their own parts of a common file, so the order in which they
// run does not change the results. `data` serves for text, file contents and link targets, so what
// it holds lasts only until the next use.
static unsigned seed, processes, steps;
static bool may_fill; /* the volume has no space for all of it */
static char data[40000];

// A file that cannot be opened reads as empty text. The result points into `data`, so it must be
// parsed before anything fills that again.
static const char *read_text(const char *name)
{
    const int fd = open(name, O_RDONLY);
    const int length = fd < 0 ? 0 : int(read(fd, data, sizeof(data) - 1));
    close(fd);
    data[length > 0 ? length : 0] = '\0';
    return data;
}

// Skips to the next digits and leaves `at` behind them. At the end of the text it returns 0, so a
// number left out of the plan counts as 0.
static unsigned next_number(const char *&at)
{
    unsigned number = 0;
    while (*at && (*at < '0' || *at > '9'))
        at++;
    for (; *at >= '0' && *at <= '9'; at++)
        number = number * 10 + unsigned(*at - '0');
    return number;
}

/* The place of this process, and what it remembers. */
static unsigned self, sum, calls;
// In rising order: `taking_space` compares only the next entry, so one out of order would block
// all after it.
static unsigned failed_calls[4000], failures, next_failure;

static void note(unsigned value)
{
    sum = (sum << 5 | sum >> 27) * 31 + value;
}

// Only success or failure enters the sum, not the value, as descriptors say nothing about the
// files.
static bool worked(int result)
{
    note(result >= 0);
    return result >= 0;
}

/* A call that may find the volume full. */
template <class Call>
static int taking_space(Call call)
{
    calls++;
    // A call that failed for lack of space elsewhere is not made here at all, so that the files
    // stay the same as there. It still counts, which keeps later numbers in step.
    if (next_failure < failures && failed_calls[next_failure] == calls) {
        next_failure++;
        return -1;
    }
    const int result = call();
    if (result < 0 && errno == ENOSPC)
        print("failed: ", self, " ", calls);
    return result;
}

/* Below this process's folder, or in the one that all of them use. */
struct random_path {
    char text[128];

    explicit random_path(char kind)
    {
        char *to = text;
        const auto add = [&to](char letter, unsigned digit) {
            *to++ = letter;
            *to++ = char('0' + digit);
        };
        // Numbers 0 and 1 choose the common folder, 2 to 4 the process's own, and 5, 6 and 7 go
        // one, two or three folders deeper. Process 3 with 6 may get "p3/d1/d0/f2----": name 2 is
        // followed by 2 * 2 dashes.
        const unsigned where = random_below(8), name = random_below(kind == 'd' ? 3 : 10);
        if (where < 2) {
            strcpy(to, "shared/");
            to += 7;
            add('p', self);
        } else {
            add('p', self);
            *to++ = '/';
            for (unsigned depth = where < 5 ? 0 : where - 4; depth > 0; depth--) {
                add('d', random_below(3));
                *to++ = '/';
            }
        }
        add(kind, name);
        /* Names of all lengths leave room of all sizes in the directory. */
        for (unsigned i = 0; kind != 'd' && i < name * name; i++)
            *to++ = '-';
        *to = '\0';
    }
    operator const char *() const { return text; }
};

static void fill(unsigned size, unsigned salt)
{
    // The last term makes each run of 256 bytes differ from the one before: with salt 0, byte 0 is
    // 0 and byte 256 is 1.
    for (unsigned i = 0; i < size; i++)
        data[i] = char(salt + i * 7 + (i >> 8));
}

// Emptying the file after a failure makes a write that failed halfway equal to one that
// `taking_space` skipped.
static void write_some(int fd, unsigned offset, unsigned size)
{
    fill(size, offset);
    const int written = taking_space([&] { return int(pwrite(fd, data, size, offset)); });
    note(unsigned(written));
    /* A failed write may have replaced some of the file. */
    if (written != int(size))
        worked(ftruncate(fd, 0));
}

static void write_file(char kind)
{
    const random_path path(kind);
    // A start far beyond the end of the file leaves a hole before the new data.
    const unsigned far = random_below(30) == 0  ? random_below(may_fill ? 900000 : 3000000)
                         : random_below(4) == 0 ? random_below(200000)
                                                : 0;
    const unsigned offset = far + random_below(2) * random_below(20000);
    const unsigned size = 1 + random_below(random_below(3) ? 3000 : sizeof(data));
    const int fd = taking_space([&] { return open(path, O_RDWR | O_CREAT, 0644); });
    if (!worked(fd))
        return;
    write_some(fd, offset, size);
    if (size % 8 == 0)
        worked(fsync(fd));
    close(fd);
}

static void read_file(char kind)
{
    const random_path path(kind);
    const int fd = open(path, O_RDONLY);
    if (!worked(fd))
        return;
    int count;
    while ((count = int(read(fd, data, sizeof(data)))) > 0)
        for (int i = 0; i < count; i += 61)
            note(data[i] & 255);
    note(unsigned(count));
    close(fd);
}

/* The file has no name any more, and grows. */
static void write_removed(char kind)
{
    const random_path path(kind);
    const unsigned offset = random_below(100000), size = 1 + random_below(sizeof(data));
    const int fd = open(path, O_RDWR);
    if (!worked(fd))
        return;
    // Only the descriptor keeps the file now, unless `add_name` has given it another name.
    worked(unlink(path));
    write_some(fd, offset, size);
    close(fd);
}

/* Every process has its parts of one file. */
static void write_shared(char)
{
    // With 3 processes, process 1 gets parts 1, 4, 7 and so on, so no two ever write the same
    // bytes. This write does not go through `taking_space` and could not be replayed if space ran
    // out, hence the return below.
    const unsigned part = random_below(300) * processes + self;
    if (may_fill)
        return;
    const int fd = open("shared/all", O_RDWR | O_CREAT, 0644);
    fill(700, part);
    note(unsigned(pwrite(fd, data, 700, part * 700)));
    close(fd);
}

static void change_size(char kind)
{
    const random_path path(kind);
    const unsigned size = random_below(random_below(3) ? 50000 : 1000000);
    worked(taking_space([&] { return truncate(path, size); }));
}

static void change_name(char kind)
{
    const random_path from(kind), to(kind);
    worked(taking_space([&] { return rename(from, to); }));
}

static void add_name(char kind)
{
    const random_path from(kind), to(kind);
    worked(taking_space([&] { return link(from, to); }));
}

static void remove_name(char kind)
{
    worked(unlink(random_path(kind)));
}

static void make_link(char kind)
{
    const random_path path(kind);
    const unsigned length = 1 + random_below(200);
    // The letter follows from the length: 27 gives 27 times 'b'.
    memset(data, 'a' + int(length % 26), length);
    data[length] = '\0';
    worked(taking_space([&] { return symlink(data, path); }));
}

static void make_folder(char kind)
{
    const random_path path(kind);
    worked(taking_space([&] { return mkdir(path, 0755); }));
}

static void remove_folder(char kind)
{
    worked(rmdir(random_path(kind)));
}

static void change_mode(char kind)
{
    const random_path path(kind);
    // The owner can always read and write, so later opens do not fail for the mode; only the bits
    // of group and others vary.
    worked(chmod(path, 0600 | random_below(64)));
}

// `times` is the weight of an action among all 37. The order matters too: moving an entry changes
// what a given plan does.
static constexpr struct {
    char kind;
    unsigned times;
    void (*act)(char kind);
} actions[] = {
    {'f', 8, write_file},  {'f', 2, read_file},     {'f', 1, write_removed}, {'f', 2, write_shared},
    {'f', 3, change_size}, {'f', 3, change_name},   {'d', 2, change_name},   {'s', 1, change_name},
    {'f', 2, add_name},    {'f', 4, remove_name},   {'s', 1, remove_name},   {'s', 2, make_link},
    {'d', 4, make_folder}, {'d', 1, remove_folder}, {'f', 1, change_mode},
};

static void work(unsigned round)
{
    // The round is part of the start value, so a process does other things in the next round.
    random_state = (seed * 97 + self) * 2654435761u + round * 40503 + 1;
    for (const char *at = read_text("../failed"); *at;) {
        const unsigned who = next_number(at), call = next_number(at);
        // Text after the last pair gives zeros, which are no call, as counting starts at 1.
        // "failed: 2 17" makes process 2 skip its 17th call.
        if (call && who == self && failures < sizeof(failed_calls) / sizeof(*failed_calls))
            failed_calls[failures++] = call;
    }
    const char folder[] = {'p', char('0' + self), '\0'};
    worked(taking_space([&] { return mkdir(folder, 0755); }));
    unsigned all = 0;
    for (const auto &action : actions)
        all += action.times;
    for (unsigned i = 1; i <= steps; i++) {
        // A draw of 9 passes `write_file` with its 8, leaves 1, and so picks `read_file`.
        unsigned which = random_below(all);
        for (const auto &action : actions) {
            if (which < action.times) {
                action.act(action.kind);
                break;
            }
            which -= action.times;
        }
        if (i % 50 == 0)
            print("process ", self, " after ", i, " steps: ", sum);
    }
}

int main(int, char **argv)
{
    const char *at = read_text("plan");
    for (unsigned *number : {&seed, &processes, &steps})
        *number = next_number(at);
    may_fill = next_number(at) != 0;
    CHECK(processes > 0);
    umask(0); /* of symbolic links, too */
    // The child keeps the value that `self` had at the fork, and must exit here, or it would go on
    // forking.
    for (self = 0; self < processes; self++)
        if (started(fork()) == 0) {
            work(unsigned(argv[1][0] - '0'));
            _exit(0);
        }
    for (unsigned i = 0; i < processes; i++) {
        // Starts as 1, so that a failed wait does not pass for a child that ended well.
        int status = 1;
        CHECK(wait(&status) > 0);
        CHECK(status == 0);
    }
    return failed_checks != 0;
}
