/*
 * The system calls that tell and change who a process is. Those that give two results serve the
 * callers of one, too.
 */
#pragma once

#include "abi/types.h"

struct lwp;

struct sys_getpgid_args {
    pid_t pid;
};
using sys_getsid_args = sys_getpgid_args;

struct sys_setpgid_args {
    pid_t pid;
    pid_t pgid;
};

struct sys_setuid_args {
    uid_t uid;
};
using sys_seteuid_args = sys_setuid_args;

struct sys_setreuid_args {
    uid_t ruid;
    uid_t euid;
};

struct sys_setgid_args {
    gid_t gid;
};
using sys_setegid_args = sys_setgid_args;

struct sys_setregid_args {
    gid_t rgid;
    gid_t egid;
};

struct sys_getgroups_args {
    std::int32_t gidsetsize;
    vaddr_t gidset;
};
using sys_setgroups_args = sys_getgroups_args;

struct sys___getlogin_args {
    vaddr_t namebuf;
    std::uint32_t namelen;
};

struct sys___setlogin_args {
    vaddr_t namebuf;
};

extern "C" {
int sys_getpid(lwp *, const void *, register_t *);
int sys_getpid_with_ppid(lwp *, const void *, register_t *);
int sys_getppid(lwp *, const void *, register_t *);
int sys_getpgrp(lwp *, const void *, register_t *);
int sys_getpgid(lwp *, const sys_getpgid_args *, register_t *);
int sys_getsid(lwp *, const sys_getsid_args *, register_t *);
int sys_setsid(lwp *, const void *, register_t *);
int sys_setpgid(lwp *, const sys_setpgid_args *, register_t *);

int sys_getuid(lwp *, const void *, register_t *);
int sys_getuid_with_euid(lwp *, const void *, register_t *);
int sys_geteuid(lwp *, const void *, register_t *);
int sys_getgid(lwp *, const void *, register_t *);
int sys_getgid_with_egid(lwp *, const void *, register_t *);
int sys_getegid(lwp *, const void *, register_t *);
int sys_getgroups(lwp *, const sys_getgroups_args *, register_t *);
int sys_issetugid(lwp *, const void *, register_t *);

int sys_setuid(lwp *, const sys_setuid_args *, register_t *);
int sys_seteuid(lwp *, const sys_seteuid_args *, register_t *);
int sys_setreuid(lwp *, const sys_setreuid_args *, register_t *);
int sys_setgid(lwp *, const sys_setgid_args *, register_t *);
int sys_setegid(lwp *, const sys_setegid_args *, register_t *);
int sys_setregid(lwp *, const sys_setregid_args *, register_t *);
int sys_setgroups(lwp *, const sys_setgroups_args *, register_t *);

int sys___getlogin(lwp *, const sys___getlogin_args *, register_t *);
int sys___setlogin(lwp *, const sys___setlogin_args *, register_t *);

/*
 * Change the real, the effective and the saved id; -1 leaves one as it is. `flags` says which
 * present ids each may take without privilege: three bits for each of them, the effective first.
 */
int do_setresuid(lwp *, uid_t real, uid_t effective, uid_t saved, unsigned flags);
int do_setresgid(lwp *, gid_t real, gid_t effective, gid_t saved, unsigned flags);
}
