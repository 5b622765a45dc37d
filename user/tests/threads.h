/* Threads of a program, made of nothing but system calls. */
#pragma once

#include "abi/clone.h"
#include "abi/futex.h"
#include "abi/lwp.h"
#include "abi/syscall.h"
#include "abi/ucontext.h"
#include "check.h"
#include <signal.h>
#include <time.h>
#include <unistd.h>

/* Any call by its number. The result, or the negative error number. */
extern "C" int thread_call(int number, ...);

struct thread {
    void (*function)(int);
    int argument;
    lwpid_t id;
    alignas(16) char stack[8192];
};

inline void thread_begin(thread *self)
{
    self->function(self->argument);
    thread_call(SYS__lwp_exit);
}

/* Without a mask of its own, it has the caller's. */
inline int start_thread(thread *t, void (*function)(int), int argument, unsigned flags = 0,
                        const sigset_t *mask = nullptr)
{
    ucontext_t context = {};

    t->function = function;
    t->argument = argument;
    context.uc_flags = _UC_CPU | _UC_TLSBASE;
    if (mask) {
        context.uc_flags |= _UC_SIGMASK;
        context.uc_sigmask = *mask;
    }
    context.uc_mcontext.__gregs[4] = unsigned(t);
    context.uc_mcontext.__gregs[29] = unsigned(t->stack + sizeof(t->stack) - 32);
    context.uc_mcontext.__gregs[_REG_EPC] = unsigned(thread_begin);
    context.uc_mcontext._mc_tlsbase = unsigned(t);
    return thread_call(SYS__lwp_create, &context, flags, &t->id);
}

inline int join_thread(const thread *t)
{
    return thread_call(SYS__lwp_wait, t->id, nullptr);
}

/* The thread pointer; null for the first thread. */
inline thread *this_thread()
{
    register thread *self asm("$3");
    asm volatile("rdhwr %0, $29" : "=r"(self));
    return self;
}

inline void give_way()
{
    thread_call(SYS_sched_yield);
}

/* Unlike sleep_a_moment(), this leaves the errno alone that all threads share. */
inline void sleep_milliseconds(int length)
{
    const timespec time = {length / 1000, length % 1000 * 1000000};
    thread_call(SYS_nanosleep, &time, nullptr);
}

template <class T>
T load(const T &word)
{
    return __atomic_load_n(&word, __ATOMIC_SEQ_CST);
}

template <class T>
void store(T &word, T value)
{
    __atomic_store_n(&word, value, __ATOMIC_SEQ_CST);
}

inline int futex(int *word, int op, int value = 0, const timespec *limit = nullptr,
                 int *word2 = nullptr, int value2 = 0, int value3 = 0)
{
    return thread_call(SYS___futex, word, op, value, limit, word2, value2, value3);
}

/* A child that has not copies of the descriptors, but the descriptors. */
template <class Deed>
pid_t beside_us(Deed deed)
{
    const pid_t pid = started(thread_call(SYS___clone, int{CLONE_FILES} | SIGCHLD, nullptr));
    if (pid == 0) {
        deed();
        _exit(failed_checks != 0);
    }
    return pid;
}

/* Let the others run until it is so, or too long; for states that nobody announces. */
template <class Condition>
bool becomes_true(Condition condition, int rounds = 3000)
{
    for (int i = 0; i < rounds; i++) {
        if (condition())
            return true;
        sleep_milliseconds(10);
    }
    return false;
}
