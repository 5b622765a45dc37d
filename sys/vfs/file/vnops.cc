/*
 * Turns the calls on an open file into operations of its vnode's file system, with the vnode
 * locked around each and the file's offset kept in step. Reads and writes are cut into parts by
 * vn_move() or vn_move_long(); every part locks, finds its place, transfers and unlocks, so that
 * others get the file in between. An offset that moves is covered by the exclusive vnode lock, but
 * for listing directories by the file's own lock. Long appends hold their turn through
 * `vi_appender`, and writes lost earlier are reported through vn_hear(). Users inside the kernel,
 * who have a vnode but no open file, come in by functions such as vn_rdwr().
 */
#include "vfs/file/vnops.h"

#include "abi/errno.h"
#include "abi/ioctl.h"
#include "abi/signal.h"
#include "abi/stat.h"
#include "abi/ttycom.h"
#include "kern/auth/cred.h"
#include "kern/base/assert.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/signal/in_sleep.h"
#include "kern/signal/signal.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/rounding.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pager/pager.h"
#include "uvm/uio.h"
#include "vfs/file/move.h"
#include "vfs/file/resident.h"
#include "vfs/file/union_directory.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/losses.h"
#include "vfs/vnode/vnode_impl.h"
#include "vfs/vnode/vnode_lock.h"
#include <limits>
#include <span>
#include <utility>

// With LK_RETRY the lock is given even for a vnode that has died meanwhile, so its callers do not
// look at the result.
static constexpr int EXCLUSIVE = LK_EXCLUSIVE | LK_RETRY;
static constexpr int SHARED = LK_SHARED | LK_RETRY;

static vnode *vnode_of(const file *fp)
{
    return static_cast<vnode *>(fp->f_data);
}

/* Directories are read with their lock shared, so that their offsets have the file's lock. */
static off_t offset_of(file *fp, const off_t *offset, int flags)
{
    // An offset outside the file is the caller's own. One that is to be updated is covered by the
    // exclusive vnode lock, which the caller has.
    if (offset != &fp->f_offset || flags & FOF_UPDATE_OFFSET || vnode_of(fp)->v_type != VDIR)
        return *offset;
    mutex_guard guard(fp->f_lock);
    return *offset;
}

// What reading and writing take over alike from the file's flags and its advice.
static int common_ioflags(const file *fp)
{
    int ioflag = fp->f_advice & IO_ADV_MASK;
    if (fp->f_flag & FNONBLOCK)
        ioflag |= IO_NDELAY;
    if (fp->f_flag & FALTIO)
        ioflag |= IO_ALTSEMANTICS;
    if (fp->f_flag & FDIRECT)
        ioflag |= IO_DIRECT;
    return ioflag;
}

/* What has no end, like a device, may wrap around. */
static void advance_offset(off_t *offset, std::size_t moved)
{
    *offset = off_t(std::uint64_t(*offset) + moved);
}

/* Where the next part of a request begins, with the file locked. */
static off_t start_of_part(file *fp, const off_t *offset, int flags, std::size_t moved)
{
    // An offset that is updated has moved with the parts before, while a fixed one stays at the
    // start of the request. At a fixed offset of 1000, after 65536 bytes, the next part begins at
    // 66536.
    off_t start = offset_of(fp, offset, flags);
    if (!(flags & FOF_UPDATE_OFFSET))
        advance_offset(&start, moved);
    return start;
}

// Just above the limit is long; a request of exactly VN_LONGEST_PART still goes through vn_move().
static bool is_long(const vnode *vp, const uio *uio)
{
    return uio->uio_resid > VN_LONGEST_PART && (vp->v_type == VREG || vp->v_type == VBLK);
}

// Gives the turn to a thread, or with null ends it. Those who sleep in lock_to_append() are woken
// and look again.
static void set_appender(vnode *vp, lwp *l)
{
    mutex_guard guard(*vp->v_interlock);
    VNODE_TO_VIMPL(vp)->vi_appender = l;
    cv_broadcast(&vp->v_cv);
}

/* EINTR: the thread was killed while somebody else added much. */
static int lock_to_append(vnode *vp)
{
    // Returns 0 with the vnode locked exclusively, or EINTR without the lock. The turn is looked
    // at only once the lock is held; after a wait all begins anew, as another appender may have
    // been quicker.
    const vnode_impl *vip = VNODE_TO_VIMPL(vp);
    for (;;) {
        vn_lock(vp, EXCLUSIVE);
        if (!vip->vi_appender || vip->vi_appender == curlwp)
            return 0;
        VOP_UNLOCK(vp);
        mutex_guard guard(*vp->v_interlock);
        // Asked again under the interlock, because the turn may have ended since the vnode was
        // unlocked. set_appender() needs the same interlock, so its wakeup cannot be missed.
        while (vip->vi_appender)
            if (!cv_wait_unless_killed(&vp->v_cv, vp->v_interlock))
                return EINTR;
    }
}

static int vn_read(file *fp, off_t *offset, uio *uio, kauth_cred *cred, int flags)
{
    vnode *vp = vnode_of(fp);
    int ioflag = common_ioflags(fp);
    // A read is synchronous only if the file was opened with both flags.
    if ((fp->f_flag & (FFSYNC | FRSYNC)) == (FFSYNC | FRSYNC))
        ioflag |= IO_SYNC;
    // Only a read that moves the file's offset needs the lock for itself. Reads at a given offset
    // share it and run side by side.
    const bool moves = offset == &fp->f_offset && flags & FOF_UPDATE_OFFSET;
    std::size_t moved = 0;
    off_t next = 0;
    const auto read_part = [=, &moved, &next](::uio *part) {
        vnode_lock_guard guard(vp, moves ? LK_EXCLUSIVE : LK_SHARED);
        part->uio_offset = start_of_part(fp, offset, flags, moved);
        // `next` means something only after a first part. Stopping here makes the read a short
        // one, instead of joining bytes from two places of the file.
        if (moved > 0 && part->uio_offset != next)
            return 0; /* somebody else has read on from there */
        const std::size_t count = part->uio_resid;
        const int error = VOP_READ(vp, part, ioflag, cred);
        moved += count - part->uio_resid;
        next = part->uio_offset;
        // Counted by what was moved, also on an error, so that the offset agrees with the bytes
        // the program got.
        if (flags & FOF_UPDATE_OFFSET)
            advance_offset(offset, count - part->uio_resid);
        return error;
    };
    return is_long(vp, uio) ? vn_move_long(uio, read_part) : vn_move(uio, in_parts::yes, read_part);
}

/*
 * Whoever goes through a long file waits for what he wrote a quarter of a megabyte ago, while
 * others can have the file: who cuts it waits for all that is on its way, and memory is needed for
 * other things, too.
 */
static void keep_pace(vnode *vp, off_t from, off_t to)
{
    constexpr int transfers = 4; /* each is counted twice */
    constexpr off_t piece = MAXPHYS, ahead = transfers * piece;
    // The numbers differ in a bit worth a piece or more just when they lie in different pieces.
    // With pieces of 64K, a write from 300K to 330K crosses 320K; less the 256K ahead that is 44K
    // and 74K, rounded down 0 and 64K, so the first piece is written. Within one piece nothing
    // happens.
    if ((from ^ to) >= piece && from >= ahead &&
        (read_unlocked(vp->v_numoutput) >= 2 * transfers || uvm_has_much_changed()))
        vn_write_pages(vp, FSYNC_LAZY, (from - ahead) & -piece, (to - ahead) & -piece);
}

/*
 * Whoever copies has his turn before he locks the file, which others can have meanwhile. As long as
 * he is in the file system, the vnode stays what it is.
 */
static void wait_for_room(vnode *vp, off_t from, std::size_t length)
{
    // `next` is the end of the last piece that the file has. With pieces of 64K and a size of 100K
    // it is 128K: 20K more fit and do not wait, 40K more do. An empty file counts as having its
    // first piece. The size is read without the lock and may be old, which only makes somebody
    // wait needlessly or not at all.
    const off_t size = vp->v_size, next = round_up(max(size, off_t{1}), off_t{MAXPHYS});
    if (vp->v_type != VREG || from > size || from + off_t(length) <= next)
        return;
    vn_lock(vp, LK_SHARED | LK_RETRY);
    // Entered while the vnode is still locked; the other way round, it could change between the
    // unlock and here.
    const fstrans_guard in_mount(vp->v_mount);
    const vnode_resident_ops *ops = VNODE_TO_VIMPL(vp)->vi_resident;
    VOP_UNLOCK(vp);
    if (ops)
        ops->vro_wait_for_room(vp, next, length);
}

// Writes the request part by part. A long append also keeps its turn between the parts, so that no
// other append lands in the middle of its data.
static int write_parts(file *fp, off_t *offset, uio *uio, kauth_cred *cred, int flags, int ioflag)
{
    vnode *vp = vnode_of(fp);
    std::size_t moved = 0;
    // Settled before the first part, since `uio_resid` shrinks as the request goes on.
    const bool is_long_append = ioflag & IO_APPEND && is_long(vp, uio);
    const auto write_part = [=, &moved](::uio *part) {
        const request_pieces pieces(part);
        uvm_let_others_first("vnwrite");
        // Before the lock, as waiting with it would keep everybody from the file. The place is
        // therefore a guess, and is found anew below.
        wait_for_room(vp, ioflag & IO_APPEND ? vp->v_size : start_of_part(fp, offset, flags, moved),
                      part->uio_resid);
        if (!(ioflag & IO_APPEND))
            vn_lock(vp, EXCLUSIVE);
        else if (int error = lock_to_append(vp))
            return error;
        // Valid only now, with the lock. For an append the file system goes by the file's size
        // instead.
        part->uio_offset = start_of_part(fp, offset, flags, moved);
        const std::size_t count = part->uio_resid;
        int error = enforce_rlimit_fsize(vp, part, ioflag);
        /* Of a little data, all is mostly there: it is simply tried. */
        if (error == 0 && (count <= PAGE_SIZE || vp->v_type != VREG || vn_has_pages(part)))
            error = VOP_WRITE(vp, part, ioflag, cred);
        // Nothing was moved for want of the program's pages: the part gets back the shape it had,
        // to be tried again.
        if (part->uio_missing > 0 && part->uio_resid == count)
            pieces.put_back(part);
        if (is_long_append) /* nobody waits for a program's pages */
            set_appender(vp, part->uio_missing > 0 ? nullptr : curlwp);
        moved += count - part->uio_resid;
        if (flags & FOF_UPDATE_OFFSET) {
            // An append ends where the file does, whatever the offset was: 100 bytes added to a
            // file of 5000 leave it at 5100, even if it was 0. An empty write leaves it alone.
            if (!(ioflag & IO_APPEND))
                advance_offset(offset, count - part->uio_resid);
            else if (count > 0)
                *offset = part->uio_offset;
        }
        // This unlocks the vnode itself and then waits for the disk, so the function must not go
        // on to the unlock below.
        if (ioflag & IO_NOLOG && error == 0 && part->uio_resid < count)
            return vn_unlock_and_settle(vp, FSYNC_WAIT | FSYNC_CACHE);
        VOP_UNLOCK(vp);
        // The range is what this part really wrote, counted back from where it ended.
        keep_pace(vp, part->uio_offset - off_t(count - part->uio_resid), part->uio_offset);
        return error;
    };
    if (!is_long(vp, uio))
        return vn_move(uio, in_parts::yes, write_part);
    if (!vn_has_addresses(uio))
        return EFAULT;
    {
        vnode_lock_guard guard(vp);
        // A long request is held against the limit as a whole first. Otherwise its first parts
        // would be written before a later one is refused.
        uio->uio_offset = start_of_part(fp, offset, flags, 0);
        if (int error = enforce_rlimit_fsize(vp, uio, ioflag))
            return error;
    }
    const int error = vn_move_long(uio, write_part);
    // The last part leaves the turn with this thread, as does one that failed. Without this, all
    // other appenders would sleep on. No lock is needed to ask, since only this thread puts itself
    // there.
    if (VNODE_TO_VIMPL(vp)->vi_appender == curlwp)
        set_appender(vp, nullptr);
    return error;
}

static int vn_write(file *fp, off_t *offset, uio *uio, kauth_cred *cred, int flags)
{
    vnode *vp = vnode_of(fp);
    int ioflag = common_ioflags(fp) | IO_UNIT;
    if (vp->v_type == VREG && fp->f_flag & FAPPEND)
        ioflag |= IO_APPEND;
    if (fp->f_flag & FFSYNC || (vp->v_mount && vp->v_mount->mnt_flag & MNT_SYNCHRONOUS))
        ioflag |= IO_SYNC;
    else if (fp->f_flag & FDSYNC)
        ioflag |= IO_DSYNC;
    if (ioflag & IO_SYNC && vp->v_type == VREG)
        ioflag |= IO_NOLOG; /* that comes when the file is unlocked */

    // The vnode has lost data since this file was last told. The writer learns of it before
    // anything new is written.
    if (fp->f_heard != VNODE_TO_VIMPL(vp)->vi_losses) {
        /* The server may refuse more of what was written before. Who hears of it hears of all. */
        const int failed = is_on_server(vp) ? vn_fsync(vp, cred, FSYNC_WAIT) : 0;
        if (int error = vn_hear(fp, failed))
            return error;
    }
    const std::size_t wanted = uio->uio_resid;
    int error = write_parts(fp, offset, uio, cred, flags, ioflag);
    /* What a full disk has taken stays, and the next call will hear of the rest. */
    if (error == ENOSPC && uio->uio_resid < wanted && !is_on_server(vp))
        error = 0;
    // A synchronous write has waited for the disk, so losses of its own are known by now and
    // belong to this call.
    return ioflag & IO_SYNC ? vn_hear(fp, error) : error;
}

int vn_fsync_file(file *fp, int flags, off_t from, off_t to)
{
    return vn_hear(fp, vn_fsync(vnode_of(fp), fp->f_cred, flags, from, to));
}

// Refuses a write that would end beyond the process's limit for file sizes, and sends SIGXFSZ. The
// vnode is locked exclusively, or the size could grow after the test.
int enforce_rlimit_fsize(vnode *vp, uio *uio, int ioflag)
{
    if (uio->uio_rw != UIO_WRITE || vp->v_type != VREG)
        return 0;
    KASSERT(VOP_ISLOCKED(vp) == LK_EXCLUSIVE);
    const off_t start = ioflag & IO_APPEND ? vp->v_size : uio->uio_offset;
    proc *p = curlwp->l_proc;
    const std::uint64_t limit = p->p_limit->pl_rlimit[RLIMIT_FSIZE].rlim_cur;
    // All or nothing: with a limit of 1048576, 1000 bytes at 1048000 would end at 1049000, and
    // none of them is written. Ending exactly at the limit is allowed.
    if (std::uint64_t(start) + uio->uio_resid <= limit)
        return 0;
    if (limit == RLIM_INFINITY)
        return EFBIG; /* no file can be so large */
    /* What the worker writes was asked for by others, and it takes no signals. */
    const bool is_worker = curlwp->l_prflag & LPR_WORKER;
    mutex_guard guard(proc_lock);
    if (is_worker)
        psignal(p, SIGXFSZ);
    else
        psignal_thread(curlwp, SIGXFSZ);
    return EFBIG;
}

// Reads or writes for the kernel itself. With IO_NODELOCKED the caller has the vnode locked
// already. Who passes no `rest` cannot learn of a short transfer, so for him it is the error EIO.
int vn_rdwr(const vn_transfer &transfer, std::size_t *rest, lwp *l)
{
    const auto &[direction, vp, base, length, offset, segment, ioflag, cred] = transfer;
    const bool lock = !(ioflag & IO_NODELOCKED);
    buffer_uio uio(direction, base, length, offset);
    if (segment == UIO_USERSPACE) {
        // A program's page may be missing and have to come from this very file, which must not
        // happen while the caller holds its lock.
        KASSERT(lock);
        uio.uio_vmspace = proc_of(l)->p_vmspace;
    }
    int error = vn_move(&uio, in_parts::yes, [&transfer, lock](::uio *part) {
        if (lock)
            vn_lock(transfer.vp, transfer.rw == UIO_READ ? SHARED : EXCLUSIVE);
        int error = enforce_rlimit_fsize(transfer.vp, part, transfer.flags);
        if (error == 0)
            error = transfer.rw == UIO_READ
                        ? VOP_READ(transfer.vp, part, transfer.flags, transfer.cred)
                        : VOP_WRITE(transfer.vp, part, transfer.flags, transfer.cred);
        if (lock)
            VOP_UNLOCK(transfer.vp);
        return error;
    });
    if (rest)
        *rest = uio.uio_resid;
    else if (uio.uio_resid > 0 && error == 0)
        error = EIO;
    return error;
}

/* With the file's lock. Others than the root of a union mount have nothing below. */
static vnode *listed_directory(file *fp)
{
    vnode *vp = vnode_of(fp);
    return vp->v_mount->mnt_flag & MNT_UNION ? vn_listed_directory(fp) : vp;
}

/* With the directory locked. Nothing, if another thread has got the list to the one below it. */
static int read_entries(file *fp, vnode *vp, uio *uio, off_t **cookies, int *ncookies)
{
    // The file's lock is held only to fetch the offset and to store it, not while the file system
    // reads. So after the read it is asked again whether the list is still in this directory.
    const std::size_t count = uio->uio_resid;
    int eof;
    {
        mutex_guard guard(fp->f_lock);
        if (listed_directory(fp) != vp)
            return 0;
        // To the file system, both mean the beginning of this directory.
        uio->uio_offset = fp->f_offset == VN_START_BELOW ? 0 : fp->f_offset;
    }
    int error = VOP_READDIR(vp, uio, fp->f_cred, &eof, cookies, ncookies);
    /* The call returns what there is already, and the next one gets the rest. */
    if (uio->uio_missing > 0 && uio->uio_resid < count)
        error = uio->uio_missing = 0;
    mutex_guard guard(fp->f_lock);
    // A zero is not stored: it would stand for the start of the whole list, and send the next call
    // back to the uppermost directory.
    if (listed_directory(fp) == vp && uio->uio_offset != 0)
        fp->f_offset = uio->uio_offset;
    return error;
}

// Lists a directory, and those below it in a union mount. Zero with `*done` at 0 is the end of all
// of them. Each turn of the loop asks one directory; only if it gives nothing does the next one
// come.
int vn_readdir(file *fp, char *buffer, uio_seg seg, unsigned count, int *done, lwp *l,
               off_t **cookies, int *ncookies)
{
    count = min(count, 65536u);
    for (;;) {
        vnode *vp = vnode_of(fp);
        if (vp->v_type != VDIR)
            return EINVAL;
        if (vp->v_mount->mnt_flag & MNT_UNION) {
            mutex_guard guard(fp->f_lock);
            vp = vn_listed_directory(fp);
        }
        buffer_uio uio(UIO_READ, buffer, count, 0);
        if (seg == UIO_USERSPACE) {
            KASSERT(l == curlwp);
            uio.uio_vmspace = l->l_proc->p_vmspace;
        }
        // In one go, because the cookies are those of a single VOP_READDIR().
        int error = vn_move(&uio, in_parts::no, [=](::uio *part) {
            vnode_lock_guard guard(vp, LK_SHARED);
            return read_entries(fp, vp, part, cookies, ncookies);
        });
        if (error)
            return error;
        *done = count - uio.uio_resid;
        if (*done > 0)
            return 0;

        bool goes_on;
        // Nothing came: either this directory is at its end, or another thread has moved the list
        // already. In that case it stays where that thread put it, and the next turn lists from
        // there.
        if ((error = vn_go_below(fp, vp, l, &goes_on)) || !goes_on)
            return error;
    }
}

// Translates the attributes for stat(). The caller has the vnode locked, as vn_statfile() does.
int vn_stat(vnode *vp, struct stat *sb)
{
    vattr va;
    if (int error = VOP_GETATTR(vp, &va, curlwp->l_cred))
        return error;
    // A type beyond the table, or one that has no file mode in it, cannot be shown to a program.
    if (unsigned(va.va_type) >= std::size(vttoif_tab) || !VTTOIF(va.va_type))
        return EBADF;
    /* Every field, in their order: that is quicker than clearing the record first. */
    sb->st_dev = va.va_fsid;
    sb->st_mode = va.va_mode | VTTOIF(va.va_type);
    // Padding is set like the rest, or a program would see what the kernel's memory held there
    // before.
    sb->st_zero = 0;
    sb->st_ino = va.va_fileid;
    sb->st_nlink = va.va_nlink;
    sb->st_uid = va.va_uid;
    sb->st_gid = va.va_gid;
    sb->st_nil = 0;
    sb->st_rdev = va.va_rdev;
    sb->st_atim = va.va_atime;
    sb->st_mtim = va.va_mtime;
    sb->st_ctim = va.va_ctime;
    sb->st_birthtim = va.va_birthtime;
    sb->st_size = va.va_size;
    // In units of 512 bytes, whatever the block size: 8192 bytes are 16.
    sb->st_blocks = va.va_bytes / 512;
    sb->st_blksize = va.va_blocksize;
    sb->st_flags = va.va_flags;
    sb->st_gen = 0;
    for (std::uint32_t &spare : sb->st_spare)
        spare = 0;
    return 0;
}

static int vn_statfile(file *fp, struct stat *sb)
{
    vnode_lock_guard guard(vnode_of(fp));
    return vn_stat(vnode_of(fp), sb);
}

/* Past either end of the numbers there is only the last one. */
static off_t add_saturated(off_t from, off_t delta)
{
    off_t sum;
    // A sum can only overflow if both have the same sign, so that of `delta` tells at which end.
    // Going on from 10 by the largest number gives the largest number.
    if (!__builtin_add_overflow(from, delta, &sum))
        return sum;
    return delta > 0 ? std::numeric_limits<off_t>::max() : std::numeric_limits<off_t>::min();
}

// Seeks without the vnode's lock when this is the file's only reference, so that no other thread
// can use the offset. False means that nothing was changed and vn_seek() has to do it.
bool vn_seek_own(file *fp, off_t delta, int whence, off_t *offset)
{
    if (fp->f_type != DTYPE_VNODE || fp->f_count != 1 || vnode_of(fp)->v_type == VFIFO ||
        whence == SEEK_END)
        return false;
    const off_t to = whence == SEEK_CUR ? add_saturated(fp->f_offset, delta) : delta;
    if (to < 0)
        return false; /* the file system decides */
    fp->f_offset = *offset = to;
    return true;
}

static int vn_seek(file *fp, off_t delta, int whence, off_t *newoffset, int flags)
{
    vnode *vp = vnode_of(fp);
    if (vp->v_type == VFIFO)
        return ESPIPE;
    if (whence == SEEK_SET && delta >= 0 && !newoffset)
        return 0; /* one transfer may begin there, and the file's offset stays */
    // As in vn_read(), the exclusive lock is for changing the file's offset; only asking for a new
    // place shares it.
    vnode_lock_guard guard(vp, flags & FOF_UPDATE_OFFSET ? LK_EXCLUSIVE : LK_SHARED);
    const off_t old = offset_of(fp, &fp->f_offset, flags);
    off_t offset;
    switch (whence) {
    case SEEK_SET:
        offset = delta;
        break;
    case SEEK_CUR:
        offset = add_saturated(old, delta);
        break;
    case SEEK_END: {
        vattr va;
        if (int error = VOP_GETATTR(vp, &va, fp->f_cred))
            return error;
        constexpr off_t largest = std::numeric_limits<off_t>::max();
        // The size is unsigned and may be beyond what an offset can hold. It is cut to the largest
        // one before anything is added.
        offset = va.va_size > std::uint64_t(largest) ? largest : add_saturated(va.va_size, delta);
        break;
    }
    default:
        return EINVAL;
    }
    // The file system may refuse the place, for instance a negative one. Neither offset is stored
    // before it has agreed.
    if (int error = VOP_SEEK(vp, old, offset, fp->f_cred))
        return error;
    if (newoffset)
        *newoffset = offset;
    if (flags & FOF_UPDATE_OFFSET)
        fp->f_offset = offset;
    return 0;
}

// For FIONREAD, which has room for an int: with 5 GB left the answer is 2147483647.
static int bytes_left(file *fp, int *left)
{
    vnode *vp = vnode_of(fp);
    vnode_lock_guard guard(vp, LK_SHARED);
    vattr va;
    if (int error = VOP_GETATTR(vp, &va, curlwp->l_cred))
        return error;
    const off_t bytes = va.va_size - offset_of(fp, &fp->f_offset, 0);
    *left = int(min(bytes, off_t{std::numeric_limits<int>::max()}));
    return 0;
}

/* Where a block of the file is on its device. */
template <class Block>
static int map_block(file *fp, Block *block)
{
    if (*block < 0)
        return EINVAL;
    vnode_lock_guard guard(vnode_of(fp), LK_SHARED);
    daddr_t on_device;
    const int error = VOP_BMAP(vnode_of(fp), *block, nullptr, &on_device, nullptr);
    *block = Block(on_device);
    return error;
}

// The requests that are answered alike for all file systems. EPASSTHROUGH says that it is none of
// these, and vn_ioctl() then asks the file system.
static int vn_ioctl_file(file *fp, unsigned long command, void *data)
{
    switch (command) {
    case FIONREAD:
        return bytes_left(fp, static_cast<int *>(data));
    case FIONWRITE:
    case FIONSPACE:
        *static_cast<int *>(data) = 0;
        return 0;
    case FIOGETBMAP:
        return map_block(fp, static_cast<daddr_t *>(data));
    case OFIOGETBMAP:
        return map_block(fp, static_cast<std::int32_t *>(data));
    // Accepted with nothing to do: common_ioflags() takes FNONBLOCK from the file at each
    // transfer.
    case FIONBIO:
    case FIOASYNC:
        return 0;
    default:
        return EPASSTHROUGH;
    }
}

static int vn_ioctl(file *fp, unsigned long command, void *data)
{
    vnode *vp = vnode_of(fp);
    switch (vp->v_type) {
    case VREG:
    case VDIR:
        if (int error = vn_ioctl_file(fp, command, data); error != EPASSTHROUGH)
            return error;
        [[fallthrough]];
    case VBLK:
    case VCHR:
    case VFIFO:
        break;
    default:
        return EPASSTHROUGH;
    }
    const int error = VOP_IOCTL(vp, command, data, fp->f_flag, curlwp->l_cred);
    // The terminal has become the session's, which keeps a reference of its own to the vnode. The
    // one before is released only after `proc_lock`, because letting go of a vnode may sleep.
    if (error == 0 && command == TIOCSCTTY) {
        vref(vp);
        mutex_enter(&proc_lock);
        vnode *old = std::exchange(curlwp->l_proc->p_pgrp->pg_session->s_ttyvp, vp);
        mutex_exit(&proc_lock);
        if (old)
            vrele(old);
    }
    return error;
}

static int vn_fcntl(file *fp, unsigned command, void *data)
{
    return VOP_FCNTL(vnode_of(fp), command, data, fp->f_flag, curlwp->l_cred);
}

static int vn_poll(file *fp, int events)
{
    return VOP_POLL(vnode_of(fp), events);
}

static int vn_kqfilter(file *fp, knote *kn)
{
    return VOP_KQFILTER(vnode_of(fp), kn);
}

static int vn_closefile(file *fp)
{
    // Must come first: the entries are found by the file's address, which may stand for another
    // file once this one is closed.
    if (vnode_of(fp)->v_type == VDIR)
        vn_forget_passed(fp);
    return vn_close_file(fp);
}

// The two calls at the top try the short way for data in memory; what they cannot serve goes
// through vn_read() and vn_write().
constinit const fileops vnops = {
    .fo_name = "vn",
    .fo_read_call = vn_read_call,
    .fo_write_call = vn_write_call,
    .fo_read = vn_read,
    .fo_write = vn_write,
    .fo_ioctl = vn_ioctl,
    .fo_fcntl = vn_fcntl,
    .fo_poll = vn_poll,
    .fo_stat = vn_statfile,
    .fo_close = vn_closefile,
    .fo_kqfilter = vn_kqfilter,
    .fo_restart = fnullop_restart,
    .fo_mmap = vn_mmap,
    .fo_seek = vn_seek,
};

// Reads an extended attribute for the kernel, with no credentials to check. `length` goes in as
// the size of the buffer and comes back as the bytes filled; on an error it stays.
int vn_extattr_get(vnode *vp, int ioflag, int attrnamespace, const char *name, std::size_t *length,
                   char *buffer, lwp *)
{
    buffer_uio uio(UIO_READ, buffer, *length, 0);
    if (!(ioflag & IO_NODELOCKED))
        vn_lock(vp, EXCLUSIVE);
    const int error = VOP_GETEXTATTR(vp, attrnamespace, name, &uio, nullptr, NOCRED);
    if (!(ioflag & IO_NODELOCKED))
        VOP_UNLOCK(vp);
    if (error == 0)
        *length -= uio.uio_resid;
    return error;
}

int vn_extattr_set(vnode *vp, int ioflag, int attrnamespace, const char *name, std::size_t length,
                   const char *buffer, lwp *)
{
    // The cast is harmless, as a write only reads from the buffer.
    buffer_uio uio(UIO_WRITE, const_cast<char *>(buffer), length, 0);
    if (!(ioflag & IO_NODELOCKED))
        vn_lock(vp, EXCLUSIVE);
    const int error = VOP_SETEXTATTR(vp, attrnamespace, name, &uio, NOCRED);
    if (!(ioflag & IO_NODELOCKED))
        VOP_UNLOCK(vp);
    return error;
}

int vn_extattr_rm(vnode *vp, int ioflag, int attrnamespace, const char *name, lwp *)
{
    if (!(ioflag & IO_NODELOCKED))
        vn_lock(vp, EXCLUSIVE);
    int error = VOP_DELETEEXTATTR(vp, attrnamespace, name, NOCRED);
    // A file system without an operation for deleting takes a set without data as the wish to
    // remove the attribute.
    if (error == EOPNOTSUPP)
        error = VOP_SETEXTATTR(vp, attrnamespace, name, nullptr, NOCRED);
    if (!(ioflag & IO_NODELOCKED))
        VOP_UNLOCK(vp);
    return error;
}

/* What the notes of a vnode want to know, taken together. */
static void update_interest(vnode *vp)
{
    // Made anew from all notes, because one that leaves may share its events with others. If one
    // wants deletes and writes and another only writes, writes must remain when the first goes. A
    // read filter depends on the file's size, so it counts as interest in writes and attributes.
    std::uint32_t interest = 0;
    for (knote &kn : vp->v_klist->vk_klist) {
        if (kn.kn_kevent.filter == EVFILT_READ)
            interest |= NOTE_WRITE | NOTE_ATTRIB;
        else if (kn.kn_kevent.filter == EVFILT_VNODE)
            interest |= kn.kn_sfflags;
    }
    vp->v_klist->vk_interest = interest;
}

// The list and its summary change under one hold of the interlock, so that nobody sees a note
// whose events are not in `vk_interest`.
int vn_knote_attach(vnode *vp, knote *kn)
{
    KASSERT(kn->kn_hook == vp);
    KASSERT(vp->v_klist == &VNODE_TO_VIMPL(vp)->vi_klist);
    mutex_guard guard(*vp->v_interlock);
    const int error = klist_insert(&vp->v_klist->vk_klist, kn);
    update_interest(vp);
    return error;
}

// Counterpart of vn_knote_attach(), under the same interlock. Events that only this note wanted
// are no longer asked for afterwards.
void vn_knote_detach(vnode *vp, knote *kn)
{
    KASSERT(kn->kn_hook == vp);
    mutex_guard guard(*vp->v_interlock);
    klist_remove(&vp->v_klist->vk_klist, kn);
    update_interest(vp);
}
