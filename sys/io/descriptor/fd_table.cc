/* Whole tables: how processes get, share and leave them. */
#include "abi/ioctl.h"
#include "io/descriptor/fd_impl.h"
#include "kern/alloc/pool.h"
#include "kern/process/life/fork.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/container/hash_table.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"

constinit filedesc filedesc0 = {};
constinit pool_cache_of<fdfile> *fdfile_cache = nullptr;
static constinit pool_cache_of<filedesc> *filedesc_cache = nullptr;

// The cache runs this when it makes a record, not each time one is taken, so a record has to go
// back as empty as it leaves here. close_at_end() asserts that.
static int fdfile_ctor(void *, void *object, unsigned)
{
    auto ff = static_cast<fdfile *>(object);

    memset(ff, 0, sizeof(fdfile));
    cv_init(&ff->ff_closing, "fdclose");
    return 0;
}

static void fdfile_dtor(void *, void *object)
{
    cv_destroy(&static_cast<fdfile *>(object)->ff_closing);
}

static fdtab *builtin_array(filedesc *fdp)
{
    // The built-in array has a type of its own, so its layout has to match that of an fdtab as far
    // as both are used.
    return reinterpret_cast<fdtab *>(&fdp->fd_dtbuiltin);
}

/* An empty table on the arrays that it has built in. */
static void filedesc_reset(filedesc *fdp) HAS_IT_ALONE
{
    // This nulls the slots too. The first NDFDFILE then point to records inside the table itself;
    // later slots stay null until a descriptor there needs a record from fdfile_cache.
    fdp->fd_dtbuiltin = {.dt_nfiles = NDFILE};
    for (unsigned i = 0; i < NDFDFILE; i++)
        fdp->fd_dtbuiltin.dt_ff[i] = &fdp->fd_dfdfile[i];
    memset(fdp->fd_dhimap, 0, sizeof(fdp->fd_dhimap));
    memset(fdp->fd_dlomap, 0, sizeof(fdp->fd_dlomap));
    fdp->fd_dt = builtin_array(fdp);
    fdp->fd_himap = fdp->fd_dhimap;
    fdp->fd_lomap = fdp->fd_dlomap;
    fdp->fd_lastkqfile = -1;
    // With -1, loops that run up to fd_lastfile do nothing for an empty table.
    fdp->fd_lastfile = -1;
    fdp->fd_freefile = 0;
    fdp->fd_exclose = false;
}

static int filedesc_ctor(void *, void *object, unsigned)
{
    auto fdp = static_cast<filedesc *>(object);

    memset(fdp, 0, sizeof(filedesc));
    mutex_init(&fdp->fd_lock, MUTEX_DEFAULT, IPL_NONE);
    for (fdfile &ff : fdp->fd_dfdfile)
        fdfile_ctor(nullptr, &ff, 0);
    filedesc_reset(fdp);
    return 0;
}

static void filedesc_dtor(void *, void *object)
{
    auto fdp = static_cast<filedesc *>(object);

    for (fdfile &ff : fdp->fd_dfdfile)
        fdfile_dtor(nullptr, &ff);
    mutex_destroy(&fdp->fd_lock);
}

void fd_sys_init()
{
    file_cache_init();
    fdfile_cache = pool_cache_init<fdfile>({.name = "fdfile",
                                            .align = coherency_unit,
                                            .flags = PR_LARGECACHE,
                                            .ctor = fdfile_ctor,
                                            .dtor = fdfile_dtor});
    KASSERT(fdfile_cache);
    filedesc_cache = pool_cache_init<filedesc>({.name = "filedesc",
                                                .align = coherency_unit,
                                                .ctor = filedesc_ctor,
                                                .dtor = filedesc_dtor});
    KASSERT(filedesc_cache);
    sysctl_file_init();
}

filedesc *fd_init(filedesc *fdp) HAS_IT_ALONE
{
    if (fdp) {
        // The one table that is not from the cache, so its constructor is called by hand.
        KASSERT(fdp == &filedesc0);
        filedesc_ctor(nullptr, fdp, 0);
    } else {
        fdp = pool_cache_get(filedesc_cache, PR_WAITOK);
    }
    KASSERT(fdp->fd_lastfile == -1);
    // The caller's reference, which leave_table() drops.
    fdp->fd_refcnt = 1;
    return fdp;
}

void fd_share(proc *p)
{
    filedesc *fdp = curlwp->l_fd;

    p->p_fd = fdp;
    // No lock is needed: the current thread's own reference keeps the count above zero.
    atomic_inc_uint(&fdp->fd_refcnt);
}

void fd_hold(lwp *l)
{
    atomic_inc_uint(&l->l_fd->fd_refcnt);
}

/* Large enough for the open descriptors of the old table, whose array may have grown too far. */
static void filedesc_make_room(filedesc *fdp, const filedesc *old)
    REQUIRES(old->fd_lock, fdp->fd_lock)
{
    if (old->fd_lastfile < int(NDFILE))
        return;

    unsigned size = old->fd_dt->dt_nfiles;
    // An array of 400 whose last open descriptor is 60 shrinks to 200 and then to 100, where it
    // stays because 100 is not above 120. Arrays below 100 are not halved.
    while (size >= 100 && size > 2u * old->fd_lastfile)
        size /= 2;
    KASSERT(int(size) > old->fd_lastfile);

    fdtab *dt = fd_alloc_array(size);
    // The records inside the table have to serve the lowest descriptors in the new array as well:
    // filedesc_destroy() returns only records from NDFDFILE on to the cache.
    memcpy(dt->dt_ff, fdp->fd_dtbuiltin.dt_ff, NDFDFILE * sizeof(fdfile *));
    fdp->fd_dt = dt;
    if (fd_own_maps(size)) {
        fdp->fd_lomap = fd_alloc_maps(size);
        // Both maps are one allocation, the upper behind the lower, so freeing fd_lomap frees
        // both.
        fdp->fd_himap = fdp->fd_lomap + fd_lowords(size);
    }
}

static void copy_descriptor(filedesc *fdp, unsigned fd, const fdfile *from, file *fp)
{
    {
        // The old table's lock, which fd_copy() has, keeps the file in its slot, and the table's
        // reference with it, until this one is counted.
        mutex_guard guard(fp->f_lock);
        fp->f_count++;
    }
    fdfile *&ff = fdp->fd_dt->dt_ff[fd];
    if (!ff)
        ff = pool_cache_get(fdfile_cache, PR_WAITOK);
    ff->ff_file = fp;
    ff->ff_exclose = from->ff_exclose;
    ff->ff_allocated = true;
    fd_mark(fdp, fd);
}

filedesc *fd_copy()
{
    filedesc *old = curlwp->l_fd;
    filedesc *fdp = fd_init(nullptr);
    mutex_guard guard(old->fd_lock);

    filedesc_make_room(fdp, old);
    fdp->fd_exclose = old->fd_exclose;
    fdp->fd_freefile = old->fd_freefile;
    for (int fd = 0; fd <= old->fd_lastfile; fd++) {
        const fdfile *ff = old->fd_dt->dt_ff[fd];
        file *fp = ff ? ff->ff_file : nullptr;

        // An event queue is not inherited and leaves a hole. If fd_freefile was 5 and descriptor 3
        // is a queue, it becomes 3 here; a later hole at 7 does not change it.
        if (fp && fp->f_type != DTYPE_KQUEUE)
            copy_descriptor(fdp, fd, ff, fp);
        else if (unsigned(fd) < fdp->fd_freefile)
            fdp->fd_freefile = fd; /* in use there, by an open in progress perhaps, but not here */
    }
    return fdp;
}

static void close_at_end(fdfile *ff, unsigned fd, bool keeps_claims)
{
    file *fp = ff->ff_file;

    // The short way, for a descriptor that nobody uses and whose file has no claims to drop. It
    // leaves the maps alone, since filedesc_reset() clears or replaces them afterwards.
    if (fp && ff->ff_refcnt == 0 && (keeps_claims || !fd_may_be_claimed(curproc(), fp))) {
        ff->ff_file = nullptr;
        ff->ff_exclose = false;
        ff->ff_allocated = false;
        closef(fp);
    } else if (fp) {
        // fd_close() gives up a use that its caller must have, so take one. It also looks in
        // curlwp->l_fd, which therefore has to be this table still.
        ff->ff_refcnt = ff->ff_refcnt + 1;
        fd_close(fd);
    }
    KASSERT(ff->ff_refcnt == 0);
    KASSERT(ff->ff_file == NULL);
    KASSERT(!ff->ff_exclose);
    KASSERT(!ff->ff_allocated);
}

/* Claims of the process on its files, such as locks, stay if it has the files in another table. */
static void filedesc_destroy(filedesc *fdp, bool keeps_claims) HAS_IT_ALONE
{
    fdtab *dt = fdp->fd_dt;
    unsigned since = getticks();

    // Up to the size of the array, not fd_lastfile: closed descriptors may have left records
    // behind that must return to the cache.
    for (unsigned fd = 0; fd < dt->dt_nfiles; fd++) {
        fdfile *ff = dt->dt_ff[fd];
        if (!ff)
            continue;
        preempt_after_tick(&since);
        close_at_end(ff, fd, keeps_claims);
        if (fd >= NDFDFILE) {
            dt->dt_ff[fd] = nullptr; /* an event queue that is closed after it looks at all */
            pool_cache_put(fdfile_cache, ff);
        }
    }

    // Before the arrays are freed, because the size of the maps is read from dt.
    if (fdp->fd_lomap != fdp->fd_dlomap)
        fd_free_maps(fdp->fd_lomap, dt->dt_nfiles);
    fd_free_arrays(dt);
    if (fdp->fd_knhash) {
        hashdone(fdp->fd_knhash, HASH_LIST, fdp->fd_knhashmask);
        fdp->fd_knhash = nullptr;
        fdp->fd_knhashmask = 0;
    }
    // The cache hands the table out again without constructing it, and fd_init() expects it empty.
    filedesc_reset(fdp);
    pool_cache_put(filedesc_cache, fdp);
}

static void leave_table(filedesc *fdp, bool keeps_claims)
{
    // What this thread did to the table has to be visible before its reference goes. The barrier
    // after the count reaches zero lets the last one see the work of all who left before.
    membar_exit();
    if (atomic_dec_uint_nv(&fdp->fd_refcnt) == 0) {
        membar_enter();
        filedesc_destroy(fdp, keeps_claims);
    }
}

void fd_free()
{
    leave_table(curlwp->l_fd, false);
}

void file_forbid_lingering(file *fp)
{
    int yes = 1;

    // If others have the socket too, this drop does not close it, and they would find it
    // non-blocking all of a sudden.
    if (fp->f_type == DTYPE_SOCKET && fp->f_count == 1)
        fp->f_ops->fo_ioctl(fp, FIONBIO, &yes);
}

void fd_closeexec() HAS_IT_ALONE
{
    proc *p = curproc();
    lwp *l = curlwp;

    // Closing in a shared table would take the descriptors from the others as well, so the process
    // gets a copy first.
    if (p->p_fd->fd_refcnt > 1) {
        filedesc *own = fd_copy();
        {
            mutex_guard guard(*p->p_lock); /* which the page daemon has while it counts them */
            p->p_fd = own;
        }
        // Only then is l_fd changed, since this may destroy the old table, and fd_close() finds it
        // through l_fd. The claims stay because the copy has the same files.
        leave_table(l->l_fd, true); /* the others may have left meanwhile */
        l->l_fd = own;
    }

    filedesc *fdp = p->p_fd;
    // Set if any descriptor may be marked, which saves the walk for a process that marked none.
    if (!fdp->fd_exclose)
        return;
    fdp->fd_exclose = false;
    unsigned since = getticks();
    for (int fd = 0; fd <= fdp->fd_lastfile; fd++) {
        fdfile *ff = fdp->fd_dt->dt_ff[fd];
        if (ff && ff->ff_file && ff->ff_exclose) {
            preempt_after_tick(&since);
            file_forbid_lingering(ff->ff_file);
            // The use that fd_close() gives up. A plain increment will do, as no other thread is
            // in this table by now.
            ff->ff_refcnt = ff->ff_refcnt + 1;
            fd_close(fd);
        }
    }
}

void fd_fork(proc *, proc *child, int flags)
{
    // Sharing wins if both flags are set. fd_share() sets the child's p_fd itself.
    if (flags & FORK_SHAREFILES)
        fd_share(child);
    else
        child->p_fd = flags & FORK_CLEANFILES ? fd_init(nullptr) : fd_copy();
}

void fd_lwp_exit(lwp *)
{
    // Each thread has a reference of its own, so the table is destroyed when the last of them
    // leaves.
    fd_free();
}
