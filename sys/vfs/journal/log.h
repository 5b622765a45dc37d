/*
 * Writing to the log of a journal. What follows each other goes to the disk in large transfers, and
 * nobody waits for them before log_finish(). The ring and its header are described in format.h.
 */
#pragma once

#include "abi/statvfs.h"
#include "kern/base/evcnt.h"
#include "vfs/journal/format.h"

struct buf;
struct vnode;

struct log_transfer {
    std::uint8_t *lt_data;
    buf *lt_bp; /* on its way, or null */
};

struct journal_log {
    vnode *jl_devvp;
    std::int64_t jl_pbn; /* where it begins, in log blocks */
    int jl_bshift;
    std::int64_t jl_circ_off, jl_circ_size; /* of the ring */
    journal_header *jl_header;              /* a log block, as it was written last */
    std::uint8_t *jl_scratch;               /* another one, in which records begin */
    int jl_allow_dpofua;                    /* the setting, as it was at the last header */
    unsigned jl_header_flags;               /* B_MEDIA_FUA: past the disk's cache */

    log_transfer *jl_transfers; /* used in turn */
    int jl_count, jl_current;
    std::size_t jl_filled; /* of the current one, */
    std::int64_t jl_at;    /* which begins at this place of the ring */
    int jl_error;          /* the first one since log_finish() */

    evcnt jl_commits, jl_writes, jl_early_writes, jl_homes, jl_syncs;
    char jl_event_group[40];
};

inline std::size_t log_block_size(const journal_log *jl)
{
    return std::size_t{1} << jl->jl_bshift;
}

/* Whole log blocks, from a place in the ring on; 0 is its start. Data that are null are zeros. */
void log_seek(journal_log *, std::int64_t offset);
void log_put(journal_log *, const void *, std::size_t length);
int log_finish(journal_log *); /* all of them are on the disk, if only in its cache */

/* From then on the log is what stands between head and tail, whatever happens. */
int wapbl_write_commit(journal_log *, std::int64_t head, std::int64_t tail);

/* With `jl_devvp`, `jl_pbn`, `jl_bshift` and the ring set. */
void log_open(journal_log *, const fsid_t &);
void log_close(journal_log *);

/* Settings */
extern int wapbl_flush_disk_cache, wapbl_verbose_commit, wapbl_allow_dpofua, wapbl_journal_iobufs;
