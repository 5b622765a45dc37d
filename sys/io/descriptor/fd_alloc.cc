/* Giving out descriptors, lowest first, and making room for more. */
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "io/descriptor/fd_impl.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/auth/cred.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include <bit>

// Tracks descriptors in two bitmaps: fd_lomap has a bit for each one in use, fd_himap a bit for
// each full word of fd_lomap, so a search can skip full words. fd_alloc() reserves a number, then
// fd_affix() makes the file visible there or fd_abort() gives the number back; new_file ties these
// together. If the table is full but the limit is not reached, ENOSPC has the callers run
// fd_tryexpand() and try again. The maps, fd_freefile and fd_lastfile change under fd_lock, while
// table and file pointers are stored after a barrier for readers without it.
static constexpr std::uint32_t FULL = ~std::uint32_t{0};

/* With the table locked, or by the only thread that has it. */
bool fd_isused(filedesc *fdp, unsigned fd) UNCHECKED_LOCKS
{
    KASSERT(fd < fdp->fd_dt->dt_nfiles);
    return fdp->fd_lomap[fd / NDENTRIES] >> fd % NDENTRIES & 1;
}

// Descriptor 37 is bit 5 of word 1. If that fills the word, bit 1 of fd_himap[0] is set too.
[[gnu::always_inline]] static inline void mark(filedesc *fdp, unsigned fd) REQUIRES(fdp->fd_lock)
{
    const unsigned word = fd / NDENTRIES;
    const std::uint32_t before = fdp->fd_lomap[word], now = before | 1u << fd % NDENTRIES;

    KASSERT(now != before);
    fdp->fd_lomap[word] = now;
    if (now == FULL)
        fdp->fd_himap[word / NDENTRIES] |= 1u << word % NDENTRIES;
    if (int(fd) > fdp->fd_lastfile)
        fdp->fd_lastfile = fd;
}

// Sets the maps only; the record's ff_allocated is left to the caller.
void fd_mark(filedesc *fdp, unsigned fd) HAS_IT_ALONE
{
    mark(fdp, fd);
}

// The record and the maps must agree. ff_file stays null, which marks the descriptor as reserved
// and not yet open.
[[gnu::always_inline]] static inline void use(filedesc *fdp, unsigned fd) REQUIRES(fdp->fd_lock)
{
    fdfile *ff = fdp->fd_dt->dt_ff[fd];

    KASSERT(mutex_owned(&fdp->fd_lock));
    KASSERT(ff != NULL);
    KASSERT(ff->ff_file == NULL);
    KASSERT(!ff->ff_allocated);
    ff->ff_allocated = true;
    mark(fdp, fd);
}

void fd_used(filedesc *fdp, unsigned fd)
{
    use(fdp, fd);
}

/* The highest descriptor below `fd` that is in use; -1: none. */
static int last_below(const filedesc *fdp, unsigned fd) REQUIRES(fdp->fd_lock)
{
    // For descriptor 37 the mask is 0x1f, bits 0 to 4 of word 1, and lower words count whole. If
    // word 1 has none of these and word 0 is 0x7, the answer is 2.
    std::uint32_t below = (1u << fd % NDENTRIES) - 1;
    for (int word = fd / NDENTRIES; word >= 0; word--, below = FULL) {
        if (const std::uint32_t used = fdp->fd_lomap[word] & below)
            return word * NDENTRIES + std::bit_width(used) - 1;
    }
    return -1;
}

void fd_unused(filedesc *fdp, unsigned fd)
{
    fdfile *ff = fdp->fd_dt->dt_ff[fd];
    const unsigned word = fd / NDENTRIES;

    KASSERT(mutex_owned(&fdp->fd_lock));
    KASSERT(ff != NULL);
    KASSERT(ff->ff_file == NULL);
    KASSERT(ff->ff_allocated);

    ff->ff_allocated = false;
    fdp->fd_lomap[word] &= ~(1u << fd % NDENTRIES);
    // Right whether or not the word was full, since it has a clear bit now.
    fdp->fd_himap[word / NDENTRIES] &= ~(1u << word % NDENTRIES);
    // Keeps the rule that no descriptor below fd_freefile is free.
    fdp->fd_freefile = min(fdp->fd_freefile, fd);
    // The bit is cleared already, so the highest remaining one has to be looked for.
    if (int(fd) == fdp->fd_lastfile)
        fdp->fd_lastfile = last_below(fdp, fd);
}

/* The first clear one of `bits` bits, from `want` on; -1: none. */
static int fd_next_zero(const std::uint32_t *map, unsigned want, unsigned bits)
{
    // Bits before `want` count as used: from 5 on, a word of 0x7f gives 7.
    std::uint32_t before = (1u << want % NDENTRIES) - 1;
    for (unsigned word = want / NDENTRIES; word * NDENTRIES < bits; word++, before = 0) {
        const std::uint32_t used = map[word] | before;
        if (used != FULL) {
            const unsigned bit = word * NDENTRIES + std::countr_one(used);
            // The last word may reach past the end. With 50 bits, a clear bit 50 is no descriptor,
            // and all before it were used.
            return bit < bits ? int(bit) : -1;
        }
    }
    return -1;
}

// Compared in 64 bits, because the process's limit may be more than an unsigned int holds.
static unsigned descriptor_limit(const proc *p)
{
    return min<std::uint64_t>(p->p_limit->pl_rlimit[RLIMIT_NOFILE].rlim_cur, maxfiles);
}

/* A free descriptor below `last`; -1: none. */
[[gnu::noinline]] static int find_free(const filedesc *fdp, unsigned want, unsigned last)
    REQUIRES(fdp->fd_lock)
{
    // Nothing below fd_freefile is free, so the search need not begin lower.
    for (unsigned i = max(want, fdp->fd_freefile); i < last;) {
        const int word = fd_next_zero(fdp->fd_himap, i / NDENTRIES, fd_lowords(last));
        if (word < 0)
            return -1;
        // The offset counts only in the word where the search began. From 40, with word 1 full,
        // word 2 is searched from its bit 0.
        const unsigned first = word > int(i / NDENTRIES) ? 0 : i % NDENTRIES;
        const int bit = fd_next_zero(&fdp->fd_lomap[word], first, NDENTRIES);
        if (bit >= 0) {
            i = word * NDENTRIES + bit;
            return i < last ? i : -1;
        }
        // The word had room, but only below the start: from 40, with just 33 free in word 1, the
        // search goes on at 64.
        i = (word + 1) * NDENTRIES;
    }
    return -1;
}

int fd_alloc(proc *p, int want, int *result)
{
    filedesc *fdp = p->p_fd;
    mutex_guard guard(fdp->fd_lock);

    fdtab *dt = fdp->fd_dt;
    const unsigned limit = descriptor_limit(p), last = min(dt->dt_nfiles, limit);
    const unsigned lowest = fdp->fd_freefile;
    // fd_freefile may itself be in use, for instance after the last allocation, so its record is
    // asked before the quick way is taken. Without a record the maps decide.
    const fdfile *first = lowest < last ? dt->dt_ff[lowest] : nullptr;
    const int fd = first && !first->ff_allocated && unsigned(want) <= lowest
                       ? int(lowest)
                       : find_free(fdp, want, last);
    // With 50 slots and a limit of 1024, ENOSPC asks for a larger table; EMFILE is final.
    if (fd < 0)
        return dt->dt_nfiles < limit ? ENOSPC : EMFILE;

    // Records are made at first use and stay in the table when the descriptor is closed.
    if (!dt->dt_ff[fd])
        dt->dt_ff[fd] = pool_cache_get(fdfile_cache, PR_WAITOK);
    use(fdp, fd);
    // If 10 was wanted while 3 is the lowest free, 3 must stay, or later calls would pass over it.
    if (unsigned(want) <= fdp->fd_freefile)
        fdp->fd_freefile = fd;
    *result = fd;
    return 0;
}

static int alloc_growing(proc *p, int want, int *fd)
{
    int error;
    // Tried again after each growth, as other threads may have taken the new slots.
    while ((error = fd_alloc(p, want, fd)) == ENOSPC)
        fd_tryexpand(p);
    return error;
}

static std::size_t table_size(unsigned nfiles)
{
    return sizeof(fdtab) + nfiles * sizeof(fdfile *);
}

fdtab *fd_alloc_array(unsigned nfiles)
{
    KASSERT(nfiles > NDFILE);
    auto dt = kmem_new_sized<fdtab>(table_size(nfiles));
    dt->dt_nfiles = nfiles;
    return dt;
}

void fd_free_arrays(fdtab *dt)
{
    // Follows the chain from the newest table to older ones. One of NDFILE slots or fewer did not
    // come from fd_alloc_array() and ends it.
    while (dt && dt->dt_nfiles > NDFILE) {
        fdtab *older = dt->dt_link;
        kmem_free(dt, table_size(dt->dt_nfiles));
        dt = older;
    }
}

// Both maps are one block, fd_lomap first, so freeing that frees both.
static std::size_t map_words(unsigned nfiles)
{
    return fd_lowords(nfiles) + fd_hiwords(nfiles);
}

std::uint32_t *fd_alloc_maps(unsigned nfiles)
{
    return kmem_zalloc_array<std::uint32_t>(map_words(nfiles));
}

void fd_free_maps(std::uint32_t *lomap, unsigned nfiles)
{
    kmem_free_array(lomap, map_words(nfiles));
}

static void replace_maps(filedesc *fdp, std::uint32_t *maps, unsigned from, unsigned to)
    REQUIRES(fdp->fd_lock)
{
    std::uint32_t *old = fdp->fd_lomap;

    // The words past the old ones stay zero, so the new descriptors are free. fd_himap is copied
    // separately because it begins further on in the larger block.
    memcpy(maps, old, fd_lowords(from) * sizeof(std::uint32_t));
    memcpy(maps + fd_lowords(to), fdp->fd_himap, fd_hiwords(from) * sizeof(std::uint32_t));
    fdp->fd_lomap = maps;
    fdp->fd_himap = maps + fd_lowords(to);
    if (fd_own_maps(from))
        fd_free_maps(old, from);
}

void fd_tryexpand(proc *p)
{
    constexpr unsigned NDEXTENT = 50;
    filedesc *fdp = p->p_fd;
    const unsigned from = fdp->fd_dt->dt_nfiles;
    const unsigned to = from < NDEXTENT ? NDEXTENT : 2 * from;
    // Allocated before the lock is taken, as this may sleep; so the size must be compared again
    // under the lock. Sizes go 50, 100, 200 and so on.
    fdtab *larger = fd_alloc_array(to);
    std::uint32_t *maps = fd_own_maps(to) ? fd_alloc_maps(to) : nullptr;

    mutex_enter(&fdp->fd_lock);
    fdtab *old = fdp->fd_dt;
    if (old->dt_nfiles != from) {
        mutex_exit(&fdp->fd_lock); /* another thread made the table grow */
        if (maps)
            fd_free_maps(maps, to);
        fd_free_arrays(larger);
        return;
    }

    memcpy(larger->dt_ff, old->dt_ff, from * sizeof(fdfile *));
    const bool shared = fdp->fd_refcnt > 1;
    if (shared)
        larger->dt_link = old; /* another thread may be reading the old table */
    if (maps)
        replace_maps(fdp, maps, from, to);
    // Whoever follows fd_dt without the lock must find the slots filled in.
    membar_producer();
    fdp->fd_dt = larger;
    if (!shared)
        fd_free_arrays(old);
    mutex_exit(&fdp->fd_lock);
}

int fd_allocfile(file **result, int *fd)
{
    proc *p = curproc();
    if (int error = alloc_growing(p, 0, fd))
        return error;
    file *fp = file_alloc();
    if (!fp) {
        // There is no file, but the reserved number has to go back.
        fd_abort(p, nullptr, *fd);
        return ENFILE;
    }
    *result = fp;
    return 0;
}

void fd_affix(proc *p, file *fp, unsigned fd)
{
    fdfile *ff = p->p_fd->fd_dt->dt_ff[fd];

    KASSERT(ff->ff_allocated);
    KASSERT(ff->ff_file == NULL);
    // A count of 0 is a new file that nobody else can reach, so it needs no lock. Otherwise the
    // descriptor adds its own reference to those that exist.
    if (fp->f_count == 0) {
        set_only_count(fp, 1);
    } else {
        mutex_guard guard(fp->f_lock);
        fp->f_count++;
    }
    // A thread that finds the file through the descriptor must see it complete, its count
    // included.
    membar_producer();
    ff->ff_file = fp;
}

void fd_abort(proc *p, file *fp, unsigned fd)
{
    filedesc *fdp = p->p_fd;
    {
        mutex_guard guard(fdp->fd_lock);
        // The next user of this number gets the same record and must not inherit the flag.
        fdp->fd_dt->dt_ff[fd]->ff_exclose = false;
        fd_unused(fdp, fd);
    }
    if (fp) {
        KASSERT(fp->f_count == 0);
        file_free(fp);
    }
}

int new_file::publish()
{
    fd_affix(curproc(), file_, fd_);
    // Tells the destructor that nothing is left to undo.
    file_ = nullptr;
    return fd_;
}

new_file::~new_file()
{
    if (file_)
        fd_abort(curproc(), file_, fd_);
}

void fd_set_exclose(lwp *l, unsigned fd, bool exclose)
{
    filedesc *fdp = l->l_fd;

    fdp->fd_dt->dt_ff[fd]->ff_exclose = exclose;
    // Only ever set here: clearing one descriptor's flag says nothing about the others.
    if (exclose)
        fdp->fd_exclose = true;
}

int fd_dup(file *fp, int minimum, int *fd, bool exclose)
{
    proc *p = curproc();
    if (int error = alloc_growing(p, minimum, fd))
        return error;
    // Before the file is visible, so that the descriptor is never open without its flag.
    fd_set_exclose(curlwp, *fd, exclose);
    fd_affix(p, fp, *fd);
    return 0;
}

/* What is reserved belongs to an open in progress, which may last: EINTR, ERESTART. */
static int make_free(filedesc *fdp, unsigned fd) LETS_GO(fdp->fd_lock)
{
    int error = 0;
    while (error == 0 && fd_isused(fdp, fd)) {
        // Closing takes this lock itself and may sleep, so the state is tested again each time
        // round. On return the lock is held, and after 0 the descriptor is free.
        mutex_exit(&fdp->fd_lock);
        if (fd_getfile(fd))
            fd_close(fd);
        else if ((error = kpause("dup2", true, 1, nullptr)) == EWOULDBLOCK)
            error = 0;
        mutex_enter(&fdp->fd_lock);
    }
    return error;
}

int fd_dup2(file *fp, unsigned fd, int flags)
{
    filedesc *fdp = curlwp->l_fd;

    if (flags & ~(O_CLOEXEC | O_NONBLOCK | O_NOSIGPIPE))
        return EINVAL;
    // The caller has checked the limit, as dodup() does. For descriptor 300, a table of 50 grows
    // to 100, 200 and 400.
    while (fd >= fdp->fd_dt->dt_nfiles)
        fd_tryexpand(curproc());

    // Taken before the lock, in case the slot has no record yet; if it has one, the spare goes
    // back to the cache.
    fdfile *spare = pool_cache_get(fdfile_cache, PR_WAITOK);
    mutex_enter(&fdp->fd_lock);
    const int error = make_free(fdp, fd);
    if (error == 0) {
        fdfile *&record = fdp->fd_dt->dt_ff[fd];
        if (!record)
            std::swap(record, spare);
        // Under the same hold of the lock in which make_free() found it free, so no other thread
        // can take the number between.
        fd_used(fdp, fd);
    }
    mutex_exit(&fdp->fd_lock);
    if (spare)
        pool_cache_put(fdfile_cache, spare);
    if (error)
        return error;

    fd_set_exclose(curlwp, fd, flags & O_CLOEXEC);
    // These belong to the file, so every descriptor of it sees them.
    atomic_or_uint(&fp->f_flag, flags & (FNONBLOCK | FNOSIGPIPE));
    fd_affix(curproc(), fp, fd);
    return 0;
}
