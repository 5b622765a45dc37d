/*
 * Trace files: records of what processes do, one behind the other, each a header and its data.
 *
 * What can be recorded has a bit in a process's facilities, and the number of that bit is the type
 * of the records.
 */
#pragma once

#include "abi/siginfo.h"
#include "abi/signal.h"

enum : std::uint32_t {
    KTR_SYSCALL = 0x2,
    KTR_SYSRET = 0x4,
    KTR_NAMEI = 0x8,  /* a path that is looked up */
    KTR_GENIO = 0x10, /* data by a descriptor */
    KTR_PSIG = 0x20,  /* a signal is taken */
    KTR_CSW = 0x40,   /* the thread sleeps, or is back */
    KTR_EMUL = 0x80,  /* the personality's name */
    KTR_USER = 0x100, /* data that the process or the kernel gives a name */
    KTR_EXEC_ARG = 0x400,
    KTR_EXEC_ENV = 0x800,
    KTR_MIB = 0x4000, /* the name of a sysctl request; its data are as those of a descriptor */
    KTR_EXEC_FD = 0x8000,
    KTR_TYPES = 0xffffff,

    KTR_VERSION_SHIFT = 24, /* of the headers: 0, 1 or 2 */
    KTR_VERSION = 0xf000000,
    KTR_EMUL_PENDING = 0x10000000, /* the personality is to be told before anything else */
    KTR_INHERIT = 0x40000000,      /* children are traced too */
    KTR_PERSISTENT = 0x80000000,   /* the superuser's: goes on when the process gets other rights */
};

constexpr std::uint16_t ktr_type(std::uint32_t facility)
{
    return std::uint16_t(__builtin_ctz(facility));
}

/* What ktrace() is to do; the version stands in the same place as above. */
enum : std::int32_t {
    KTROP_SET = 0,
    KTROP_CLEAR = 1,
    KTROP_CLEARFILE = 2, /* nobody writes to this file any more */
    KTROP_MASK = 0x3,
    KTRFLAG_DESCEND = 0x4, /* all descendants, too */
};

struct ktr_header {
    std::uint32_t ktr_len; /* of the data */
    std::uint16_t ktr_version;
    std::uint16_t ktr_type;
    pid_t ktr_pid;
    char ktr_comm[17];
    char ktr_padding[3];
    timespec ktr_time;
    lwpid_t ktr_lid;
    std::uint32_t ktr_padding2;
};

/* Versions 0 and 1 go on with this instead of the time. */
struct ktr_old_time {
    std::int32_t ktr_sec;
    std::int32_t ktr_fraction; /* version 0: microseconds; 1: nanoseconds */
    lwpid_t ktr_lid;           /* version 0: none */
};

static_assert(sizeof(ktr_header) == 56 && offsetof(ktr_header, ktr_time) == 32 &&
              offsetof(ktr_header, ktr_lid) == 48 && sizeof(ktr_old_time) == 12);

/* KTR_SYSCALL: followed by the arguments. */
struct ktr_syscall_data {
    std::int32_t ktr_code;
    std::int32_t ktr_argsize; /* in bytes */
};

struct ktr_sysret_data {
    std::int16_t ktr_code;
    std::int16_t ktr_padding;
    std::int32_t ktr_error;
    std::int32_t ktr_retval[2];
};

/* KTR_GENIO: followed by the data. */
struct ktr_genio_data {
    std::int32_t ktr_fd; /* -1: none, it is a sysctl request */
    std::int32_t ktr_rw; /* 0: read, 1: written */
};

/* KTR_PSIG. When nothing is known of the signal, it ends behind `ktr_code`. */
struct ktr_psig_data {
    std::int32_t ktr_signo;
    vaddr_t ktr_action;
    sigset_t ktr_mask;
    std::int32_t ktr_code; /* the processor's, of an exception */
    siginfo_t ktr_info;
};

inline constexpr std::size_t KTR_PSIG_SHORT = 28;

struct ktr_csw_data {
    std::int32_t ktr_out;  /* 0: it is back */
    std::int32_t ktr_user; /* on the way to user mode */
};

inline constexpr std::size_t KTR_USER_MAXIDLEN = 20;
inline constexpr std::size_t KTR_USER_MAXLEN = 2048;

/* KTR_USER: followed by the data. */
struct ktr_user_data {
    char ktr_id[KTR_USER_MAXIDLEN];
};

struct ktr_execfd_data {
    std::int32_t ktr_fd;
    std::uint32_t ktr_dtype;
};

static_assert(sizeof(ktr_sysret_data) == 16 && sizeof(ktr_psig_data) == 160 &&
              offsetof(ktr_psig_data, ktr_code) + 4 == KTR_PSIG_SHORT);
