/* The part of a thread's record of a mount with which vnodes are locked without any call. */
#pragma once

#include "kern/base/assert.h"
#include "kern/thread/lwp.h"
#include "vfs/mount/fstrans.h"

enum fstrans_kind : int {
    FSTRANS_LAZY = 0,
    FSTRANS_SHARED = 1,
};

/* `l_fstrans` points to the one of the mount that the thread was in last: never to an alias. */
struct fstrans_lwp_head {
    mount *fli_mount;
    const volatile fstrans_state *fli_state;
    volatile int fli_trans_cnt;
    fstrans_kind fli_lock_type;
    unsigned fli_unmounts; /* after which the thread gave up its records of those mounts */
};

extern "C" {
extern volatile unsigned fstrans_unmounts;   /* since the start */
extern volatile unsigned fstrans_gone_count; /* of mounts that are gone, but not their records */
void fstrans_finish(mount *);                /* what fstrans_try_leave() has left to do */
}

/* The record, if the mount is the one that the thread was in last. */
inline fstrans_lwp_head *fstrans_last_record(const mount *mp)
{
    auto *record = static_cast<fstrans_lwp_head *>(curlwp->l_fstrans);
    return record && record->fli_mount == mp ? record : nullptr;
}

/* False: nothing has happened, and fstrans_start() is needed, which may wait. */
inline bool fstrans_try_enter(const mount *mp)
{
    fstrans_lwp_head *record = fstrans_last_record(mp);
    if (!record)
        return false;
    const int count = record->fli_trans_cnt;
    record->fli_trans_cnt = count + 1;
    if (count > 0)
        return true;
    record->fli_lock_type = FSTRANS_SHARED;
    asm volatile("" ::: "memory");
    if (*record->fli_state == FSTRANS_NORMAL)
        return true;
    record->fli_trans_cnt = 0;
    return false;
}

/*
 * False: fstrans_finish() is needed, for others who wait, because the record is elsewhere, or to
 * give up records of mounts that are gone.
 */
inline bool fstrans_try_leave(const mount *mp)
{
    fstrans_lwp_head *record = fstrans_last_record(mp);
    if (!record)
        return false;
    const int count = record->fli_trans_cnt;
    KASSERT(count > 0);
    record->fli_trans_cnt = count - 1;
    if (count > 1)
        return true;
    asm volatile("" ::: "memory");
    return *record->fli_state == FSTRANS_NORMAL && record->fli_unmounts == fstrans_unmounts;
}
