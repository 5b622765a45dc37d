/* Other processes that take part in a test. */
#pragma once

#include "check.h"
#include <signal.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

static inline void sleep_a_moment(int milliseconds)
{
    const timespec time = {milliseconds / 1000, milliseconds % 1000 * 1000000};
    nanosleep(&time, nullptr);
}

/* Their checks count for expect_success(). */
template <class Deed>
static pid_t in_child(Deed deed)
{
    const pid_t pid = started(fork());
    if (pid == 0) {
        deed();
        _exit(failed_checks != 0);
    }
    return pid;
}

static inline void expect_success(pid_t pid)
{
    int status = -1;
    CHECK(waitpid(pid, &status, 0) == pid && status == 0);
}

/* The same for a child whose wait is to be ended by a signal; whenever it begins. */
static inline void expect_interruption(pid_t pid, int signal)
{
    int status = -1;
    while (waitpid(pid, &status, WNOHANG) == 0) {
        kill(pid, signal);
        sleep_a_moment(10);
    }
    CHECK(status == 0);
}

/*
 * For a child that had to be there until now, to watch, to work or to wait: without it, the test
 * has proved nothing. A status would not tell whether the kernel ended it for want of memory.
 */
static inline void end_child(pid_t pid)
{
    CHECK(waitpid(pid, nullptr, WNOHANG) == 0 && kill(pid, SIGKILL) == 0 &&
          waitpid(pid, nullptr, 0) == pid);
}

/* Children who have done something, and stay with all that they took until the scope ends. */
template <int COUNT>
class staying_children
{
public:
    template <class Deed>
    explicit staying_children(Deed deed)
    {
        int ready[2];
        char result;
        CHECK(pipe(ready) == 0);
        for (pid_t &child : children_)
            child = in_child([&] {
                deed();
                write(ready[1], failed_checks ? "x" : ".", 1);
                for (;;)
                    pause();
            });
        close(ready[1]);
        for (int i = 0; i < COUNT; i++)
            CHECK(read(ready[0], &result, 1) == 1 && result == '.');
        close(ready[0]);
    }

    ~staying_children()
    {
        for (const pid_t child : children_)
            end_child(child);
    }

private:
    pid_t children_[COUNT];
};

/* Until others have given up. Where nothing is said for long, the run would end. */
static inline void wait_minutes(int count)
{
    const timespec minute = {60, 0};
    for (; count > 0; count--) {
        nanosleep(&minute, nullptr);
        print("minutes left: ", count - 1);
    }
}
