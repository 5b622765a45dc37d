/*
 * What is known of a file that has a fingerprint: an entry, which hangs on the file by file
 * association until the file loses its last name, its mount goes, or somebody deletes it.
 *
 * `veriexec_op_lock` protects all entries and tables. It is held for moments only, never while a
 * file is read: whoever does that has a reference to the entry. Vnodes may be locked when it is
 * taken, but none is locked under it.
 */
#pragma once

#include "abi/types.h"
#include "kern/base/annotations.h"
#include "kern/sync/mutex.h"
#include "kern/time/timer/ratecheck.h"
#include "vfs/veriexec/fingerprint.h"

struct fileassoc;
struct sysctllog;

extern kmutex veriexec_op_lock;
extern fileassoc *veriexec_hook;

/* Of all mounts: what counts for an entry that has no table yet. */
extern unsigned veriexec_mount_resets GUARDED_BY(veriexec_op_lock);

/* Of a mount that has entries. */
struct veriexec_table_entry {
    std::uint64_t vte_count GUARDED_BY(veriexec_op_lock); /* entries that hang on files */
    unsigned users GUARDED_BY(veriexec_op_lock); /* entries that still live, hung on files or not */
    bool abandoned GUARDED_BY(veriexec_op_lock); /* by the mount */
    unsigned resets GUARDED_BY(veriexec_op_lock);
    sysctllog *nodes;
};

/* What shows whether a file was written to, or is going to be. */
struct file_state {
    bool has_writers;
    std::uint64_t revision, size;
    timespec mtime, ctime;

    /* With the vnode locked. */
    int observe(lwp *, vnode *);
    bool is_still(const file_state &before) const;
};

struct veriexec_file_entry {
    const veriexec_fpops *ops;
    std::uint8_t fp[FINGERPRINT_MAX];
    std::uint8_t type; /* VERIEXEC_DIRECT, … */
    char *filename;    /* that it was loaded under, or null */
    std::size_t filename_len;
    veriexec_table_entry *table; /* null: it does not hang on its file yet */
    volatile unsigned refs;
    message_limit mismatches, changes; /* told of */

    bool renamed GUARDED_BY(veriexec_op_lock); /* the file's name is another one */
    std::uint8_t status GUARDED_BY(veriexec_op_lock);
    unsigned found_at GUARDED_BY(veriexec_op_lock); /* the status, in resets of file and mount */
    unsigned resets GUARDED_BY(veriexec_op_lock);
    file_state seen GUARDED_BY(veriexec_op_lock); /* when the status was found */
};

extern "C" {
void veriexec_entry_release(veriexec_file_entry *) EXCLUDES(veriexec_op_lock);

/* What was found out of the file is no use any more. */
void veriexec_reset(veriexec_file_entry *) EXCLUDES(veriexec_op_lock);

/*
 * The same, if the file has changed since: nobody resets an entry that does not hang on its file
 * yet. With the vnode locked.
 */
int veriexec_reset_if_changed(lwp *, vnode *, veriexec_file_entry *) EXCLUDES(veriexec_op_lock);

/* The mount has no use for it any more; the last user frees it. */
void veriexec_table_abandon(veriexec_table_entry *) EXCLUDES(veriexec_op_lock);

/* FINGERPRINT_VALID, …: as far as it is known. */
std::uint8_t veriexec_known_status(const veriexec_file_entry *) REQUIRES(veriexec_op_lock);

/*
 * Find the status, reading the file where that is necessary. `*steady`: it did not change
 * meanwhile, and nobody may write to it at the moment. `locked`: the caller has the vnode locked.
 */
int veriexec_fp_status(lwp *, vnode *, bool locked, veriexec_file_entry *, std::uint8_t *status,
                       bool *steady) EXCLUDES(veriexec_op_lock);
}

/* The entry of a file, for a scope. */
class veriexec_entry_ref
{
public:
    explicit veriexec_entry_ref(vnode *); /* which may be null */
    ~veriexec_entry_ref()
    {
        if (entry_)
            veriexec_entry_release(entry_);
    }
    veriexec_entry_ref(const veriexec_entry_ref &) = delete;
    veriexec_entry_ref &operator=(const veriexec_entry_ref &) = delete;

    operator veriexec_file_entry *() const { return entry_; } /* null: it has none */
    veriexec_file_entry *operator->() const { return entry_; }

private:
    veriexec_file_entry *entry_;
};
