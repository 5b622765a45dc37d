/*
 * Functions to be called at moments of other subsystems' work. The last one registered is
 * called first. Nothing locks these lists: they change during start-up, or where their
 * users take turns already.
 *
 * Registering takes memory without waiting for it and gives null when there is none.
 * Removing a hook that is not registered panics.
 */
#pragma once

#include "kern/base/annotations.h"

struct device;
struct hook_entry;
struct krwlock;
struct powerhook;
struct proc;

extern "C" {
/* Before the system goes down. Each is called once, even when one of them panics. */
hook_entry *shutdownhook_establish(void (*)(void *), void *);
void shutdownhook_disestablish(hook_entry *);
void doshutdownhooks();

/* Before the root is mounted from that device. */
hook_entry *mountroothook_establish(void (*)(device *), device *);
void mountroothook_disestablish(hook_entry *);
void domountroothook(device *);
void mountroothook_destroy();

/*
 * Read-held by every exec; what must not change under one needs it as a writer. An exec may wait
 * for a file server, and other programs have to start meanwhile: so a writer does not stand in
 * line, but comes back until nobody is there.
 */
extern krwlock exec_lock;
class SCOPED_GUARD exec_lock_alone
{
public:
    exec_lock_alone() ACQUIRES(exec_lock);
    ~exec_lock_alone() RELEASES_ANY();
    exec_lock_alone(const exec_lock_alone &) = delete;
    exec_lock_alone &operator=(const exec_lock_alone &) = delete;
};

/* In every exec, exit and fork. */
hook_entry *exechook_establish(void (*)(proc *, void *), void *);
void exechook_disestablish(hook_entry *);
void doexechooks(proc *);
hook_entry *exithook_establish(void (*)(proc *, void *), void *);
void exithook_disestablish(hook_entry *);
void doexithooks(proc *);
hook_entry *forkhook_establish(void (*)(proc *parent, proc *child));
void forkhook_disestablish(hook_entry *);
void doforkhooks(proc *parent, proc *child);

/* While the console is polled, after each line. */
hook_entry *critpollhook_establish(void (*)(void *), void *);
void critpollhook_disestablish(hook_entry *);
void docritpollhooks();

enum power_event : int {
    PWR_RESUME = 0,
    PWR_SUSPEND = 1,
    PWR_STANDBY = 2,
    PWR_SOFTRESUME = 3,
    PWR_SOFTSUSPEND = 4,
    PWR_SOFTSTANDBY = 5,
};

extern int powerhook_debug;

/* Resuming calls them in the reverse order of suspending. */
powerhook *powerhook_establish(const char *name, void (*)(int event, void *), void *);
void powerhook_disestablish(powerhook *);
void dopowerhooks(int event);
}
