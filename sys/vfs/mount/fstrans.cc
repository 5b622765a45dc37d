/*
 * Transactions and suspension.
 *
 * Each thread has a record for every mount that it has been in, the last one first. Entering
 * says so in the record and then looks at the state; suspending changes the state and then looks
 * at the records: whoever comes second sees the other. So the common way in takes no lock.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/cpu/xcall.h"
#include "kern/sync/condvar.h"
#include "kern/sync/wait_watch.h"
#include "kern/time/clock/bintime.h"
#include "lib/container/hash_table.h"
#include "uvm/pager/buf.h"
#include "vfs/journal/journal.h"
#include "vfs/mount/fstrans_impl.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/vnode_impl.h"
#include <climits>
#include <utility>

constinit kmutex fstrans_lock = {};
static constinit kmutex vfs_suspend_lock = {}; /* one file system at a time */
static constinit bool suspension_hears_signals WRITES_GUARDED_BY(vfs_suspend_lock) = true;
/* How long it may still wait for others. */
static constinit bintime suspension_left WRITES_GUARDED_BY(vfs_suspend_lock) = {};
static constinit kcondvar fstrans_state_cv = {};
static constinit kcondvar fstrans_count_cv = {}; /* also of those who wait for other mounts */
static constinit pool_cache_of<fstrans_lwp_info> *fstrans_lwp_cache = nullptr;
static constinit list<fstrans_lwp_info, &fstrans_lwp_info::fli_list>
    fstrans_fli_head GUARDED_BY(fstrans_lock);
static constinit mount_info_list *fstrans_mount_hashtab POINTEE_GUARDED_BY(fstrans_lock) = nullptr;
static constinit unsigned long fstrans_mount_hashmask = 0;
// Counts unmounts. A record with another number in fli_unmounts makes its thread look for gone
// mounts when it leaves. A new record starts with 0, so after any unmount its first way out takes
// that path once.
constinit volatile unsigned fstrans_unmounts = 0;
// How many infos are unmounted but still referenced, by a thread's record for example.
constinit volatile unsigned fstrans_gone_count = 0;

// A record joins the global list when the pool constructs it and stays there while it lies free in
// the cache. Whoever walks the list therefore meets free records too; their counts are zero and
// their fli_mountinfo is null.
static int fli_ctor(void *, void *object, unsigned)
{
    auto *fli = new (object) fstrans_lwp_info{};
    mutex_guard guard(fstrans_lock);
    fstrans_fli_head.push_front(fli);
    return 0;
}

static void fli_dtor(void *, void *object)
{
    mutex_guard guard(fstrans_lock);
    fstrans_fli_head.remove(static_cast<fstrans_lwp_info *>(object));
}

void fstrans_init()
{
    mutex_init(&vfs_suspend_lock, MUTEX_DEFAULT, IPL_NONE);
    mutex_init(&fstrans_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&fstrans_state_cv, "fstchg");
    cv_init(&fstrans_count_cv, "fstcnt");
    fstrans_lwp_cache = pool_cache_init<fstrans_lwp_info>(
        {.name = "fstlwp", .align = COHERENCY_UNIT, .ctor = fli_ctor, .dtor = fli_dtor});
    fstrans_mount_hashtab = hashinit<mount_info_list>(32, HASH_LIST, true, &fstrans_mount_hashmask);
}

// Two shifts are mixed because the low bits of an address hardly differ between allocations. With
// a mask of 31, address 0x12380 gives 0x247 ^ 0x9 = 0x24e, which is bucket 14.
static mount_info_list &mount_bucket(const mount *mp) REQUIRES(fstrans_lock)
{
    const std::uintptr_t address = reinterpret_cast<std::uintptr_t>(mp);
    return fstrans_mount_hashtab[(address >> 7 ^ address >> 13) & fstrans_mount_hashmask];
}

fstrans_mount_info *fstrans_find_info(const mount *mp)
{
    for (fstrans_mount_info &fmi : mount_bucket(mp))
        if (fmi.fmi_mount == mp)
            return &fmi;
    return nullptr;
}

/* Null: unknown. */
static fstrans_mount_info *fstrans_mount_get(mount *mp) REQUIRES(fstrans_lock)
{
    fstrans_mount_info *fmi = fstrans_find_info(mp);
    if (!fmi || !mp->mnt_lower || fmi->fmi_lower_info)
        return fmi;
    // A link to the lower mount is made before any thread or handler takes a reference, so the one
    // from fstrans_mount() is still alone.
    KASSERT(fmi->fmi_ref_cnt == 1);
    fstrans_mount_info *lower = fstrans_mount_get(mp->mnt_lower);
    if (!lower)
        return nullptr;
    // The link leads straight to the bottom, however deep the stack is. With A over B over C, the
    // recursion links B to C, and A then gets C as well. All layers thus share one state, one
    // owner and one list of handlers.
    if (lower->fmi_lower_info)
        lower = lower->fmi_lower_info;
    lower->fmi_ref_cnt++;
    fmi->fmi_lower_info = lower;
    return fmi;
}

// The last reference frees the mount itself along with the info, and drops the reference to the
// bottom. As fstrans_unmount() gives up the first reference, this cannot happen to a mount that is
// still in the table.
static void release_info(fstrans_mount_info *fmi) REQUIRES(fstrans_lock)
{
    KASSERT(fmi->fmi_ref_cnt > 0);
    if (--fmi->fmi_ref_cnt > 0)
        return;
    KASSERT(fmi->fmi_state == FSTRANS_NORMAL);
    KASSERT_TEXT(!fmi->fmi_owner, "fmi->fmi_owner == NULL");
    KASSERT_TEXT(fmi->fmi_cow_handler.empty(), "LIST_FIRST(&fmi->fmi_cow_handler) == NULL");
    if (fmi->fmi_lower_info)
        release_info(fmi->fmi_lower_info);
    KASSERT(fstrans_gone_count > 0);
    fstrans_gone_count = fstrans_gone_count - 1;
    KASSERT_TEXT(!fmi->fmi_mount->mnt_lower, "fmi->fmi_mount->mnt_lower == NULL");
    kmem_delete(fmi->fmi_mount);
    kmem_delete(fmi);
}

int fstrans_mount(mount *mp)
{
    auto *fmi = kmem_new<fstrans_mount_info>();
    fmi->fmi_ref_cnt = 1;
    fmi->fmi_mount = mp;
    mutex_guard guard(fstrans_lock);
    mount_bucket(mp).push_front(fmi);
    return 0;
}

void fstrans_unmount(mount *mp)
{
    mutex_guard guard(fstrans_lock);
    fstrans_mount_info *fmi = fstrans_mount_get(mp);
    KASSERT_TEXT(fmi, "fmi != NULL");
    // The order matters: once the info is out of the table no new record can find it, and the
    // count of gone ones must be raised before release_info(), which may lower it again at once.
    // Threads that still have a record keep the memory of the mount until they forget it.
    fmi->fmi_gone = true;
    mount_info_list::remove(fmi);
    fstrans_gone_count = fstrans_gone_count + 1;
    fstrans_unmounts = fstrans_unmounts + 1;
    release_info(fmi);
}

static fstrans_lwp_info *first_record()
{
    return static_cast<fstrans_lwp_info *>(curlwp->l_fstrans);
}

// The link is kept because the record remains in fstrans_fli_head; wiping it would break the list
// for everyone who walks it.
static void clear_record(fstrans_lwp_info *fli)
{
    const list_link<fstrans_lwp_info> link = fli->fli_list;
    *fli = {};
    fli->fli_list = link;
}

// To be called without fstrans_lock: the pool may destroy a record instead of caching it, and
// fli_dtor() takes that lock.
static void free_records(fstrans_lwp_info *first)
{
    while (fstrans_lwp_info *fli = first) {
        first = fli->fli_succ;
        fli->fli_succ = nullptr;
        pool_cache_put(fstrans_lwp_cache, fli);
    }
}

// The thread must have left every mount. Its records are cleared under the lock and collected in a
// second list, which is freed after the lock is dropped. Alias counts need no care, since all
// records of the thread go together.
void fstrans_lwp_dtor(lwp *l)
{
    auto *records = static_cast<fstrans_lwp_info *>(l->l_fstrans);
    if (!records)
        return;
    fstrans_lwp_info *done = nullptr;
    mutex_enter(&fstrans_lock);
    while (fstrans_lwp_info *fli = records) {
        records = fli->fli_succ;
        KASSERT(fli->fli_trans_cnt == 0);
        KASSERT(fli->fli_cow_cnt == 0);
        KASSERT(fli->fli_self == l);
        if (fli->fli_mount)
            release_info(fli->fli_mountinfo);
        clear_record(fli);
        fli->fli_succ = done;
        done = fli;
    }
    mutex_exit(&fstrans_lock);
    l->l_fstrans = nullptr;
    free_records(done);
}

/* Records of mounts that are gone, of which the thread needs none any more. */
static void forget_gone_mounts()
{
    fstrans_lwp_info *done = nullptr;
    // Stays true if no record of a gone mount had to be kept. Otherwise the records are not
    // stamped with the current number of unmounts, and the next way out tries again.
    bool all = true;
    mutex_enter(&fstrans_lock);
    auto **link = reinterpret_cast<fstrans_lwp_info **>(&curlwp->l_fstrans);
    while (fstrans_lwp_info *fli = *link) {
        const bool is_gone = fli->fli_mount && fli->fli_mountinfo->fmi_gone;
        // A bottom record stays while aliases point to it. It comes before them in the list, so if
        // both mounts are gone, the first pass frees the alias and lowers the count from 1 to 0,
        // and a later pass frees the bottom record.
        if (!is_gone || fli->fli_trans_cnt != 0 || fli->fli_cow_cnt != 0 ||
            fli->fli_alias_cnt != 0) {
            all = all && !is_gone;
            link = &fli->fli_succ;
            continue;
        }
        *link = fli->fli_succ;
        if (fli->fli_alias) {
            KASSERT(fli->fli_alias->fli_alias_cnt > 0);
            fli->fli_alias->fli_alias_cnt--;
        }
        release_info(fli->fli_mountinfo);
        clear_record(fli);
        fli->fli_succ = done;
        done = fli;
    }
    for (fstrans_lwp_info *fli = first_record(); fli && all; fli = fli->fli_succ)
        fli->fli_unmounts = fstrans_unmounts;
    mutex_exit(&fstrans_lock);
    free_records(done);
}

static fstrans_lwp_info *get_record(mount *, bool make);

/* Null: nobody knows the mount. */
static fstrans_lwp_info *new_record(mount *mp)
{
    mutex_enter(&fstrans_lock);
    fstrans_mount_info *fmi = fstrans_mount_get(mp);
    // Taken before the lock is dropped, because the allocation below may sleep and the mount may
    // be unmounted meanwhile. The reference belongs to the record from then on.
    if (fmi)
        fmi->fmi_ref_cnt++;
    mutex_exit(&fstrans_lock);
    if (!fmi)
        return nullptr;

    fstrans_lwp_info *bottom = nullptr;
    // A layered mount gets two records: that of the bottom, which does all the counting, and an
    // alias that leads to it. The caller receives the bottom one.
    if (fmi->fmi_lower_info) {
        bottom = get_record(fmi->fmi_lower_info->fmi_mount, true);
        if (!bottom) {
            mutex_guard guard(fstrans_lock);
            release_info(fmi);
            return nullptr;
        }
        bottom->fli_alias_cnt++;
    }

    fstrans_lwp_info *fli = pool_cache_get(fstrans_lwp_cache, PR_WAITOK);
    KASSERT_TEXT(!fli->fli_self, "fli->fli_self == NULL");
    KASSERT_TEXT(!fli->fli_mount, "fli->fli_mount == NULL");
    fli->fli_self = curlwp;
    fli->fli_mount = mp;
    fli->fli_mountinfo = fmi;
    fli->fli_state = &fmi->fmi_state;
    if (bottom) {
        fli->fli_alias = bottom;
        // The alias goes behind the bottom record and never to the front, because get_record()
        // returns a first record that matches without following fli_alias. The counts would then
        // land in a record whose mountinfo is not the one that gets suspended.
        fli->fli_succ = std::exchange(bottom->fli_succ, fli);
        return bottom;
    }
    fli->fli_succ = first_record();
    curlwp->l_fstrans = fli;
    return fli;
}

/* Not the last mount that the thread was in: look for it, and put it first. */
[[gnu::noinline]] static fstrans_lwp_info *find_lwp_info(mount *mp, bool make)
{
    auto **link = reinterpret_cast<fstrans_lwp_info **>(&curlwp->l_fstrans);
    for (; fstrans_lwp_info *fli = *link; link = &fli->fli_succ)
        if (fli->fli_mount == mp) {
            // An alias is not moved to the front, so entering through an upper layer searches the
            // list each time.
            if (fli->fli_alias)
                return fli->fli_alias;
            *link = fli->fli_succ;
            fli->fli_succ = first_record();
            curlwp->l_fstrans = fli;
            return fli;
        }
    return make ? new_record(mp) : nullptr;
}

static inline fstrans_lwp_info *get_record(mount *mp, bool make)
{
    fstrans_lwp_info *fli = first_record();
    if (fli && fli->fli_mount == mp)
        return fli;
    return find_lwp_info(mp, make);
}

// While the file system is being suspended lazy entries still pass; in any state beyond that
// nobody does.
static bool state_allows(const fstrans_mount_info *fmi, fstrans_kind kind)
{
    return fmi->fmi_state == FSTRANS_NORMAL ||
           (fmi->fmi_state == FSTRANS_SUSPENDING && kind == FSTRANS_LAZY);
}

// The thread that suspended the file system may go on using it, whatever the state.
static bool grant(const fstrans_mount_info *fmi, fstrans_kind kind)
{
    return state_allows(fmi, kind) || fmi->fmi_owner == curlwp;
}

static lwp *suspender(const void *info)
{
    return static_cast<const fstrans_mount_info *>(info)->fmi_owner;
}

/* Seen to be in while it may not: step back, and wait. */
[[gnu::noinline]] static int start_suspended(fstrans_lwp_info *fli, fstrans_kind kind, bool wait)
{
    fstrans_mount_info *fmi = fli->fli_mountinfo;
    mutex_guard guard(fstrans_lock);
    /* Those who have still to leave may need memory that the page daemon has to write first. */
    if (grant(fmi, kind) || (kind == FSTRANS_LAZY && !wait && fmi->fmi_draining))
        return 0;
    // Without this step back the suspender would wait for this thread, and this thread for the
    // suspender. The broadcast makes it count again.
    fli->fli_trans_cnt = 0;
    cv_broadcast(&fstrans_count_cv);
    if (!wait)
        return EBUSY;
    const wait_watch watch("the suspended file system", fmi, suspender);
    while (!grant(fmi, kind))
        cv_wait(&fstrans_state_cv, &fstrans_lock);
    // No second look at the state is needed here: fstrans_setstate() changes it with fstrans_lock
    // held, and this thread has held the lock since grant() agreed.
    fli->fli_trans_cnt = 1;
    return 0;
}

static inline int start(mount *mp, fstrans_kind kind, bool wait)
{
    fstrans_lwp_info *fli = get_record(mp, true);
    // A mount that nobody knows cannot be suspended, so entering it succeeds without a record.
    if (!fli)
        return 0;
    // Whoever is inside already gets in again in any state, and keeps the kind of the outermost
    // entry. Waiting here would be a deadlock, as the suspender waits for that outer entry to end.
    if (fli->fli_trans_cnt > 0) {
        fli->fli_trans_cnt = fli->fli_trans_cnt + 1;
        return 0;
    }
    // The kind is set before the count, since is_drained() looks at the kind of a record as soon
    // as its count is above zero.
    fli->fli_lock_type = kind;
    fli->fli_trans_cnt = 1;
    // Keeps the compiler from reading the state before the count is stored. The processor may
    // still reorder the two; xc_barrier() in fstrans_setstate() makes up for that, so the common
    // path needs no costly instruction.
    asm volatile("" ::: "memory");
    if (fli->fli_mountinfo->fmi_state == FSTRANS_NORMAL)
        return 0;
    return start_suspended(fli, kind, wait);
}

void fstrans_start(mount *mp)
{
    // The result can be ignored: with wait set, start() returns nothing but 0.
    start(mp, FSTRANS_SHARED, true);
}

void fstrans_start_lazy(mount *mp)
{
    start(mp, FSTRANS_LAZY, true);
}

int fstrans_start_nowait(mount *mp)
{
    return start(mp, FSTRANS_SHARED, false);
}

int fstrans_start_lazy_nowait(mount *mp)
{
    return start(mp, FSTRANS_LAZY, false);
}

/* The thread is not in the mount any more. */
static void fstrans_left(const fstrans_lwp_info *fli)
{
    // The lock is taken for the broadcast so that it cannot fall between the suspender's look at
    // the records and its sleep, where it would be lost.
    if (fli->fli_mountinfo->fmi_state != FSTRANS_NORMAL) {
        mutex_guard guard(fstrans_lock);
        cv_broadcast(&fstrans_count_cv);
    }
    if (fli->fli_unmounts != fstrans_unmounts)
        forget_gone_mounts();
}

static void leave(fstrans_lwp_info *fli)
{
    const int count = fli->fli_trans_cnt;
    KASSERT(count > 0);
    fli->fli_trans_cnt = count - 1;
    if (count > 1)
        return;
    // The count must be down before fstrans_left() reads the state, or a suspender could see the
    // old count and get no wakeup.
    asm volatile("" ::: "memory");
    fstrans_left(fli);
}

void fstrans_finish(mount *mp)
{
    if (fstrans_last_record(mp))
        fstrans_left(first_record());
    else if (fstrans_lwp_info *fli = find_lwp_info(mp, false))
        leave(fli);
}

void fstrans_done(mount *mp)
{
    if (!fstrans_try_leave(mp))
        fstrans_finish(mp);
}

bool fstrans_is_owner(mount *mp)
{
    KASSERT(mp != dead_rootmount);
    const fstrans_lwp_info *fli = get_record(mp, false);
    return fli && fli->fli_mountinfo->fmi_owner == curlwp;
}

bool fstrans_has_inside(const lwp *l)
{
    for (auto *fli = static_cast<const fstrans_lwp_info *>(l->l_fstrans); fli; fli = fli->fli_succ)
        if (fli->fli_trans_cnt > 0)
            return true;
    return false;
}

bool fstrans_held(mount *mp)
{
    KASSERT(mp != dead_rootmount);
    const fstrans_lwp_info *fli = get_record(mp, false);
    return fli && (fli->fli_trans_cnt > 0 || fli->fli_mountinfo->fmi_owner == curlwp);
}

// Read without the lock, so it may be out of date at once unless the caller is the owner. For a
// layered mount it is the state of the bottom.
fstrans_state fstrans_getstate(mount *mp)
{
    fstrans_lwp_info *fli = get_record(mp, true);
    KASSERT_TEXT(fli, "fli != NULL");
    return fli->fli_mountinfo->fmi_state;
}

/* Nobody else is in a transaction that the state rules out. */
static bool is_drained(const fstrans_mount_info *fmi) REQUIRES(fstrans_lock)
{
    // Walks the records of all threads in the system. The caller's own is passed over, so a thread
    // may suspend what it is in. Lazy entries do not hold up FSTRANS_SUSPENDING, but they do hold
    // up a state after it.
    for (const fstrans_lwp_info &fli : fstrans_fli_head)
        if (fli.fli_mountinfo == fmi && fli.fli_trans_cnt > 0 && fli.fli_self != curlwp &&
            !state_allows(fmi, fli.fli_lock_type))
            return false;
    return true;
}

/* EWOULDBLOCK: for too long. EINTR, ERESTART. */
static int wait_for_others() REQUIRES(fstrans_lock)
{
    static constexpr bintime any = {};
    const auto wait = suspension_hears_signals ? cv_timedwaitbt_sig : cv_timedwaitbt;
    return wait(&fstrans_count_cv, &fstrans_lock, &suspension_left, &any);
}

int fstrans_setstate(mount *mp, fstrans_state state)
{
    KASSERT(mp != dead_rootmount);
    fstrans_lwp_info *fli = get_record(mp, true);
    if (!fli)
        return ENOENT;
    fstrans_mount_info *fmi = fli->fli_mountinfo;
    const fstrans_state old = fmi->fmi_state;
    if (old == state)
        return 0;

    int error = 0;
    const wait_watch watch("others to leave the file system", fmi, nullptr);
    mutex_guard guard(fstrans_lock);
    fmi->fmi_state = state;
    /* Whoever said that it is in before this can be seen now. */
    xc_barrier(0);
    // Lets lazy entries that must not wait pass in start_suspended() until the others are out. For
    // FSTRANS_NORMAL the loop ends at once, since that state rules out nobody.
    fmi->fmi_draining = true;
    while (!error && !is_drained(fmi))
        error = wait_for_others();
    fmi->fmi_draining = false;
    // A failure leads back to FSTRANS_NORMAL and not to the old state. If the second step fails,
    // the whole suspension is undone and the owner cleared below; if the first one fails, there
    // was no owner yet, and neither branch applies.
    if (error)
        fmi->fmi_state = state = FSTRANS_NORMAL;

    if (old == FSTRANS_NORMAL && state != FSTRANS_NORMAL) {
        KASSERT_TEXT(!fmi->fmi_owner, "fmi->fmi_owner == NULL");
        fmi->fmi_owner = curlwp;
    } else if (old != FSTRANS_NORMAL && state == FSTRANS_NORMAL) {
        KASSERT(fmi->fmi_owner == curlwp);
        fmi->fmi_owner = nullptr;
    }
    cv_broadcast(&fstrans_state_cv);
    return error;
}

namespace
{
// The kinds differ in what they put up with: trying gives up if another suspension is running, and
// waiting_surely is not interrupted by signals. All of them wait for the threads inside, up to the
// time limit.
enum class suspend_by { waiting, waiting_surely, trying };
} // namespace

/*
 * The suspension is something in hand, and the wait for it, too. Whoever is in the mount may wait
 * for a server or a disk, while nothing else can be suspended: there is a limit to it, but for the
 * root's disk, without which nothing goes on anyway.
 */
static int suspend_mount(mount *mp, suspend_by how) TRY_ACQUIRES(false, vfs_suspend_lock)
{
    if (mp == dead_rootmount)
        return EOPNOTSUPP;
    fstrans_lwp_info *fli = get_record(mp, true);
    if (!fli)
        return ENOENT;
    // For a layered mount this is the bottom, whose file system is the one that gets suspended.
    mount *bottom = fli->fli_mount;
    if (how != suspend_by::trying)
        mutex_enter(&vfs_suspend_lock);
    else if (!mutex_tryenter(&vfs_suspend_lock))
        return EWOULDBLOCK;
    if (mp->mnt_iflag & IMNT_GONE) { /* whoever had it suspended before has unmounted it */
        mutex_exit(&vfs_suspend_lock);
        return ENOENT;
    }
    suspension_hears_signals = how != suspend_by::waiting_surely;
    constexpr std::uint32_t root_disk = MNT_ROOTFS | MNT_LOCAL;
    // Both flags are needed, so a root that comes over the network has the limit of 10 seconds
    // like other mounts.
    const bool for_ever = (bottom->mnt_flag & root_disk) == root_disk || bottom->mnt_forced != 0;
    suspension_left = {.sec = for_ever ? INT_MAX : 10};
    if (int error = bottom->mnt_op->vfs_suspendctl(bottom, SUSPEND_SUSPEND)) {
        mutex_exit(&vfs_suspend_lock);
        vdrain_resumed();
        // Too long a wait becomes EBUSY, which leaves EWOULDBLOCK to say that another suspension
        // had the lock.
        return error == EWOULDBLOCK ? EBUSY : error;
    }
    // Success returns with vfs_suspend_lock held. The same thread has to call vfs_resume(), which
    // releases it.
    return 0;
}

int vfs_suspend(mount *mp, int nowait)
{
    return suspend_mount(mp, nowait ? suspend_by::trying : suspend_by::waiting);
}

int vfs_suspend_surely(mount *mp)
{
    return suspend_mount(mp, suspend_by::waiting_surely);
}

bool vfs_suspends()
{
    return mutex_owned(&vfs_suspend_lock);
}

void vfs_resume(mount *mp)
{
    KASSERT(mutex_owned(&vfs_suspend_lock));
    mutex_is_held(vfs_suspend_lock); /* since vfs_suspend(); not all can be suspended, so no rule */
    KASSERT(mp != dead_rootmount);
    fstrans_lwp_info *fli = get_record(mp, false);
    KASSERT(fli);
    fli->fli_mount->mnt_op->vfs_suspendctl(fli->fli_mount, SUSPEND_RESUME);
    // Fetched while the lock is held but closed after its release, so a slow close does not keep
    // the next suspension waiting.
    vnode *still_to_close = spec_still_to_close();
    mutex_exit(&vfs_suspend_lock);
    vdrain_resumed();
    spec_close_revoked(still_to_close);
}

/* Take and give back the right to change the handlers: none runs meanwhile. */
static void cow_change_enter(fstrans_mount_info *fmi) ACQUIRES(fstrans_lock)
{
    mutex_enter(&fstrans_lock);
    while (fmi->fmi_cow_change)
        cv_wait(&fstrans_state_cv, &fstrans_lock);
    fmi->fmi_cow_change = true;
    // The same handshake as for the state: the flag is set, the barrier makes earlier entries
    // visible, and then the records are searched. The caller's own record is not excepted, so a
    // handler that tried to change the handlers would wait for itself.
    xc_barrier(0);
    auto runs = [fmi]() REQUIRES(fstrans_lock) {
        for (const fstrans_lwp_info &fli : fstrans_fli_head)
            if (fli.fli_mountinfo == fmi && fli.fli_cow_cnt > 0)
                return true;
        return false;
    };
    while (runs())
        cv_wait(&fstrans_count_cv, &fstrans_lock);
}

static void cow_change_done(fstrans_mount_info *fmi) RELEASES(fstrans_lock)
{
    fmi->fmi_cow_change = false;
    cv_broadcast(&fstrans_state_cv);
    mutex_exit(&fstrans_lock);
}

/* The record of a mount, with a reference. */
static fstrans_mount_info *hold_info(mount *mp)
{
    KASSERT(mp != dead_rootmount);
    mutex_guard guard(fstrans_lock);
    fstrans_mount_info *fmi = fstrans_mount_get(mp);
    KASSERT_TEXT(fmi, "fmi != NULL");
    // Handlers belong to the bottom, because fscow_run() looks for them through a record of the
    // bottom.
    if (fmi->fmi_lower_info)
        fmi = fmi->fmi_lower_info;
    fmi->fmi_ref_cnt++;
    return fmi;
}

// The reference from hold_info() is not given back here: it stays with the handler until
// fscow_disestablish(), so the info outlives its handlers.
int fscow_establish(mount *mp, int (*function)(void *, buf *, bool), void *argument)
{
    fstrans_mount_info *fmi = hold_info(mp);
    auto *handler = kmem_new<cow_handler>();
    handler->ch_func = function;
    handler->ch_arg = argument;
    cow_change_enter(fmi);
    fmi->fmi_cow_handler.push_front(handler);
    cow_change_done(fmi);
    return 0;
}

int fscow_disestablish(mount *mp, int (*function)(void *, buf *, bool), void *argument)
{
    fstrans_mount_info *fmi = hold_info(mp);
    cow_handler *found = nullptr;
    cow_change_enter(fmi);
    for (cow_handler &handler : fmi->fmi_cow_handler)
        if (handler.ch_func == function && handler.ch_arg == argument) {
            fmi->fmi_cow_handler.remove(&handler);
            found = &handler;
            break;
        }
    /* Its own reference goes with the handler. */
    if (found)
        fmi->fmi_ref_cnt--;
    cow_change_done(fmi);
    {
        mutex_guard guard(fstrans_lock);
        release_info(fmi);
    }
    if (!found)
        return EINVAL;
    // No thread can still be in the handler: it left the list while none was running, and later
    // runs do not find it.
    kmem_delete(found);
    return 0;
}

static void cow_enter(fstrans_lwp_info *fli)
{
    // A handler may cause another write to the same mount and come here again. It must not wait
    // then, because a change of the handlers waits for the outer run to end.
    if (fli->fli_cow_cnt > 0) {
        fli->fli_cow_cnt = fli->fli_cow_cnt + 1;
        return;
    }
    fli->fli_cow_cnt = 1;
    asm volatile("" ::: "memory");
    if (!fli->fli_mountinfo->fmi_cow_change)
        return;
    mutex_guard guard(fstrans_lock);
    // Steps back as start_suspended() does, so the change can go ahead, and enters again under the
    // lock once it is over.
    fli->fli_cow_cnt = 0;
    cv_broadcast(&fstrans_count_cv);
    while (fli->fli_mountinfo->fmi_cow_change)
        cv_wait(&fstrans_state_cv, &fstrans_lock);
    fli->fli_cow_cnt = 1;
}

static void cow_exit(fstrans_lwp_info *fli)
{
    fli->fli_cow_cnt = fli->fli_cow_cnt - 1;
    if (fli->fli_cow_cnt == 0 && fli->fli_mountinfo->fmi_cow_change) {
        mutex_guard guard(fstrans_lock);
        cv_broadcast(&fstrans_count_cv);
    }
}

int fscow_run(buf *bp, bool data_valid)
{
    // The flag spares a buffer a second run. It is set once all handlers have succeeded, or if
    // there is no mount whose handlers could want the old data.
    if (bp->b_flags & B_COWDONE)
        return 0;
    mount *mp = bp->b_vp ? mount_of_blocks(bp->b_vp) : nullptr;
    if (!mp || mp == dead_rootmount) {
        bp->b_flags |= B_COWDONE;
        return 0;
    }

    fstrans_lwp_info *fli = get_record(mp, true);
    KASSERT_TEXT(fli, "fli != NULL");
    cow_enter(fli);
    int error = 0;
    // The list is read without fstrans_lock; the count raised by cow_enter() keeps it from
    // changing. The first error ends the walk and leaves the flag unset, so a later call starts
    // over, with the handlers that had succeeded too.
    for (cow_handler &handler : fli->fli_mountinfo->fmi_cow_handler)
        if ((error = handler.ch_func(handler.ch_arg, bp, data_valid)) != 0)
            break;
    if (error == 0)
        bp->b_flags |= B_COWDONE;
    cow_exit(fli);
    return error;
}
