/* Open files as kern.file2 lists them. */
#pragma once

#include "abi/types.h"

/* Addresses are hashed for who may not see them. */
struct kinfo_file {
    std::uint64_t ki_fileaddr;
    std::uint32_t ki_flag;
    std::uint32_t ki_iflags;
    std::uint32_t ki_ftype;
    std::uint32_t ki_count;
    std::uint32_t ki_msgcount;
    std::uint32_t ki_usecount; /* calls in the descriptor */
    std::uint64_t ki_fucred;
    uid_t ki_fuid;
    gid_t ki_fgid;
    std::uint64_t ki_fops;
    std::uint64_t ki_foffset;
    std::uint64_t ki_fdata;

    /* Files of a file system only. */
    std::uint64_t ki_vun;
    std::uint64_t ki_vsize;
    std::uint32_t ki_vtype;
    std::uint32_t ki_vtag;
    std::uint64_t ki_vdata;

    pid_t ki_pid;
    std::int32_t ki_fd;
    std::uint32_t ki_ofileflags; /* 1: closed at exec */
    std::uint32_t ki_padding;
};

static_assert(sizeof(kinfo_file) == 120);
