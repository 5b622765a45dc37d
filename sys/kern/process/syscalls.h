/*
 * The system calls that make and end processes, and that tell and change who they are, how much
 * they may use and what they have used. Calls for ids that give two results serve the callers of
 * one, too.
 */
#pragma once

#include "abi/resource.h"
#include "abi/siginfo.h"
#include "kern/base/user_ptr.h"

/* Naming the type is enough here, as the calls take only pointers to it. */
struct lwp;

struct sys_exit_args {
    std::int32_t rval;
};

/* The user_ptr members are addresses in the program's own memory, so a handler copies through them
   and does not follow them as kernel pointers. */
struct sys___wait450_args {
    pid_t pid;
    user_ptr<int> status;
    std::int32_t options;
    user_ptr<::rusage> rusage;
};

/* How `id` is read depends on `idtype`, so the two must be checked together: the same number can
   be a process or a process group. */
struct sys_wait6_args {
    std::int32_t idtype;
    std::int32_t id;
    user_ptr<int> status;
    std::int32_t options;
    user_ptr<wrusage> wru;
    user_ptr<siginfo_t> info;
};

/* With flags 0x114, the lowest byte 0x14 asks for signal 20 at exit, and 0x100 remains as a CLONE_
   flag. */
struct sys___clone_args {
    std::int32_t flags; /* CLONE_ flags; the lowest byte is the exit signal */
    user_ptr<void> stack;
};

struct sys_getrlimit_args {
    std::int32_t which;
    user_ptr<rlimit> rlp;
};

/* Unlike in getrlimit, the limits are only read from the program, hence the const. */
struct sys_setrlimit_args {
    std::int32_t which;
    user_ptr<const rlimit> rlp;
};

/* `who` is a process, a process group or a user according to `which`; 0 stands for the caller's
   own. */
struct sys_getpriority_args {
    std::int32_t which;
    std::int32_t who;
};

struct sys_setpriority_args {
    std::int32_t which;
    std::int32_t who;
    std::int32_t prio;
};

/* `who` is signed because the use of waited-for children is asked for with -1. */
struct sys___getrusage50_args {
    std::int32_t who;
    user_ptr<::rusage> rusage;
};

/* A pid of 0 means the caller, for the session as well as for the group. */
struct sys_getpgid_args {
    pid_t pid;
};
using sys_getsid_args = sys_getpgid_args;

/* Zero has a meaning in both: pid 0 is the caller, and pgid 0 takes the pid as the new group, so
   {0, 0} puts the caller into a group of its own. */
struct sys_setpgid_args {
    pid_t pid;
    pid_t pgid;
};

struct sys_setuid_args {
    uid_t uid;
};
using sys_seteuid_args = sys_setuid_args;

/* A -1 leaves that id as it is. Both members have the same type, so the compiler does not notice
   when they are swapped. */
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

/* The size counts entries, not bytes. With 0 the call only tells how many groups there are and
   leaves `gidset` alone. */
struct sys_getgroups_args {
    std::int32_t gidsetsize;
    user_ptr<gid_t> gidset;
};

struct sys_setgroups_args {
    std::int32_t gidsetsize;
    user_ptr<const gid_t> gidset;
};

struct sys___getlogin_args {
    user_ptr<char> namebuf;
    std::uint32_t namelen;
};

/* No length comes with the name, so it ends at its zero byte; __getlogin, which writes, is told
   the size of the buffer. */
struct sys___setlogin_args {
    user_ptr<const char> namebuf;
};

extern "C" {
/* A handler returns an errno value, 0 for success, and hands its result back through the
   register_t pointer. */
int sys_exit(lwp *, const sys_exit_args *, register_t *);
int sys___wait450(lwp *, const sys___wait450_args *, register_t *);
int sys_wait6(lwp *, const sys_wait6_args *, register_t *);

/* Calls without arguments take a const void pointer, which keeps their shape equal to that of the
   others. */
int sys_fork(lwp *, const void *, register_t *);
int sys_vfork(lwp *, const void *, register_t *);
int sys___vfork14(lwp *, const void *, register_t *);
int sys___clone(lwp *, const sys___clone_args *, register_t *);

int sys_getrlimit(lwp *, const sys_getrlimit_args *, register_t *);
int sys_setrlimit(lwp *, const sys_setrlimit_args *, register_t *);

int sys_getpriority(lwp *, const sys_getpriority_args *, register_t *);
int sys_setpriority(lwp *, const sys_setpriority_args *, register_t *);

int sys___getrusage50(lwp *, const sys___getrusage50_args *, register_t *);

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
/* The flags start with the effective id but the parameters with the real one, so bits and
   arguments must not be matched by position. */
int do_setresgid(lwp *, gid_t real, gid_t effective, gid_t saved, unsigned flags);
}
