/*
 * Transactions of file systems. Whatever works in a file system does so between fstrans_start()
 * and fstrans_done(); locking a vnode and having a mount busy include that. Suspending a file
 * system waits until everybody has left, and keeps others out until it resumes.
 *
 * So nobody in a transaction waits for something that a user controls, such as a terminal, a FIFO
 * or a stopped thread, and whoever has a file system suspended does not either.
 *
 * They nest. Entering a file system that is not suspended takes no lock: each thread keeps its
 * own records (`l_fstrans`), and the state is read under passive serialisation.
 */
#pragma once

struct buf;
struct lwp;
struct mount;

enum fstrans_state : int {
    FSTRANS_NORMAL = 0,
    FSTRANS_SUSPENDED = 1,
    FSTRANS_SUSPENDING = 2, /* lazy transactions may still begin */
};

extern "C" {
void fstrans_init();
void fstrans_start(mount *);       /* waits while it is suspended */
int fstrans_start_nowait(mount *); /* EBUSY */
/* For paging, which others in the file system may wait for: it begins until they have left. */
void fstrans_start_lazy(mount *);
int fstrans_start_lazy_nowait(mount *); /* EBUSY */
void fstrans_done(mount *);
bool fstrans_held(mount *);
bool fstrans_is_owner(mount *);
bool fstrans_has_inside(const lwp *); /* in whatever mount; it may have left meanwhile */
int fstrans_setstate(mount *, fstrans_state);
fstrans_state fstrans_getstate(mount *);

int fstrans_mount(mount *);
void fstrans_unmount(mount *);
void fstrans_lwp_dtor(lwp *);
void fstrans_dump(int full); /* on the console; for the debugger's `call` */

/*
 * EWOULDBLOCK, EINTR, ERESTART; EBUSY: somebody in it waits for a server; EOPNOTSUPP and ENOENT: it
 * cannot be suspended, or is gone.
 */
int vfs_suspend(mount *, int nowait);
int vfs_suspend_surely(mount *); /* no signal ends the wait */
void vfs_resume(mount *);
bool vfs_suspends(); /* does the caller have any suspended? */

/* Called before a block that a snapshot may want is overwritten. */
int fscow_establish(mount *, int (*)(void *, buf *, bool data_valid), void *);
int fscow_disestablish(mount *, int (*)(void *, buf *, bool), void *);
int fscow_run(buf *, bool data_valid);
}

/* A transaction that ends with its scope, at the latest. */
class fstrans_guard
{
public:
    fstrans_guard() = default;
    explicit fstrans_guard(mount *mp) { start(mp); }
    ~fstrans_guard() { done(); }
    fstrans_guard(const fstrans_guard &) = delete;
    fstrans_guard &operator=(const fstrans_guard &) = delete;

    explicit operator bool() const { return mount_ != nullptr; }
    void start(mount *mp)
    {
        fstrans_start(mp);
        mount_ = mp;
    }
    int start_nowait(mount *mp) /* EBUSY */
    {
        const int error = fstrans_start_nowait(mp);
        mount_ = error ? nullptr : mp;
        return error;
    }
    void start_lazy(mount *mp)
    {
        fstrans_start_lazy(mp);
        mount_ = mp;
    }
    void start_lazy_nowait(mount *mp) { mount_ = fstrans_start_lazy_nowait(mp) ? nullptr : mp; }
    void done()
    {
        if (mount *mp = mount_) {
            mount_ = nullptr;
            fstrans_done(mp);
        }
    }

private:
    mount *mount_ = nullptr;
};
