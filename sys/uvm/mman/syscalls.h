/* The system calls by which programs arrange their memory. */
#pragma once

#include "kern/base/user_ptr.h"

struct lwp;

struct sys_mmap_args {
    user_ptr<void> addr;
    std::uint32_t len;
    std::int32_t prot;
    std::int32_t flags;
    std::int32_t fd;
    std::int32_t pad;
    off_t pos;
};

struct sys_munmap_args {
    user_ptr<void> addr;
    std::uint32_t len;
};
using sys_mlock_args = sys_munmap_args;
using sys_munlock_args = sys_munmap_args;

struct sys_mprotect_args {
    user_ptr<void> addr;
    std::uint32_t len;
    std::int32_t prot;
};

struct sys_madvise_args {
    user_ptr<void> addr;
    std::uint32_t len;
    std::int32_t behav;
};

struct sys_minherit_args {
    user_ptr<void> addr;
    std::uint32_t len;
    std::int32_t inherit;
};

struct sys___msync13_args {
    user_ptr<void> addr;
    std::uint32_t len;
    std::int32_t flags;
};

struct sys_mincore_args {
    user_ptr<void> addr;
    std::uint32_t len;
    user_ptr<std::uint8_t> vec;
};

struct sys_mlockall_args {
    std::int32_t flags;
};

struct sys_mremap_args {
    user_ptr<void> old_address;
    std::uint32_t old_size;
    user_ptr<void> new_address;
    std::uint32_t new_size;
    std::int32_t flags;
};

struct sys_obreak_args {
    user_ptr<void> nsize;
};

struct sys_ovadvise_args {
    std::int32_t anom;
};

extern "C" {
int sys_mmap(lwp *, const sys_mmap_args *, register_t *);
int sys_munmap(lwp *, const sys_munmap_args *, register_t *);
int sys_mprotect(lwp *, const sys_mprotect_args *, register_t *);
int sys_minherit(lwp *, const sys_minherit_args *, register_t *);
int sys_madvise(lwp *, const sys_madvise_args *, register_t *);
int sys___msync13(lwp *, const sys___msync13_args *, register_t *);
int sys_mincore(lwp *, const sys_mincore_args *, register_t *);
int sys_mlock(lwp *, const sys_mlock_args *, register_t *);
int sys_munlock(lwp *, const sys_munlock_args *, register_t *);
int sys_mlockall(lwp *, const sys_mlockall_args *, register_t *);
int sys_munlockall(lwp *, const void *, register_t *);
int sys_mremap(lwp *, const sys_mremap_args *, register_t *);
int sys_obreak(lwp *, const sys_obreak_args *, register_t *);
int sys_ovadvise(lwp *, const sys_ovadvise_args *, register_t *);
}
