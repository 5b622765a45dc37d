/*
 * Statistics of disks and of other things that carry out transfers: how many wait, how many are
 * under way, and for how long. The owner's lock guards its record.
 */
#pragma once

#include "abi/types.h"
#include "lib/libkern/list.h"

enum io_stat_type : int {
    IOSTAT_DISK = 0,
    IOSTAT_NFS = 2,
};

struct io_stats {
    char io_name[16];
    void *io_parent;
    io_stat_type io_type;
    int io_busy; /* transfers in the device */
    int io_wait; /* transfers that wait for it */
    std::uint64_t io_rxfer;
    std::uint64_t io_wxfer;
    std::uint64_t io_seek;
    std::uint64_t io_rbytes;
    std::uint64_t io_wbytes;
    timeval io_attachtime;
    timeval io_timestamp; /* when a transfer ended last */
    timeval io_busystamp; /* when `io_busy` changed last */
    timeval io_waitstamp; /* when `io_wait` changed last */
    timeval io_busysum;   /* each moment as often as there were transfers */
    timeval io_waitsum;
    timeval io_busytime; /* each moment once */
    timeval io_waittime;
    tailq_link<io_stats> io_link;
};

extern "C" {
void iostat_init();
io_stats *iostat_alloc(io_stat_type, void *parent, const char *name);
void iostat_free(io_stats *);
io_stats *iostat_find(const char *name);
void iostat_rename(io_stats *, const char *name);

void iostat_wait(io_stats *);                         /* a transfer waits; */
void iostat_busy(io_stats *);                         /* it has been begun, */
void iostat_unbusy(io_stats *, long bytes, int read); /* and it has ended */
bool iostat_isbusy(const io_stats *);
void iostat_seek(io_stats *);
}
