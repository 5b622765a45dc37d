/*
 * FIFOs: a pipe that is there from the first open of its vnode to the last close.
 *
 * Opens are counted for each side. While one side is missing, the pipe's reading end is marked
 * with PIPE_EOF, which the other side sees: without writers it is the end of the file, without
 * readers a broken pipe. The end stays until there is a writer again. But once it was read, who
 * opens waits for the next writer: in a loop that opens and reads, the last reader may still be
 * there.
 *
 * Whoever may sleep gives up the vnode's lock before. The file may then be taken away from the
 * vnode, so the vnode, calls and notes each count as a user, and the last one frees the pipe.
 */
#include "vfs/vnode/fifo.h"
#include "abi/errno.h"
#include "abi/ioctl.h"
#include "abi/pathconf.h"
#include "abi/siginfo.h"
#include "io/pipe/operations.h"
#include "io/pipe/pipe.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "miscfs/genfs/genfs.h"
#include "uvm/uio.h"

constinit vnodeop_t *fifo_vnodeop_p = nullptr;

namespace
{

/* All of it under the pipe's mutex. */
struct fifoinfo {
    // This end stands for the whole pipe: its mutex guards the structure, its buffer holds the
    // data, and its state has the PIPE_EOF of both directions. The writing end only serves as the
    // handle for writes.
    pipe *fi_reading;
    pipe *fi_writing;
    kcondvar fi_rcv; /* readers that open wait for a writer here */
    kcondvar fi_wcv; /* writers that open wait for a reader here */
    int fi_readers;
    int fi_writers;
    // One for the vnode, one for each call that has given up the vnode's lock, and one for each
    // attached note.
    int fi_users;
    bool fi_end_read; /* since the last writer went */
    bool fi_revoked;

    kmutex &lock() const RETURNS_LOCK(pipe_locks) { return *lock_of(fi_reading); }
    bool at_end() const REQUIRES(pipe_locks)
    {
        // Both conditions are needed. PIPE_EOF is also set when the last reader goes while writers
        // remain, and a first reader that opened without waiting has no writers but no PIPE_EOF
        // either.
        return fi_writers == 0 && fi_reading->pipe_state & PIPE_EOF;
    }
    bool readable() const REQUIRES(pipe_locks)
    {
        return fi_reading->pipe_buffer.cnt > 0 || at_end();
    }
};

} // namespace

static fifoinfo *info_of(const vnode *vp)
{
    return static_cast<fifoinfo *>(vp->v_fifoinfo);
}

static int create_fifo(vnode *vp)
{
    auto *fi = kmem_new<fifoinfo>();
    if (int error = pipe_create(&fi->fi_reading, &fi->fi_writing)) {
        kmem_delete(fi);
        return error;
    }
    cv_init(&fi->fi_rcv, "fiford");
    cv_init(&fi->fi_wcv, "fifowr");
    // This is the vnode's own reference, which the last close or fifo_revoke() drops. The vnode
    // gets the pointer only once everything is initialised.
    fi->fi_users = 1;
    vp->v_fifoinfo = fi;
    return 0;
}

// To be called while the vnode is still locked: after that, the vnode's reference may go at any
// moment, and the pointer with it.
static void hold_fifo(fifoinfo *fi)
{
    mutex_guard guard(fi->lock());
    fi->fi_users++;
}

static void release_fifo(fifoinfo *fi)
{
    {
        mutex_guard guard(fi->lock());
        // The mutex belongs to the pipe, so it must be left before the pipe is destroyed. Whoever
        // brings the count to 0 is the only user left and needs no lock for the rest.
        if (--fi->fi_users > 0)
            return;
    }
    pipe_destroy(fi->fi_reading, fi->fi_writing);
    cv_destroy(&fi->fi_rcv);
    cv_destroy(&fi->fi_wcv);
    kmem_delete(fi);
}

/* One side is gone. */
static void hang_up(fifoinfo *fi) REQUIRES(pipe_locks)
{
    pipe *end = fi->fi_reading;
    end->pipe_state |= PIPE_EOF;
    // This is a new end, which nobody has read yet. Readers and writers asleep in the pipe are
    // both woken, as the same routine serves for either side.
    fi->fi_end_read = false;
    cv_broadcast(&end->pipe_rcv);
    cv_broadcast(&end->pipe_wcv);
    pipeselwakeup(end, end, POLL_HUP);
}

void fifo_revoke(vnode *vp)
{
    fifoinfo *fi = info_of(vp);
    if (!fi)
        return;
    // Once the pointer is gone, a later close finds nothing to count down, which fits the counts
    // set to 0 below. Calls that sleep have their own references and find fi_revoked when they
    // wake.
    vp->v_fifoinfo = nullptr;
    {
        mutex_guard guard(fi->lock());
        fi->fi_revoked = true;
        fi->fi_readers = fi->fi_writers = 0;
        hang_up(fi);
        cv_broadcast(&fi->fi_rcv);
        cv_broadcast(&fi->fi_wcv);
    }
    release_fifo(fi);
}

/*
 * Sleep in an open until the other side is there. ENXIO: the file was revoked meanwhile. Whoever
 * has come by the time the vnode is locked again relies on this side: a signal does not end the
 * open then.
 */
template <class Condition>
static int wait_for_peer(vnode *vp, fifoinfo *fi, kcondvar *cv, Condition is_there)
{
    // The reference must be taken before the vnode is unlocked, or a revoke could free the pipe
    // under the sleeper.
    hold_fifo(fi);
    VOP_UNLOCK(vp);
    int error = 0;
    {
        mutex_guard guard(fi->lock());
        while (error == 0 && !fi->fi_revoked && !is_there())
            error = cv_wait_sig(cv, &fi->lock());
    }
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    {
        // The vnode's lock is taken before the mutex, never inside it, so the state has to be
        // judged anew here. A signal that ended the sleep is forgotten if the peer is there by
        // now. If the peer came and has already left, the error stays 0 and the open succeeds.
        mutex_guard guard(fi->lock());
        if (fi->fi_revoked)
            error = ENXIO;
        else if (is_there())
            error = 0;
    }
    release_fifo(fi);
    return error;
}

/* The first of a side ends what its absence has meant. */
static void join_fifo(fifoinfo *fi, int *count, kcondvar *others) REQUIRES(pipe_locks)
{
    // The count is tested before it grows: from 0 to 1 goes on, from 1 to 2 returns. So a second
    // reader that opens after the last writer went leaves PIPE_EOF as it is.
    if ((*count)++ > 0)
        return;
    fi->fi_reading->pipe_state &= ~PIPE_EOF;
    cv_broadcast(others);
}

static int fifo_open(vop_open_args *ap)
{
    vnode *vp = ap->a_vp;
    const int mode = ap->a_mode;
    if (!vp->v_fifoinfo)
        if (int error = create_fifo(vp))
            return error;
    fifoinfo *fi = info_of(vp);
    {
        // Both sides are counted before any waiting, so that two opens that wait for each other
        // can see one another. An open for reading and writing is its own peer and does not sleep.
        mutex_guard guard(fi->lock());
        if (mode & FREAD)
            join_fifo(fi, &fi->fi_readers, &fi->fi_wcv);
        if (mode & FWRITE)
            join_fifo(fi, &fi->fi_writers, &fi->fi_rcv);
    }

    int error = 0;
    // A writer may come, write 10 bytes and close before this thread runs again. Then fi_writers
    // is 0, but readable() holds and the end is unread, so the open succeeds and the bytes can
    // still be read. Testing only for writers would leave the reader asleep.
    if (mode & FREAD && !(mode & FNONBLOCK) && fi->fi_writers == 0)
        error = wait_for_peer(vp, fi, &fi->fi_rcv, [fi]() REQUIRES(pipe_locks) {
            return fi->fi_writers > 0 || (fi->readable() && !fi->fi_end_read);
        });
    if (error == 0 && mode & FWRITE && fi->fi_readers == 0)
        error = mode & FNONBLOCK
                    ? ENXIO
                    : wait_for_peer(vp, fi, &fi->fi_wcv, [fi] { return fi->fi_readers > 0; });
    // This side was counted above, so a failed open has to be undone like a successful one.
    if (error)
        VOP_CLOSE(vp, mode, ap->a_cred); /* which does nothing to a revoked file */
    return error;
}

static int fifo_close(vop_close_args *ap)
{
    fifoinfo *fi = info_of(ap->a_vp);
    if (!fi)
        return 0;
    bool last;
    {
        mutex_guard guard(fi->lock());
        if (ap->a_fflag & FREAD && --fi->fi_readers == 0)
            hang_up(fi);
        if (ap->a_fflag & FWRITE && --fi->fi_writers == 0)
            hang_up(fi);
        KASSERT(fi->fi_readers >= 0 && fi->fi_writers >= 0);
        // Decided under the mutex, acted on after it, because release_fifo() enters the mutex
        // itself. Data that nobody read go with the pipe, and the next open makes an empty one.
        last = fi->fi_readers == 0 && fi->fi_writers == 0;
    }
    if (last) {
        ap->a_vp->v_fifoinfo = nullptr;
        release_fifo(fi);
    }
    return 0;
}

/* The pipe's routines take an open file. */
static file as_file(pipe *end, int ioflag)
{
    file fp = {};
    fp.f_data = end;
    fp.f_flag = ioflag & IO_NDELAY ? unsigned{FNONBLOCK} : 0;
    return fp;
}

// Notes that the end was read: a read without error that moved nothing, at the end. It also turns
// EWOULDBLOCK into 0 bytes when there is no writer, so a reader that does not wait sees an end of
// file even before the first writer comes.
static int after_read(fifoinfo *fi, int error, bool moved, int ioflag)
{
    mutex_guard guard(fi->lock());
    if (error == 0 && !moved && fi->at_end())
        fi->fi_end_read = true;
    return error == EWOULDBLOCK && ioflag & IO_NDELAY && fi->fi_writers == 0 ? 0 : error;
}

static int fifo_read(vop_read_args *ap)
{
    vnode *vp = ap->a_vp;
    uio *uio = ap->a_uio;
    fifoinfo *fi = info_of(vp);
    if (uio->uio_rw != UIO_READ)
        panic("fifo_read mode");
    // Must return early: a request for 0 bytes moves nothing and would look to after_read() like a
    // read of the end.
    if (uio->uio_resid == 0)
        return 0;
    hold_fifo(fi);
    VOP_UNLOCK(vp);
    file fp = as_file(fi->fi_reading, ap->a_ioflag);
    const std::size_t wanted = uio->uio_resid;
    int error = pipe_read(&fp, nullptr, uio, ap->a_cred, 0);
    // With 100 bytes wanted and 40 left over, something was moved, and the end does not count as
    // read even if it has been reached.
    error = after_read(fi, error, uio->uio_resid != wanted, ap->a_ioflag);
    // The caller expects the vnode locked on return, even if the file was revoked meanwhile; hence
    // LK_RETRY. Only then may the reference go.
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    release_fifo(fi);
    return error;
}

static int fifo_write(vop_write_args *ap)
{
    vnode *vp = ap->a_vp;
    fifoinfo *fi = info_of(vp);
    if (ap->a_uio->uio_rw != UIO_WRITE)
        panic("fifo_write mode");
    hold_fifo(fi);
    VOP_UNLOCK(vp);
    file fp = as_file(fi->fi_writing, ap->a_ioflag);
    const int error = pipe_write(&fp, nullptr, ap->a_uio, ap->a_cred, 0);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    release_fifo(fi);
    return error;
}

static int fifo_ioctl(vop_ioctl_args *ap)
{
    const fifoinfo *fi = info_of(ap->a_vp);
    if (ap->a_command == FIONBIO || !fi)
        return 0; /* every call says for itself whether it waits */
    int error = 0;
    if (ap->a_fflag & FREAD) {
        file fp = as_file(fi->fi_reading, 0);
        error = pipe_ioctl(&fp, ap->a_command, ap->a_data);
    }
    // For a file open both ways, the writing end would put its own count over the answer of the
    // reading end, since both write to the same place.
    const bool answered = ap->a_command == FIONREAD && ap->a_fflag & FREAD;
    if (error == 0 && ap->a_fflag & FWRITE && !answered) {
        file fp = as_file(fi->fi_writing, 0);
        error = pipe_ioctl(&fp, ap->a_command, ap->a_data);
    }
    return error;
}

static int fifo_poll(vop_poll_args *ap)
{
    constexpr int input = POLLIN | POLLRDNORM, output = POLLOUT | POLLWRNORM;
    fifoinfo *fi = info_of(ap->a_vp);
    if (!fi)
        return 0;
    // Held from the look at the pipe to selrecord(), so that a change in between cannot be missed.
    mutex_guard guard(fi->lock());
    int ready = fi->readable() ? ap->a_events & input : 0;
    // At the end there is a hang-up and no output. Without readers, output counts as ready,
    // because a write then fails at once and does not block; otherwise a full PIPE_BUF must fit,
    // and one byte less is not enough.
    if (fi->at_end())
        ready |= POLLHUP;
    else if (fi->fi_readers == 0 || fi->fi_reading->pipe_buffer.space() >= PIPE_BUF)
        ready |= ap->a_events & output;
    if (!ready)
        selrecord(curlwp, &fi->fi_reading->pipe_sel);
    return ready;
}

static fifoinfo *watched(const knote *kn)
{
    return static_cast<fifoinfo *>(kn->kn_hook);
}

static void filt_fifodetach(knote *kn)
{
    fifoinfo *fi = watched(kn);
    {
        mutex_guard guard(fi->lock());
        selremove_knote(&fi->fi_reading->pipe_sel, kn);
    }
    // Drops the note's reference, after the mutex is left, because this may free the pipe and
    // enters the mutex itself.
    release_fifo(fi);
}

static int fill_note(knote *kn, std::int64_t data, bool ended, bool ready)
{
    kn->kn_kevent.data = data;
    // The mark is also taken back, since a FIFO that has ended goes on when the missing side opens
    // again.
    if (ended)
        knote_set_eof(kn, 0);
    else
        knote_clear_eof(kn);
    return ended || ready;
}

static int fifo_readable(knote *kn) REQUIRES(pipe_locks)
{
    const fifoinfo *fi = watched(kn);
    const unsigned count = fi->fi_reading->pipe_buffer.cnt;
    return fill_note(kn, count, fi->at_end() || fi->fi_revoked, count > 0);
}

static int fifo_writable(knote *kn) REQUIRES(pipe_locks)
{
    const fifoinfo *fi = watched(kn);
    const unsigned space = fi->fi_reading->pipe_buffer.space();
    return fill_note(kn, space, fi->fi_readers == 0 || fi->at_end(), space >= PIPE_BUF);
}

// The look at the pipe is fixed at compile time, which gives each filter a plain function of its
// own. It needs the mutex, which the guard sees to with the help of the hint.
template <int (*Look)(knote *)>
static int filt_fifo(knote *kn, long hint)
{
    const filter_guard guard(watched(kn)->lock(), hint);
    return Look(kn);
}

static constexpr filterops fiforead_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach = filt_fifodetach,
    .f_event = filt_fifo<fifo_readable>,
};

static constexpr filterops fifowrite_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach = filt_fifodetach,
    .f_event = filt_fifo<fifo_writable>,
};

static int fifo_kqfilter(vop_kqfilter_args *ap)
{
    knote *kn = ap->a_kn;
    fifoinfo *fi = info_of(ap->a_vp);
    const std::uint32_t filter = kn->kn_kevent.filter;
    if (!fi || (filter != EVFILT_READ && filter != EVFILT_WRITE))
        return EINVAL;
    mutex_guard guard(fi->lock());
    kn->kn_fop = filter == EVFILT_READ ? &fiforead_filtops : &fifowrite_filtops;
    kn->kn_hook = fi;
    if (int error = selrecord_knote(&fi->fi_reading->pipe_sel, kn))
        return error;
    // Counted directly, since hold_fifo() would enter the mutex already held here. A note that
    // could not be recorded has no reference.
    fi->fi_users++;
    return 0;
}

static int fifo_lookup(vop_lookup_args *ap)
{
    *ap->a_vpp = nullptr;
    return ENOTDIR;
}

static int fifo_bmap(vop_bmap_args *ap)
{
    // Each result is optional. There are no blocks to translate, so the vnode and the block number
    // come back unchanged, with nothing to read ahead.
    if (ap->a_vpp)
        *ap->a_vpp = ap->a_vp;
    if (ap->a_bnp)
        *ap->a_bnp = ap->a_bn;
    if (ap->a_runp)
        *ap->a_runp = 0;
    return 0;
}

static int fifo_print(vop_print_args *ap)
{
    // Read without the mutex: the numbers are for diagnosis and may be out of date.
    const fifoinfo *fi = info_of(ap->a_vp);
    if (ap->a_vp->v_tag == VT_NON)
        printf("tag VT_NON");
    printf(", fifo with %d readers and %d writers\n", fi ? fi->fi_readers : 0,
           fi ? fi->fi_writers : 0);
    return 0;
}

static int fifo_pathconf(vop_pathconf_args *ap)
{
    switch (ap->a_name) {
    case PC_LINK_MAX:
        *ap->a_retval = 32767;
        return 0;
    case PC_PIPE_BUF:
        *ap->a_retval = PIPE_BUF;
        return 0;
    case PC_CHOWN_RESTRICTED:
    case PC_SYNC_IO:
        *ap->a_retval = 1;
        return 0;
    default:
        return genfs_pathconf(ap);
    }
}

// Access and attributes answer EBADF, because only the file system in which the FIFO has its name
// knows them. It has to supply these itself.
static constinit const vnodeopv_entry_desc fifo_vnodeop_entries[] = {
    vop_default<vn_default_error>,
    vop<genfs_parsepath>,
    vop<fifo_lookup>,
    vop_with<vop_create_args, genfs_badop>,
    vop_with<vop_mknod_args, genfs_badop>,
    vop<fifo_open>,
    vop<fifo_close>,
    vop_with<vop_access_args, genfs_ebadf>,
    vop<genfs_accessx>,
    vop_with<vop_getattr_args, genfs_ebadf>,
    vop_with<vop_setattr_args, genfs_ebadf>,
    vop<fifo_read>,
    vop<fifo_write>,
    vop_with<vop_fallocate_args, genfs_eopnotsupp>,
    vop_with<vop_fdiscard_args, genfs_eopnotsupp>,
    vop<genfs_fcntl>,
    vop<fifo_ioctl>,
    vop<fifo_poll>,
    vop<fifo_kqfilter>,
    vop<genfs_revoke>,
    vop_with<vop_mmap_args, genfs_badop>,
    vop_with<vop_fsync_args, genfs_nullop>,
    vop_with<vop_seek_args, genfs_badop>,
    vop_with<vop_remove_args, genfs_badop>,
    vop_with<vop_link_args, genfs_badop>,
    vop_with<vop_rename_args, genfs_badop>,
    vop_with<vop_mkdir_args, genfs_badop>,
    vop_with<vop_rmdir_args, genfs_badop>,
    vop_with<vop_symlink_args, genfs_badop>,
    vop_with<vop_readdir_args, genfs_badop>,
    vop_with<vop_readlink_args, genfs_badop>,
    vop_with<vop_abortop_args, genfs_badop>,
    vop_with<vop_inactive_args, genfs_nullop>,
    vop_with<vop_reclaim_args, genfs_nullop>,
    vop<genfs_lock>,
    vop<genfs_unlock>,
    vop<fifo_bmap>,
    vop_with<vop_strategy_args, genfs_badop>,
    vop<fifo_print>,
    vop<genfs_islocked>,
    vop<fifo_pathconf>,
    vop_with<vop_advlock_args, genfs_einval>,
    vop_with<vop_bwrite_args, genfs_nullop>,
    vop<genfs_null_putpages>,
    {},
};
constinit const vnodeopv_desc fifo_vnodeop_opv_desc = {&fifo_vnodeop_p, fifo_vnodeop_entries};

// Passes on an operation without knowing which: each argument record begins with a pointer to its
// descriptor, whose offset picks the function from the table.
int vn_fifo_bypass(void *record)
{
    return fifo_vnodeop_p[(*static_cast<const vnodeop_desc **>(record))->vdesc_offset](record);
}
