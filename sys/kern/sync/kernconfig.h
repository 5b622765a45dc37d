/*
 * One recursive lock for everything that changes what the kernel consists of: modules,
 * their hooks, the system-call table.
 */
#pragma once

#include "kern/base/annotations.h"

/* The lock, for rules about locks. */
extern struct CAPABILITY("lock") kernconfig_name kernconfig;

extern "C" {
void kernconfig_lock_init();
void kernconfig_lock() ACQUIRES(kernconfig);
void kernconfig_unlock() RELEASES(kernconfig);
bool kernconfig_is_held();
}

class SCOPED_GUARD kernconfig_guard
{
public:
    kernconfig_guard() ACQUIRES(kernconfig) { kernconfig_lock(); }
    ~kernconfig_guard() RELEASES() { kernconfig_unlock(); }
    kernconfig_guard(const kernconfig_guard &) = delete;
    kernconfig_guard &operator=(const kernconfig_guard &) = delete;
};
