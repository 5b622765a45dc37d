/* A signal on its way, with what its receiver will be told. */
#pragma once

#include "abi/siginfo.h"
#include "lib/libkern/list.h"

enum : std::uint32_t {
    KSI_TRAP = 0x1,     /* caused by the receiving thread itself */
    KSI_EMPTY = 0x2,    /* nothing but the number */
    KSI_QUEUED = 0x4,   /* on a queue of pending signals */
    KSI_FROMPOOL = 0x8, /* only such a one is queued and freed */
    KSI_SHOWN = 0x10,   /* the process's debugger has seen it, and passed it on */
};

struct ksiginfo {
    std::uint32_t ksi_flags;
    tailq_link<ksiginfo> ksi_list;
    std::uint32_t ksi_timer; /* the bit of the process's timer that sends it, or 0 */
    siginfo_data ksi_info;
    lwpid_t ksi_lid;      /* for this thread; 0: for the process */
    const void *ksi_file; /* the private data of the open file that it is about, or null */
    unsigned ksi_tick;    /* in which it was posted, if it is about a file */
    ksiginfo *ksi_last;   /* in the first queued record of a signal: the last one */
};

/* Taken off the pending ones under a lock, to be freed without it. */
using ksiginfo_queue = tailq<ksiginfo, &ksiginfo::ksi_list>;

void ksiginfo_queue_drain(ksiginfo_queue *);
