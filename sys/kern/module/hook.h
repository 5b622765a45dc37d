/*
 * Hooks of modules: functions that the kernel calls in a module if it is there.
 *
 *     constinit module_hook<int(int command, void *)> example_hook = {};
 *
 *     int error = example_hook.call(ENOSYS, command, data);
 *
 * The module sets the hook when it is initialised and takes it back before it goes, which waits
 * for all calls under way. A call takes no lock.
 */
#pragma once

#include "kern/sync/kernconfig.h"
#include "kern/sync/localcount.h"
#include "machine/cache_line.h"

extern "C" {
void module_hook_init();
void module_hook_set(bool *hooked, localcount *) REQUIRES(kernconfig);
void module_hook_unset(bool *hooked, localcount *) REQUIRES(kernconfig);
bool module_hook_tryenter(bool *hooked, localcount *);
void module_hook_exit(localcount *);
}

template <class Function>
struct module_hook;

template <class Result, class... Arguments>
struct alignas(COHERENCY_UNIT) module_hook<Result(Arguments...)> {
    localcount lc;
    Result (*f)(Arguments...);
    bool hooked;

    void set(Result (*function)(Arguments...)) REQUIRES(kernconfig)
    {
        f = function;
        module_hook_set(&hooked, &lc);
    }
    void unset() REQUIRES(kernconfig)
    {
        module_hook_unset(&hooked, &lc);
        f = nullptr;
    }

    /* Without the module, the answer is `otherwise`. */
    Result call(Result otherwise, Arguments... arguments)
    {
        if (!module_hook_tryenter(&hooked, &lc))
            return otherwise;
        Result result = f(arguments...);
        module_hook_exit(&lc);
        return result;
    }
};
