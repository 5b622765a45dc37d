/*
 * Descriptor tables: which open file each small number of a process stands for.
 *
 * The threads of a process share its table, and so do processes that were forked that way. A
 * descriptor is empty, reserved (by an open in progress: `ff_allocated`), open (`ff_file`) or
 * closing (FR_CLOSING, while others still use it), and then empty again.
 *
 * Looking a descriptor up takes no lock: the caller reads `ff_file` and counts itself in
 * `ff_refcnt`, and no interrupt comes between. A close clears `ff_file`, then looks at the count,
 * so one of the two sees the other.
 *
 * `fd_lock` guards all else. Lock order: `fd_lock`, a file's `f_lock`.
 */
#pragma once

#include "abi/errno.h"
#include "io/descriptor/file.h"
#include "kern/sync/condvar.h"
#include "machine/cache_line.h"
#include <utility>

struct lwp;
struct proc;
struct socket;

inline constexpr unsigned NDFILE = 20;    /* descriptors of a table as it is */
inline constexpr unsigned NDFDFILE = 6;   /* and records for the first ones */
inline constexpr unsigned NDENTRIES = 32; /* bits of a word of the maps */
inline constexpr unsigned NDLOWORDS = 32; /* words of the lower map that one of the upper covers */

enum : unsigned {
    FR_CLOSING = 0x80000000, /* in `ff_refcnt`: the last user wakes who closes */
    FR_MASK = ~FR_CLOSING,
};

struct fdfile {
    bool ff_exclose; /* close at exec */
    bool ff_allocated;
    volatile unsigned ff_refcnt;
    file *volatile ff_file;
    knote *ff_knlist;
    kcondvar ff_closing;
};
using fdfile_t = fdfile;

struct fdtab {
    unsigned dt_nfiles;
    fdtab *dt_link; /* the table that this one replaced: another thread may still be reading it */
    fdfile *dt_ff[];
};

struct filedesc {
    struct builtin : fdfile {
        char padding[COHERENCY_UNIT - sizeof(fdfile)];
    } fd_dfdfile[NDFDFILE];
    kmutex fd_lock;
    fdtab *volatile fd_dt;
    std::uint32_t *fd_himap GUARDED_BY(fd_lock); /* a bit for each full word of the lower map */
    std::uint32_t *fd_lomap GUARDED_BY(fd_lock); /* a bit for each descriptor that is not empty */
    void *fd_knhash GUARDED_BY(fd_lock);   /* event notes about other things than descriptors */
    unsigned fd_notes GUARDED_BY(fd_lock); /* of event queues, in all */
    int fd_lastkqfile GUARDED_BY(fd_lock);
    int fd_lastfile GUARDED_BY(fd_lock); /* the highest that is not empty; -1: none */
    volatile unsigned fd_refcnt;
    unsigned long fd_knhashmask GUARDED_BY(fd_lock);
    unsigned fd_freefile GUARDED_BY(fd_lock);       /* all below are in use */
    unsigned fd_closing WRITES_GUARDED_BY(fd_lock); /* closes that wait for users */
    bool fd_exclose; /* some descriptor may have to be closed at exec */
    struct {
        unsigned dt_nfiles;
        fdtab *dt_link;
        fdfile *dt_ff[NDFILE];
    } fd_dtbuiltin;
    std::uint32_t fd_dhimap[1];
    std::uint32_t fd_dlomap[NDLOWORDS];
};

extern "C" {
void fd_sys_init();

/*
 * The file of a descriptor of the current thread, or null. Whoever gets one gives it back with
 * fd_putfile() or fd_close(), once.
 */
file *fd_getfile(unsigned fd);
void fd_putfile(unsigned fd);
int fd_getvnode(unsigned fd, file **);         /* EBADF, EINVAL */
int fd_getsock(unsigned fd, struct socket **); /* EBADF, ENOTSOCK */
int fd_getsock1(unsigned fd, struct socket **, file **);
void fd_putvnode(unsigned fd);
void fd_putsock(unsigned fd);
/* From any process that cannot exit meanwhile, for closef(). */
file *fd_getfile2(proc *, unsigned fd);
bool fd_isused(filedesc *, unsigned fd);

/* Close a descriptor that was looked up. EBADF: somebody else was faster. */
int fd_close(unsigned fd);

/*
 * A close waits until nobody uses its descriptor, which may be the current thread's: then that may
 * not sleep on. Other programs that have the same file open have nothing to do with it.
 */
bool fd_waits_for_users();

/* Reserve the lowest free number from `want` on. ENOSPC: fd_tryexpand(), and again. EMFILE. */
int fd_alloc(proc *, int want, int *fd);
void fd_tryexpand(proc *);
/* A number and a new file, for fd_affix() when the file is open, else fd_abort(). */
int fd_allocfile(file **, int *fd);
void fd_affix(proc *, file *, unsigned fd);
void fd_abort(proc *, file *, unsigned fd);

int fd_dup(file *, int minimum, int *fd, bool exclose);
int fd_dup2(file *, unsigned fd, int flags);
bool fd_within_limits(unsigned fd); /* the process's soft one, and the system's */
void fd_set_exclose(lwp *, unsigned fd, bool);

/* Tables. A new process gets a new one, a copy of the current process's, or that one itself. */
filedesc *fd_init(filedesc *);
filedesc *fd_copy();
void fd_share(proc *);
void fd_hold(lwp *);
void fd_free(); /* the current thread's hold; the last one closes everything */
void fd_closeexec();
void fd_fork(proc *parent, proc *child, int flags); /* one of the three, by the FORK_ flags */
void fd_lwp_exit(lwp *);                            /* fd_free() */

/*
 * A device's open may leave a descriptor in place of a device: EMOVEFD says that the new
 * file stands there, EDUPFD that it is to be duplicated; `l_dupfd` has the number.
 */
int fd_clone(file *, unsigned fd, int flags, const fileops *, void *data);
int fd_dupopen(int old, bool moveit, int flags, int *fd);
int fd_refuse_clone(int error);             /* EOPNOTSUPP, for callers who take no descriptor */
extern const struct cdevsw filedesc_cdevsw; /* the device /dev/fd */
int filedescopen(dev_t, int flags, int mode, lwp *);

/*
 * Before a process claims something of an open file, a lock or a message queue's signal: from then
 * on each descriptor that it closes may take such a claim away.
 */
void fd_will_claim(proc *);

/* Take off what event queues have hung on a descriptor. */
void knote_fdclose(unsigned fd);

extern filedesc filedesc0; /* the kernel's */
}

/*
 * The file of a descriptor while nobody but the current thread has the table, or null. It need not
 * be given back: who could close the descriptor is busy with it.
 */
inline file *fd_find_own(const filedesc *table, unsigned fd)
{
    const fdtab *dt = table->fd_dt;
    const unsigned in_table = fd < dt->dt_nfiles;
    /* Never 0, as the current thread holds it: so it is 1, and the table has the descriptor. */
    if (table->fd_refcnt != in_table || !dt->dt_ff[fd])
        return nullptr;
    return dt->dt_ff[fd]->ff_file;
}

/* The open file of a descriptor of the current thread, for a scope. Null: there is none. */
class fd_guard
{
public:
    explicit fd_guard(unsigned fd) : fd_guard(fd, fd_getfile(fd)) {}
    fd_guard(unsigned fd, file *found) : fd_(fd), file_(found) {} /* looked up before */
    ~fd_guard()
    {
        if (file_)
            fd_putfile(fd_);
    }
    fd_guard(const fd_guard &) = delete;
    fd_guard &operator=(const fd_guard &) = delete;

    operator file *() const { return file_; }
    file *operator->() const { return file_; }

    file *keep() { return std::exchange(file_, nullptr); } /* the caller gives it back */
    int close() { return keep() ? fd_close(fd_) : EBADF; }
    void put()
    {
        keep();
        fd_putfile(fd_);
    }

private:
    unsigned fd_;
    file *file_;
};

/*
 * A file in the making, with the descriptor that it will have. Both are given back at the end of
 * the scope, unless publish() has let the process see them.
 */
class new_file
{
public:
    new_file() = default;
    ~new_file();
    new_file(const new_file &) = delete;
    new_file &operator=(const new_file &) = delete;

    int allocate() { return fd_allocfile(&file_, &fd_); } /* ENFILE, EMFILE */
    void set_exclose(bool exclose) { fd_set_exclose(curlwp, fd_, exclose); }
    int publish(); /* returns the descriptor */
    int descriptor() const { return fd_; }
    file *operator->() const { return file_; }

private:
    file *file_ = nullptr;
    int fd_ = -1;
};
