/*
 * One recursive lock for everything that changes what the kernel consists of: modules,
 * their hooks, the system-call table.
 */
#pragma once

extern "C" {
void kernconfig_lock_init();
void kernconfig_lock();
void kernconfig_unlock();
bool kernconfig_is_held();
}

class kernconfig_guard
{
public:
    kernconfig_guard() { kernconfig_lock(); }
    ~kernconfig_guard() { kernconfig_unlock(); }
    kernconfig_guard(const kernconfig_guard &) = delete;
    kernconfig_guard &operator=(const kernconfig_guard &) = delete;
};
