/* A journal comes and goes. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sched/priorities.h"
#include "kern/sched/switch.h"
#include "lib/container/hash_table.h"
#include "lib/libkern/minmax.h"
#include "vfs/journal/commit.h"
#include "vfs/journal/replay.h"
#include <bit>
#include <initializer_list>

static constexpr int INODE_CHAINS = 83;

/* The log begins with what the replay has found there: who has no name is known nowhere else. */
static void take_over_log(wapbl *wl, const wapbl_replay *wr) HAS_IT_ALONE
{
    wl->wl_log.jl_header->wc_generation = wr->wr_generation + 1;
    for (int i = 0; i < wr->wr_inodescnt; i++) {
        wapbl_register_inode(wl, wr->wr_inodes[i].wr_inumber, mode_t(wr->wr_inodes[i].wr_imode));
        preempt_point();
    }
    if (wr->wr_inodescnt == 0)
        return;
    wl->wl_head = wr->wr_inodeshead;
    wl->wl_tail = wr->wr_inodestail;
    wl->wl_reserved_bytes = wl->wl_reclaimable_bytes =
        std::size_t(wapbl_space_used(wl->wl_log.jl_circ_size, wl->wl_head, wl->wl_tail));
}

/* With nothing in it that is worth keeping, and nothing on its way. */
static void free_journal(wapbl *wl) HAS_IT_ALONE
{
    workqueue_destroy(wl->wl_sender);
    KASSERT(wl->wl_bufs.empty() && wl->wl_logged.empty() && wl->wl_homing == 0);
    while (wapbl_entry *we = wl->wl_entries.pop_front())
        kmem_delete(we);
    while (wapbl_dealloc *wd = wl->wl_dealloclist.pop_front())
        kmem_delete(wd);
    for (unsigned long i = 0; i <= wl->wl_inohashmask; i++)
        while (wapbl_ino *wi = wl->wl_inohash[i].pop_front())
            kmem_delete(wi);
    hashdone(wl->wl_inohash, HASH_LIST, wl->wl_inohashmask);
    log_close(&wl->wl_log);
    rw_destroy(&wl->wl_rwlock);
    rounds_destroy(&wl->wl_rounds);
    cv_destroy(&wl->wl_changed);
    mutex_destroy(&wl->wl_mtx);
    kmem_delete(wl);
}

std::size_t wapbl_most_changes(const journal_place *place)
{
    constexpr std::size_t least = 65536;
    const std::size_t in_memory = buf_memcalc() / 4;
    if (!place)
        return in_memory;
    const std::size_t size = place->count * place->block_size;
    return size < least ? 0 : min(in_memory, size / 4 - place->block_size);
}

/* EINVAL: there can be no log. ENOSPC: it is too short for what one transaction may change. */
static int check_place(const journal_place *place, const wapbl_user *user)
{
    if (!journal_place_is_sound(place))
        return EINVAL;
    return user->each + user->shared > wapbl_most_changes(place) ? ENOSPC : 0;
}

int wapbl_start(wapbl **wlp, mount *mp, const journal_place *place, const wapbl_replay *wr,
                const wapbl_user *user) HAS_IT_ALONE
{
    if (int error = check_place(place, user))
        return error;
    auto *wl = kmem_new<wapbl>();
    wl->wl_mount = mp;
    wl->wl_user = *user;
    if (int error = workqueue_create(&wl->wl_sender, {.name = "wapblhome",
                                                      .function = wapbl_homeward,
                                                      .argument = wl,
                                                      .priority = PRI_KTHREAD,
                                                      .flags = WQ_MPSAFE})) {
        kmem_delete(wl);
        return error;
    }
    rw_init(&wl->wl_rwlock);
    mutex_init(&wl->wl_mtx, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&wl->wl_changed, "wapblrec");
    rounds_init(&wl->wl_rounds, "wapblcom");
    wl->wl_inohash = hashinit<wapbl_inodes>(INODE_CHAINS, HASH_LIST, true, &wl->wl_inohashmask);

    journal_log *jl = &wl->wl_log;
    const off_t block = off_t(place->block_size);
    jl->jl_devvp = place->devvp;
    jl->jl_pbn = place->first;
    jl->jl_bshift = std::countr_zero(place->block_size);
    jl->jl_circ_off = 2 * block;
    jl->jl_circ_size = off_t(place->count) * block - jl->jl_circ_off;
    wl->wl_bufbytes_max = min(std::size_t(jl->jl_circ_size), std::size_t(buf_memcalc() / 2));
    log_open(jl, mp->mnt_stat.f_fsidx);
    if (wr)
        take_over_log(wl, wr);
    if (int error = wapbl_write_commit(jl, wl->wl_head, wl->wl_tail)) {
        free_journal(wl);
        return error;
    }
    *wlp = wl;
    return 0;
}

void wapbl_discard(wapbl *wl)
{
    wapbl_fail(wl, EIO);
    workqueue_wait(wl->wl_sender, &wl->wl_sending); /* it may be about to send one more */
    rw_write_guard guard(wl->wl_rwlock);
    {
        mutex_guard homing_guard(wl->wl_mtx);
        while (wl->wl_homing > 0)
            cv_wait(&wl->wl_changed, &wl->wl_mtx);
    }
    mutex_guard cache_guard(bufcache_lock);
    for (auto *blocks : {&wl->wl_bufs, &wl->wl_logged})
        while (buf *bp = blocks->first())
            if (bbusy(bp, false, 0, nullptr) == 0) {
                bremfree(bp);
                brelsel(bp, BC_INVAL);
            }
}

int wapbl_stop(wapbl *wl, bool force)
{
    const int error = wapbl_flush(wl, true);
    if (!force && (error || wl->wl_inohashcnt > 0))
        return error ? error : EBUSY;
    if (error)
        wapbl_discard(wl);
    free_journal(wl);
    return 0;
}
