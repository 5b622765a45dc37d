/*
 * Disks with flash memory want to know which blocks hold nothing any more. Files are freed from
 * their end, so a run grows downwards until something else follows; then the disk is told, and only
 * after that the blocks are free for others.
 */
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/sched/priorities.h"
#include "kern/thread/workqueue.h"
#include "lib/libkern/minmax.h"
#include "ufs/ffs/ffs.h"
#include "vfs/journal/journal.h"

static constexpr int MOST = 100 * 1024; /* bytes of one run */

namespace
{

struct discard_entry {
    work item; /* first: what the queue knows */
    std::int64_t address;
    int size;
};

} // namespace

struct discard_state {
    ufsmount *ds_ump;
    workqueue *ds_wq;
    kmutex ds_pending_lock;
    discard_entry *ds_pending; /* the run that may still grow */
};

/* Each block in a transaction of its own. */
static void free_run(ufsmount *ump, const discard_entry &run)
{
    const fs *fs = ump->um_fs;
    std::int64_t address = run.address;
    for (int left = run.size; left > 0;) {
        const int size = min(left, (fs->fs_frag - ffs_fragnum(fs, address)) << fs->fs_fshift);
        journal_transaction transaction(ump->um_mountp);
        if (transaction.error()) {
            printf("ffs: failed to begin wapbl transaction for discard: %d\n", transaction.error());
            return;
        }
        ffs_blkfree_cg(ump, address, size);
        address += ffs_numfrags(fs, size);
        left -= size;
    }
}

static void ffs_discardcb(work *item, void *argument)
{
    ufsmount *ump = static_cast<discard_state *>(argument)->ds_ump;
    auto *run = reinterpret_cast<discard_entry *>(item);
    vn_lock(ump->um_devvp, LK_EXCLUSIVE | LK_RETRY);
    VOP_FDISCARD(ump->um_devvp, run->address << ump->um_fs->fs_fshift, run->size);
    VOP_UNLOCK(ump->um_devvp);
    free_run(ump, *run);
    kmem_delete(run);
}

discard_state *ffs_discard_init(ufsmount *ump)
{
    auto *state = kmem_new<discard_state>();
    state->ds_ump = ump;
    if (workqueue_create(&state->ds_wq, {.name = "trimwq",
                                         .function = ffs_discardcb,
                                         .argument = state,
                                         .priority = PRI_KTHREAD,
                                         .flags = WQ_MPSAFE})) {
        kmem_delete(state);
        return nullptr;
    }
    mutex_init(&state->ds_pending_lock, MUTEX_DEFAULT, IPL_NONE);
    return state;
}

void ffs_discard(ufsmount *ump, std::int64_t address, int size)
{
    discard_state *state = ump->um_discarddata;
    discard_entry *complete;
    {
        mutex_guard guard(state->ds_pending_lock);
        discard_entry *pending = complete = state->ds_pending;
        if (pending && pending->address == address + ffs_numfrags(ump->um_fs, size) &&
            pending->size + size <= MOST) {
            pending->address = address;
            pending->size += size;
            if (pending->size < MOST)
                return;
            state->ds_pending = nullptr;
        } else {
            state->ds_pending = kmem_new<discard_entry>();
            state->ds_pending->address = address;
            state->ds_pending->size = size;
        }
    }
    if (complete)
        workqueue_enqueue(state->ds_wq, &complete->item, nullptr);
}

void ffs_discard_finish(ufsmount *ump)
{
    discard_state *state = ump->um_discarddata;
    if (!state)
        return;
    workqueue_destroy(state->ds_wq);
    ump->um_discarddata = nullptr;
    if (state->ds_pending) {
        free_run(ump, *state->ds_pending);
        kmem_delete(state->ds_pending);
    }
    mutex_destroy(&state->ds_pending_lock);
    kmem_delete(state);
}
