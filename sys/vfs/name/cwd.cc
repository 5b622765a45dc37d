/*
 * Keeps the record of a process's directories and file mask, counted so that processes can share
 * it. A fork shares the current process's record or copies it; cwdunshare and cwdexec see to it
 * that a process has one of its own. Whoever drops the last share gives up the directories.
 * Replacing a process's record takes proc_lock, while the directories in it are under cwdi_lock.
 */
#include "vfs/name/cwd.h"

#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/process/life/fork.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "machine/atomic.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/vnode.h"
#include <utility>

constinit cwdinfo cwdi0 = {.cwdi_cmask = 022, .cwdi_refcnt = 1};

static constinit pool_cache_of<cwdinfo> *cwdi_cache = nullptr;

// The cache keeps the lock initialised between uses. That is why cwdinit sets the fields one by
// one: assigning a whole record would overwrite the lock.
static int cwdi_ctor(void *, void *object, unsigned)
{
    rw_init(&static_cast<cwdinfo *>(object)->cwdi_lock);
    return 0;
}

static void cwdi_dtor(void *, void *object)
{
    rw_destroy(&static_cast<cwdinfo *>(object)->cwdi_lock);
}

void cwd_sys_init()
{
    cwdi_cache = pool_cache_init<cwdinfo>(
        {.name = "cwdi", .align = COHERENCY_UNIT, .ctor = cwdi_ctor, .dtor = cwdi_dtor});
    KASSERT_TEXT(cwdi_cache, "cwdi_cache != NULL");
    proc0.p_cwdi = &cwdi0;
}

static vnode *ref_or_null(vnode *vp)
{
    if (vp)
        vref(vp);
    return vp;
}

directories_of::directories_of(const proc *p)
{
    cwdinfo *cwdi = p->p_cwdi;
    rw_read_guard guard(cwdi->cwdi_lock);
    current = ref_or_null(cwdi->cwdi_cdir);
    own_root = ref_or_null(cwdi->cwdi_rdir);
}

directories_of::~directories_of()
{
    for (vnode *vp : {current, own_root})
        if (vp)
            vrele(vp);
}

vnode *directories_of::root() const
{
    // The result has no reference of its own; own_root lasts only as long as this object.
    return own_root ? own_root : rootvnode;
}

cwdinfo *cwdinit() HAS_IT_ALONE
{
    cwdinfo *cwdi = pool_cache_get(cwdi_cache, PR_WAITOK);
    cwdinfo *copied = curlwp->l_proc->p_cwdi;
    // Only the source is locked, as nobody else can see the new record yet.
    rw_read_guard guard(copied->cwdi_lock);
    cwdi->cwdi_cdir = ref_or_null(copied->cwdi_cdir);
    cwdi->cwdi_rdir = ref_or_null(copied->cwdi_rdir);
    cwdi->cwdi_edir = ref_or_null(copied->cwdi_edir);
    cwdi->cwdi_cmask = copied->cwdi_cmask;
    cwdi->cwdi_refcnt = 1;
    return cwdi;
}

void cwdshare(proc *child)
{
    cwdinfo *cwdi = curlwp->l_proc->p_cwdi;
    atomic_inc_uint(&cwdi->cwdi_refcnt);
    child->p_cwdi = cwdi;
}

/* With proc_lock, others take a share of what the process has. */
static void replace_directories(proc *p, cwdinfo *with)
{
    mutex_enter(&proc_lock);
    cwdinfo *old = std::exchange(p->p_cwdi, with);
    mutex_exit(&proc_lock);
    // After proc_lock is released, since the last share leads to vrele, which may sleep.
    cwdfree(old);
}

void cwdunshare(proc *p)
{
    // A count of 1 means that nobody shares it. cwdinit copies the current process's record, so
    // `p` has to be that process.
    if (p->p_cwdi->cwdi_refcnt > 1)
        replace_directories(p, cwdinit());
}

void cwdfree(cwdinfo *cwdi) HAS_IT_ALONE
{
    // Pairs with the acquire below: whoever brings the count to 0 sees what the other sharers
    // wrote before they let go. From 2, the first call leaves 1 and returns, the second frees.
    membar_release();
    if (atomic_dec_uint_nv(&cwdi->cwdi_refcnt) > 0)
        return;
    membar_acquire();
    for (vnode *vp : {cwdi->cwdi_cdir, cwdi->cwdi_rdir, cwdi->cwdi_edir})
        if (vp)
            vrele(vp);
    pool_cache_put(cwdi_cache, cwdi);
}

void cwdexec(proc *p)
{
    // Without this, the processes that share the record would lose their cwdi_edir too.
    cwdunshare(p);
    vnode *root = nullptr;
    {
        rw_write_guard guard(p->p_cwdi->cwdi_lock);
        std::swap(p->p_cwdi->cwdi_edir, root);
    }
    if (root)
        vrele(root);
}

void cwd_fork(proc *, proc *child, int flags)
{
    if (flags & FORK_SHARECWD)
        cwdshare(child);
    else
        child->p_cwdi = cwdinit();
}

void cwd_exit(proc *p)
{
    replace_directories(p, nullptr);
}
