/* The system calls of scheduling: parameters, affinity, ceilings and processor sets. */
#pragma once

#include "abi/pset.h"
#include "abi/sched.h"
#include "kern/base/user_ptr.h"

struct lwp;

struct sys__sched_setparam_args {
    pid_t pid;
    lwpid_t lid;
    std::int32_t policy;
    user_ptr<const sched_param> params;
};
struct sys__sched_getparam_args {
    pid_t pid;
    lwpid_t lid;
    user_ptr<std::int32_t> policy;
    user_ptr<sched_param> params;
};
struct sys__sched_setaffinity_args {
    pid_t pid;
    lwpid_t lid;
    std::uint32_t size;
    user_ptr<const void> cpuset;
};
struct sys__sched_getaffinity_args {
    pid_t pid;
    lwpid_t lid;
    std::uint32_t size;
    user_ptr<void> cpuset;
};
struct sys__sched_protect_args {
    std::int32_t priority;
};
struct sys_pset_create_args {
    user_ptr<psetid_t> psid;
};
struct sys_pset_destroy_args {
    psetid_t psid;
};
struct sys_pset_assign_args {
    psetid_t psid;
    std::int32_t cpuid;
    user_ptr<psetid_t> opsid;
};
struct sys__pset_bind_args {
    std::int32_t idtype;
    std::int32_t first_id;
    std::int32_t second_id;
    psetid_t psid;
    user_ptr<psetid_t> opsid;
};

extern "C" {
int sys__sched_setparam(lwp *, const sys__sched_setparam_args *, register_t *);
int sys__sched_getparam(lwp *, const sys__sched_getparam_args *, register_t *);
int sys__sched_setaffinity(lwp *, const sys__sched_setaffinity_args *, register_t *);
int sys__sched_getaffinity(lwp *, const sys__sched_getaffinity_args *, register_t *);
int sys_sched_yield(lwp *, const void *, register_t *);
int sys__sched_protect(lwp *, const sys__sched_protect_args *, register_t *);
int sys_pset_create(lwp *, const sys_pset_create_args *, register_t *);
int sys_pset_destroy(lwp *, const sys_pset_destroy_args *, register_t *);
int sys_pset_assign(lwp *, const sys_pset_assign_args *, register_t *);
int sys__pset_bind(lwp *, const sys__pset_bind_args *, register_t *);

/*
 * Class and priority of a process's thread, or with 0 as its number of all. As process 0 stands the
 * caller's. EINVAL, ESRCH, EPERM; threads before one that is refused keep what they were given.
 */
int do_sched_setparam(pid_t, lwpid_t, int policy, const sched_param *);
int do_sched_getparam(pid_t, lwpid_t, int *policy, sched_param *); /* either may be null */
}
