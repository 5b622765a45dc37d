#include "io/descriptor/file.h"

#include "abi/errno.h"
#include "abi/fcntl.h"
#include "io/descriptor/fd_impl.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "vfs/mount/errand.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/vnode.h"

constinit kmutex filelist_lock = {};
constinit list<file, &file::f_list> filehead;
constinit unsigned nfiles = 0;
constinit pool_cache_of<file> *file_cache = nullptr;

/* Every file that exists counts, whether it is open or cached. */
static bool file_enlist(file *fp)
{
    // The check and the count share one hold of the lock, or two threads could both take the last
    // place.
    mutex_guard guard(filelist_lock);
    if (nfiles >= places_for(curlwp->l_cred, maxfiles))
        return false;
    nfiles++;
    filehead.push_front(fp);
    return true;
}

static int file_ctor(void *, void *object, unsigned)
{
    auto fp = static_cast<file *>(object);

    memset(fp, 0, sizeof(file));
    // First, so that a failure has nothing to undo.
    if (!file_enlist(fp)) {
        tablefull("file", "increase kern.maxfiles or MAXFILES");
        return ENFILE;
    }
    mutex_init(&fp->f_lock, MUTEX_DEFAULT, IPL_NONE);
    // Even a cached file holds a credential, so file_alloc() has to exchange it only when the
    // opener has another one.
    fp->f_cred = curlwp->l_cred;
    kauth_cred_hold(fp->f_cred);
    return 0;
}

static void file_dtor(void *, void *object)
{
    auto fp = static_cast<file *>(object);
    {
        mutex_guard guard(filelist_lock);
        // Off the list before anything is torn down, so that nobody who walks it under the lock
        // meets half a file.
        filehead.remove(fp);
        nfiles--;
    }
    KASSERT(fp->f_count == 0);
    kauth_cred_free(fp->f_cred);
    mutex_destroy(&fp->f_lock);
}

void file_cache_init()
{
    // Before the cache, whose constructor takes this lock.
    mutex_init(&filelist_lock, MUTEX_DEFAULT, IPL_NONE);
    file_cache = pool_cache_init<file>(
        {.name = "file", .align = coherency_unit, .ctor = file_ctor, .dtor = file_dtor});
    KASSERT(file_cache);
}

/* The superuser has no limit of his own, so nobody counts his. */
static bool take_place(const kauth_cred *cred)
{
    return kauth_cred_geteuid(cred) == 0 ||
           uid_take(uid_acting(cred), &uidinfo::ui_filecnt, 1, places_for_one(cred, maxfiles));
}

static void give_place_back(const kauth_cred *cred)
{
    // This must be asked of the credential that took the place. file_free() therefore passes the
    // file's own, not that of whoever happens to close it.
    if (kauth_cred_geteuid(cred) != 0)
        uid_give(uid_acting(cred), &uidinfo::ui_filecnt, 1);
}

file *file_alloc()
{
    if (!take_place(curlwp->l_cred))
        return nullptr;
    file *fp = pool_cache_get(file_cache, PR_WAITOK);
    // Despite PR_WAITOK: file_ctor() fails when there are too many files, and the place taken
    // above has to go back.
    if (!fp) {
        give_place_back(curlwp->l_cred);
        return nullptr;
    }
    KASSERT(fp->f_count == 0);
    KASSERT(fp->f_msgcount == 0);
    KASSERT(read_unlocked(fp->f_unpcount) == 0);

    kauth_cred *cred = curlwp->l_cred;
    if (fp->f_cred != cred) {
        kauth_cred_free(fp->f_cred);
        kauth_cred_hold(cred);
        fp->f_cred = cred;
    }
    /* The collector of descriptors in transit may be looking at it. */
    if (fp->f_flag & FSCAN) {
        mutex_guard guard(fp->f_lock);
        atomic_and_uint(&fp->f_flag, ~FSCAN);
    }
    // Type, operations, data and the other flags are still those of the last use; the opener sets
    // them, as fd_clone() does.
    fp->f_heard = 0;
    fp->f_advice = 0;
    fp->f_offset = 0;
    return fp;
}

void file_free(file *fp)
{
    give_place_back(fp->f_cred);
    pool_cache_put(file_cache, fp);
}

/* A lock on the whole file belongs to the open file, not to a process. */
static void drop_file_lock(file *fp)
{
    // Start and length are zero, and a length of zero reaches to the end of the file, wherever
    // that is.
    flock whole = {.l_type = F_UNLCK, .l_whence = SEEK_SET};
    VOP_ADVLOCK(static_cast<vnode *>(fp->f_data), fp, F_UNLCK, &whole, F_FLOCK);
}

namespace
{
// The queue knows only the embedded turn, from which do_file_errand() gets back to the whole
// record and frees it after the deed.
struct file_errand {
    errand turn;
    file *fp;
    void (*deed)(file *);
};
} // namespace

static void do_file_errand(errand *turn)
{
    auto *own = record_of<file_errand, &file_errand::turn>(turn);

    own->deed(own->fp);
    kmem_delete(own);
}

void file_leave_to_errand(file *fp, void (*deed)(file *))
{
    auto *own = kmem_new<file_errand>();

    own->fp = fp;
    own->deed = deed;
    // The data of such a file is no vnode, so it must not get to the cast below.
    if (fp->f_type == DTYPE_MISC) {
        errand_queue(dead_rootmount, &own->turn, do_file_errand);
        return;
    }
    const auto *vp = static_cast<const vnode *>(fp->f_data);
    const mutex_guard guard(*vp->v_interlock); /* the mount stays meanwhile */
    errand_queue(vp->v_type == VCHR ? dead_rootmount : vp->v_mount, &own->turn, do_file_errand);
}

/* Who was killed waits for no server. */
static bool is_left_behind(const file *fp)
{
    const proc *p = curproc();

    // A process that exits by itself has no p_xsig and waits for its closes. The type is tested
    // before f_data is taken for a vnode.
    return p->p_stat == SDYING && p->p_xsig && fp->f_type == DTYPE_VNODE &&
           is_on_server(static_cast<const vnode *>(fp->f_data));
}

static int close_last(file *fp)
{
    int error = 0;

    /* At once: others want it, and no server has to be asked. */
    if ((fp->f_flag & FHASLOCK) && fp->f_type == DTYPE_VNODE)
        drop_file_lock(fp);
    if (is_left_behind(fp)) {
        // The errand goes through close_last() from the start. Its result reaches nobody; the
        // caller gets 0.
        file_leave_to_errand(fp, [](file *left) { close_last(left); });
        return 0;
    }
    if (fp->f_ops)
        error = fp->f_ops->fo_close(fp);
    KASSERT(fp->f_count == 0);
    KASSERT(fp->f_cred != NULL);
    // Last, since another opener may get the record at once.
    file_free(fp);
    return error;
}

int closef(file *fp)
{
    /* References are taken from one that is there, and nobody else has any. */
    if (fp->f_count == 1) {
        set_only_count(fp, 0);
        return close_last(fp);
    }
    mutex_enter(&fp->f_lock);
    KASSERT(fp->f_count > 0);
    // Kept in a variable because the file may be gone once the lock is released. If two threads
    // drop the last two references together, both come here, one gets 1 and the other 0, and only
    // the latter closes.
    const unsigned left = --fp->f_count;
    mutex_exit(&fp->f_lock);
    return left > 0 ? 0 : close_last(fp);
}

file *fgetdummy()
{
    // Not from the cache, so it is neither counted in nfiles nor on filehead, and gets no
    // credential here. It has to go back through fputdummy(), not closef().
    auto fp = kmem_new<file>();
    mutex_init(&fp->f_lock, MUTEX_DEFAULT, IPL_NONE);
    return fp;
}

void fputdummy(file *fp)
{
    mutex_destroy(&fp->f_lock);
    kmem_delete(fp);
}

/* clang-format off */
int fnullop_fcntl(file *, unsigned command, void *) { return command == F_SETFL ? 0 : EOPNOTSUPP; }
int fnullop_poll(file *, int) { return 0; }
int fnullop_kqfilter(file *, knote *) { return EOPNOTSUPP; }
// More than a filler: long_use compares fo_restart with this address to recognize files whose
// sleepers a close cannot wake.
void fnullop_restart(file *) {}
int fbadop_read(file *, off_t *, uio *, kauth_cred *, int) { return EOPNOTSUPP; }
int fbadop_write(file *, off_t *, uio *, kauth_cred *, int) { return EOPNOTSUPP; }
int fbadop_ioctl(file *, unsigned long, void *) { return EOPNOTSUPP; }
int fbadop_stat(file *, struct stat *) { return EOPNOTSUPP; }
int fbadop_close(file *) { return EOPNOTSUPP; }
/* clang-format on */
