/*
 * Where a process is: its current directory, its root if it has one of its own, and the mask for
 * new files. Processes forked that way share one record.
 *
 * `cwdi_lock` guards the directories; the mask changes atomically. Nobody waits for a directory
 * with it, since lookups and other processes need it, and a server may be silent.
 */
#pragma once

#include "abi/types.h"
#include "kern/sync/rwlock.h"
#include "machine/cache_line.h"

struct lwp;
struct proc;
struct vnode;

struct cwdinfo {
    vnode *cwdi_cdir GUARDED_BY(cwdi_lock);
    vnode *cwdi_rdir GUARDED_BY(cwdi_lock); /* null: the system's */
    /* Where an emulated system's files are looked for first; or null. */
    vnode *cwdi_edir GUARDED_BY(cwdi_lock);
    mode_t cwdi_cmask;
    volatile unsigned cwdi_refcnt;
    alignas(COHERENCY_UNIT) krwlock cwdi_lock;
};

extern "C" {
extern cwdinfo cwdi0; /* of process 0 and all kernel threads */

void cwd_sys_init();
cwdinfo *cwdinit(); /* a copy of the current process's */
void cwdshare(proc *);
void cwdunshare(proc *);
void cwdfree(cwdinfo *);
void cwdexec(proc *);

/* What happens to it in the life of a process. */
void cwd_fork(proc *parent, proc *child, int flags);
void cwd_exit(proc *);

/* Search permission is asked for on the way. */
enum : int { GETCWD_CHECK_ACCESS = 0x1 };

/*
 * Walk up from a directory to a root (null: the process's), writing the names in front of `*bpp`,
 * down to `start` at most; both null: only find out whether the root is there. A limit of
 * GETCWD_NO_LIMIT: however far. ENOENT, ENOTDIR, ERANGE, EACCES; EINTR: it was killed.
 */
inline constexpr int GETCWD_NO_LIMIT = -1;
int getcwd_common(vnode *directory, vnode *root, char **bpp, char *start, int limit, int flags,
                  lwp *);
bool vn_isunder(vnode *directory, vnode *root, lwp *);
bool proc_isunder(proc *, lwp *); /* may the thread see where the process is? */
int vnode_to_path(char *path, std::size_t length, vnode *, lwp *, proc *);
}

/* Where a process was a moment ago, with references for a scope: its threads may go elsewhere. */
class directories_of
{
public:
    explicit directories_of(const proc *);
    ~directories_of();
    directories_of(const directories_of &) = delete;
    directories_of &operator=(const directories_of &) = delete;

    vnode *current;
    vnode *own_root; /* null: the system's */
    vnode *root() const;
};
