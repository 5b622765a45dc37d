/* What posix_spawn() is told to do in the child before its program begins. */
#pragma once

#include "abi/sched.h"
#include "abi/signal.h"

enum : std::uint32_t {
    FAE_OPEN = 0,
    FAE_DUP2 = 1,
    FAE_CLOSE = 2,
    FAE_CHDIR = 3,
    FAE_FCHDIR = 4,
};

struct posix_spawn_file_actions_entry {
    std::uint32_t fae_action;
    std::int32_t fae_fildes;
    union {
        std::int32_t fae_newfildes;
        vaddr_t fae_path; /* to open, or to change to */
    };
    std::int32_t fae_oflag;
    mode_t fae_mode;
};

struct posix_spawn_file_actions_t {
    std::uint32_t size; /* entries that there is room for */
    std::uint32_t len;
    vaddr_t fae;
};

/* `sa_flags`. */
enum : std::uint16_t {
    POSIX_SPAWN_RESETIDS = 0x01,
    POSIX_SPAWN_SETPGROUP = 0x02,
    POSIX_SPAWN_SETSCHEDPARAM = 0x04,
    POSIX_SPAWN_SETSCHEDULER = 0x08,
    POSIX_SPAWN_SETSIGDEF = 0x10,
    POSIX_SPAWN_SETSIGMASK = 0x20,
    POSIX_SPAWN_RETURNERROR = 0x40, /* the caller waits, and learns every error */
};

struct posix_spawnattr_t {
    std::uint16_t sa_flags;
    pid_t sa_pgroup;
    sched_param sa_schedparam;
    std::int32_t sa_schedpolicy;
    sigset_t sa_sigdefault;
    sigset_t sa_sigmask;
};

static_assert(sizeof(posix_spawn_file_actions_entry) == 20);
static_assert(sizeof(posix_spawn_file_actions_t) == 12);
static_assert(sizeof(posix_spawnattr_t) == 48);
