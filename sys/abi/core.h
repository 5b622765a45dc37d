/*
 * What a core file tells beside the memory of the program that ended: notes in an ELF file. Those
 * of the process bear the name "Quarix-CORE", those of a thread the same with "@" and its number.
 * The thread that ended the process comes first.
 */
#pragma once

#include "abi/signal.h"

enum : std::uint32_t {
    /* Of the process. */
    CORE_NOTE_PROCINFO = 1,
    CORE_NOTE_AUXV = 2,

    /* Of a thread. */
    CORE_NOTE_LWPSTATUS = 24, /* abi/lwpstatus.h */
    CORE_NOTE_REGS = 33,
    CORE_NOTE_FPREGS = 35,
};

struct core_procinfo {
    std::uint32_t cpi_version;
    std::uint32_t cpi_cpisize;
    std::int32_t cpi_signo; /* what ended it */
    std::int32_t cpi_sigcode;
    sigset_t cpi_sigpend;
    sigset_t cpi_sigmask; /* zero: each thread has its own */
    sigset_t cpi_sigignore;
    sigset_t cpi_sigcatch;
    pid_t cpi_pid;
    pid_t cpi_ppid;
    pid_t cpi_pgrp;
    pid_t cpi_sid;
    uid_t cpi_ruid;
    uid_t cpi_euid;
    uid_t cpi_svuid;
    gid_t cpi_rgid;
    gid_t cpi_egid;
    gid_t cpi_svgid;
    std::int32_t cpi_nlwps;
    char cpi_name[32];
    lwpid_t cpi_siglwp; /* the thread that took the signal */
};

static_assert(sizeof(core_procinfo) == 160 && offsetof(core_procinfo, cpi_pid) == 80 &&
              offsetof(core_procinfo, cpi_name) == 124);
