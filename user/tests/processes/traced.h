/* A process that is traced, as its debugger sees it. */
#pragma once

#include "abi/lwpstatus.h"
#include "abi/ptrace.h"
#include "check.h"
#include <errno.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

extern "C" int ptrace(int request, pid_t, vaddr_t address, int data);

/* In the order of the kernel: r0 to r31, Status, LO, HI, BadVAddr, Cause, PC. */
struct registers {
    unsigned r[38];

    unsigned &result() { return r[2]; }
    unsigned &argument() { return r[4]; }
    unsigned &return_address() { return r[31]; }
    unsigned &pc() { return r[37]; }
};

class traced
{
public:
    explicit traced(pid_t pid) : pid_(pid) {}

    pid_t pid() const { return pid_; }

    /* 0 or the error number. */
    int ask(int request, vaddr_t address = 0, int data = 0) const
    {
        return ptrace(request, pid_, address, data) == -1 && errno ? errno : 0;
    }
    template <class Record>
    int ask(int request, Record *record) const
    {
        return ask(request, vaddr_t(record), sizeof(*record));
    }

    /* The signal that it has stopped for; minus the status if it has ended. */
    int wait() const
    {
        int status = 0;
        if (waitpid(pid_, &status, 0) != pid_)
            return -errno;
        return WIFSTOPPED(status) ? WSTOPSIG(status) : -status - 1000;
    }
    int go_on(int sig = 0) const { return ask(PT_CONTINUE, PT_HERE, sig); }
    int next_stop(int sig = 0) const { return go_on(sig) ? -1 : wait(); }

    siginfo_data reason() const
    {
        ptrace_siginfo record = {};
        CHECK(ask(PT_GET_SIGINFO, &record) == 0);
        return record.psi_siginfo._info;
    }
    lwpid_t stopped_thread() const
    {
        ptrace_siginfo record = {};
        CHECK(ask(PT_GET_SIGINFO, &record) == 0);
        return record.psi_lwpid;
    }

    registers get(lwpid_t thread = 0) const
    {
        registers all = {};
        CHECK(ask(PT_GET_REGS, vaddr_t(&all), thread) == 0);
        return all;
    }
    void set(const registers &all, lwpid_t thread = 0) const
    {
        CHECK(ask(PT_SET_REGS, vaddr_t(&all), thread) == 0);
    }

    unsigned read(vaddr_t address) const
    {
        unsigned word = 0;
        ptrace_io io = {PIOD_READ_DATA, address, vaddr_t(&word), sizeof(word)};
        CHECK(ask(PT_IO, &io) == 0 && io.piod_len == sizeof(word));
        return word;
    }
    void write(vaddr_t address, unsigned word) const
    {
        CHECK(ask(PT_WRITE_DATA, address, int(word)) == 0);
    }

private:
    pid_t pid_;
};

/*
 * A child that asks to be traced and stops, before it does the deed and ends with what that
 * returns.
 */
template <class Deed>
static traced start_traced(Deed deed)
{
    const pid_t pid = started(fork());
    if (pid == 0) {
        CHECK(ptrace(PT_TRACE_ME, 0, 0, 0) == 0);
        kill(getpid(), SIGSTOP);
        _exit(deed());
    }
    const traced child(pid);
    CHECK(child.wait() == SIGSTOP);
    return child;
}

constexpr int ended_with(int code)
{
    return -(code << 8) - 1000;
}

constexpr int killed_by(int sig)
{
    return -sig - 1000;
}
