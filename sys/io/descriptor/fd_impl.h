/* What the parts of the descriptor tables share. */
#pragma once

#include "io/descriptor/filedesc.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"

extern pool_cache_of<fdfile> *fdfile_cache;

void sysctl_file_init();

/* Mark a descriptor. It has a record without a file. */
void fd_used(filedesc *fdp, unsigned fd) REQUIRES(fdp->fd_lock);
void fd_unused(filedesc *fdp, unsigned fd) REQUIRES(fdp->fd_lock);
void fd_mark(filedesc *, unsigned fd); /* only in the maps */

/* Larger than what a table has built in, and empty. */
fdtab *fd_alloc_array(unsigned nfiles);
void fd_free_arrays(fdtab *); /* with those that it replaced, but for the built-in one */
std::uint32_t *fd_alloc_maps(unsigned nfiles); /* lower and upper; zeroed */
void fd_free_maps(std::uint32_t *lomap, unsigned nfiles);

constexpr unsigned fd_lowords(unsigned nfiles)
{
    return (nfiles + NDENTRIES - 1) / NDENTRIES;
}
constexpr unsigned fd_hiwords(unsigned nfiles)
{
    return (fd_lowords(nfiles) + NDENTRIES - 1) / NDENTRIES;
}

/* Too many descriptors for the maps that a table has built in. */
constexpr bool fd_own_maps(unsigned nfiles)
{
    return fd_hiwords(nfiles) > 1;
}

/* A file without references, opened by the current thread; null when there are too many. */
file *file_alloc();
void file_free(file *); /* one without references */
void file_cache_init();

/* See fd_will_claim(). */
inline bool fd_may_be_claimed(const proc *p, const file *fp)
{
    return (p->p_flag & PK_ADVLOCK) && (fp->f_type == DTYPE_VNODE || fp->f_type == DTYPE_MQUEUE);
}

/*
 * For a call that lasts as long as somebody else likes: if the file is one that waits for others, a
 * terminal or a FIFO for instance, the call holds it instead of the descriptor, which can then be
 * closed meanwhile.
 */
class long_use
{
public:
    explicit long_use(fd_guard *descriptor, bool waits = false) /* it does, whatever the file */
    {
        if (curlwp->l_fd->fd_refcnt != 1 && (waits || waits_for_others(*descriptor)))
            hold(descriptor);
    }
    ~long_use()
    {
        if (file_)
            closef(file_);
    }
    long_use(const long_use &) = delete;
    long_use &operator=(const long_use &) = delete;

private:
    static bool waits_for_others(const file *);
    void hold(fd_guard *);

    file *file_ = nullptr;
};
