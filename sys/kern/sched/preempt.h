/*
 * Keeping the current thread on its CPU while it runs in the kernel. Disables nest. A
 * disabled thread may still sleep; it only is not switched away from against its will.
 */
#pragma once

#include "kern/base/assert.h"
#include "kern/thread/head.h"
#include <cstdint>

extern "C" {
/* Take a preemption that became due; true when it was dealt with other than by a switch. */
bool kpreempt(std::uintptr_t where);
bool kpreempt_disabled();
}

inline void kpreempt_disable()
{
    head_of(curlwp)->l_nopreempt++;
    asm volatile("" ::: "memory");
}

inline void kpreempt_enable()
{
    lwp_head *l = head_of(curlwp);

    KASSERT(l->l_nopreempt > 0);
    asm volatile("" ::: "memory");
    if (--l->l_nopreempt == 0 && l->l_dopreempt != 0)
        kpreempt(0);
}

/* Stay on this CPU for a scope. */
class kpreempt_guard
{
public:
    kpreempt_guard() { kpreempt_disable(); }
    ~kpreempt_guard() { kpreempt_enable(); }
    kpreempt_guard(const kpreempt_guard &) = delete;
    kpreempt_guard &operator=(const kpreempt_guard &) = delete;
};
