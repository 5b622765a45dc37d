/*
 * Processes that signal themselves, also in their handlers, and change at random what signals do
 * and which are blocked. Everything that happens to them is the same on every system.
 */
#include "check.h"
#include "random.h"
#include <errno.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

/* Their numbers are in the same order everywhere. By default, the last one does nothing. */
static constexpr int signals[] = {SIGHUP, SIGINT, SIGPIPE, SIGALRM, SIGTERM, SIGURG};
constexpr int SIGNALS = 6;

static int depth;
static char other_stack[65536];

/* Of all that happened. The parent can see it, however the process ends. */
static unsigned *history;

static void note(unsigned event)
{
    *history = (*history ^ event) * 16777619;
}

static unsigned bits_of(const sigset_t &set)
{
    unsigned bits = 0;
    for (int i = 0; i < SIGNALS; i++)
        bits |= (sigismember(&set, signals[i]) != 0) << i;
    return bits;
}

static sigset_t set_of(unsigned bits)
{
    sigset_t set;
    sigemptyset(&set);
    for (int i = 0; i < SIGNALS; i++)
        if (bits >> i & 1)
            sigaddset(&set, signals[i]);
    return set;
}

static unsigned blocked()
{
    sigset_t set;
    CHECK(sigprocmask(SIG_BLOCK, nullptr, &set) == 0);
    return bits_of(set);
}

static unsigned pending()
{
    sigset_t set;
    CHECK(sigpending(&set) == 0);
    return bits_of(set);
}

static void (*handler_of(int signal))(int)
{
    struct sigaction action;

    CHECK(sigaction(signal, nullptr, &action) == 0);
    return action.sa_handler;
}

static void one_call();

static void handle(int signal, siginfo_t *info, void *)
{
    char here;

    note(signal == SIGURG ? 0 : signal);
    note(info->si_pid == getpid());
    note(&here >= other_stack && &here < other_stack + sizeof(other_stack));
    note(blocked());
    note(pending());
    if (++depth < 5)
        for (int i = random_below(4); i > 0; i--)
            one_call();
    depth--;
    note(blocked() + 1000);
}

static void change_action(int which)
{
    static constexpr unsigned choices[] = {SA_RESETHAND, SA_NODEFER, SA_ONSTACK};
    struct sigaction action = {};

    for (unsigned flag : choices)
        action.sa_flags |= random_below(3) == 0 ? flag : 0;
    /* Systems differ about a mask with the signal itself and SA_NODEFER. */
    const unsigned mask = random_below(2) ? 0 : random_below(1 << SIGNALS);
    action.sa_mask = set_of(action.sa_flags & SA_NODEFER ? mask & ~(1 << which) : mask);
    switch (random_below(20)) {
    case 0:
        action.sa_handler = SIG_DFL;
        break;
    case 1:
        action.sa_handler = SIG_IGN;
        break;
    default:
        action.sa_sigaction = handle;
        action.sa_flags |= SA_SIGINFO;
    }
    CHECK(sigaction(signals[which], &action, nullptr) == 0);
}

/* Only if there is something that ends the wait. */
static void suspend(unsigned mask)
{
    for (int i = 0; i < SIGNALS; i++) {
        if ((pending() & ~mask) >> i & 1 && handler_of(signals[i]) != SIG_DFL) {
            const sigset_t set = set_of(mask);
            CHECK(sigsuspend(&set) == -1 && errno == EINTR);
            return;
        }
    }
}

static void take(unsigned wanted)
{
    const timespec now = {};
    const sigset_t set = set_of(wanted);
    const int signal = sigtimedwait(&set, nullptr, &now);
    note(signal == SIGURG ? 0 : signal);
}

static void one_call()
{
    const int which = random_below(SIGNALS), signal = signals[which];
    const unsigned some = random_below(1 << SIGNALS) & random_below(1 << SIGNALS);

    switch (random_below(10)) {
    case 0:
    case 1:
        change_action(which);
        break;
    case 2: {
        static constexpr int ways[] = {SIG_BLOCK, SIG_UNBLOCK, SIG_SETMASK};
        const sigset_t set = set_of(some);
        CHECK(sigprocmask(ways[random_below(3)], &set, nullptr) == 0);
        break;
    }
    case 3:
        suspend(some);
        break;
    case 4:
        take(some);
        break;
    default:
        if (handler_of(signal) == SIG_DFL && signal != SIGURG && random_below(20))
            change_action(which); /* few should end here */
        /* Systems differ in what they keep of a signal that is blocked and ignored. */
        if (handler_of(signal) != SIG_IGN || !(blocked() >> which & 1))
            CHECK(kill(getpid(), signal) == 0);
    }
    note(blocked());
    note(pending());
}

int main()
{
    history = static_cast<unsigned *>(
        mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    CHECK(history != MAP_FAILED);
    for (int round = 0; round < 150; round++) {
        *history = 0;
        const pid_t pid = started(fork());
        if (pid == 0) {
            stack_t stack = {};
            stack.ss_sp = reinterpret_cast<decltype(stack.ss_sp)>(other_stack);
            stack.ss_size = sizeof(other_stack);
            CHECK(sigaltstack(&stack, nullptr) == 0);
            random_state = round + 1;
            for (int which = 0; which < SIGNALS; which++)
                change_action(which);
            for (int i = 0; i < 60; i++)
                one_call();
            _exit(failed_checks);
        }
        int status;
        CHECK(waitpid(pid, &status, 0) == pid);
        print(round, ": ", *history, " status ", status);
    }
    return failed_checks != 0;
}
