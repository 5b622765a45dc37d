/*
 * Processes and their memory: a hundred children at once, each with the pages as they were
 * when it was forked, whatever the parent and the others write meanwhile.
 */
#include "children.h"
#include <errno.h>
#include <sys/wait.h>
#include <unistd.h>

constexpr int CHILDREN = 100;
constexpr int PAGES = 24;
constexpr int PAGE = 8192;

static unsigned char pages[PAGES * PAGE];

static unsigned char content(int version, int page)
{
    return version * 7 + page * 13 + 1;
}

static void write_pages(int version, int step = 1)
{
    for (int page = 0; page < PAGES; page += step)
        pages[page * PAGE + version * 31 % PAGE] = content(version, page);
}

/* What all versions up to this one have written, and nothing else. */
static bool pages_are(int version)
{
    for (int page = 0; page < PAGES; page++)
        for (int v = 0; v <= CHILDREN; v++)
            if (pages[page * PAGE + v * 31 % PAGE] != (v <= version ? content(v, page) : 0))
                return false;
    return true;
}

[[noreturn]] static void child(int version)
{
    bool good = pages_are(version);

    sleep_a_moment(version % 10);
    good = good && pages_are(version);
    write_pages(version + 1, 3);
    sleep_a_moment(3);
    for (int page = 0; page < PAGES; page++) {
        unsigned char there = pages[page * PAGE + (version + 1) * 31 % PAGE];
        good = good && there == (page % 3 == 0 ? content(version + 1, page) : 0);
    }
    _exit(good ? version : 255);
}

static void fork_a_hundred()
{
    static pid_t pids[CHILDREN];
    int status, collected = 0;

    for (int i = 0; i < CHILDREN; i++) {
        write_pages(i);
        pids[i] = started(fork());
        if (pids[i] == 0)
            child(i);
    }
    write_pages(CHILDREN);
    CHECK(pages_are(CHILDREN));

    /* Some by name, the last ones first; the rest as they come. */
    for (int i = CHILDREN - 1; i >= CHILDREN / 2; i--, collected++) {
        CHECK(waitpid(pids[i], &status, 0) == pids[i]);
        CHECK(WIFEXITED(status) && WEXITSTATUS(status) == i);
    }
    for (pid_t pid; (pid = wait(&status)) > 0; collected++) {
        int i = WEXITSTATUS(status);
        CHECK(WIFEXITED(status) && i < CHILDREN / 2 && pids[i] == pid);
    }
    CHECK(errno == ECHILD);
    CHECK(pages_are(CHILDREN));
    print(collected, " children have ended");
}

static void wait_without_waiting()
{
    int status = 0;
    const pid_t pid = started(fork());
    if (pid == 0) {
        sleep_a_moment(300);
        _exit(3);
    }
    CHECK(waitpid(pid, &status, WNOHANG) == 0);
    CHECK(waitpid(pid, &status, 0) == pid);
    CHECK(waitpid(pid, &status, 0) == -1 && errno == ECHILD);
    print("exit status ", WEXITSTATUS(status));
}

/* A process whose parent ends has another one from then on. */
static void lose_the_parent()
{
    int status;
    const pid_t pid = started(fork());
    if (pid == 0) {
        const pid_t parent = getpid();
        const pid_t grandchild = started(fork());
        if (grandchild == 0) {
            while (getppid() == parent)
                sleep_a_moment(1);
            print("a new parent");
            _exit(0);
        }
        _exit(grandchild < 0);
    }
    CHECK(waitpid(pid, &status, 0) == pid);
    CHECK(WIFEXITED(status) && WEXITSTATUS(status) == 0);
    sleep_a_moment(100);
}

int main()
{
    fork_a_hundred();
    wait_without_waiting();
    lose_the_parent();
    return failed_checks != 0;
}
