/*
 * Serves reads and writes straight from file pages that are already in memory, and leaves the rest
 * to read_own() and write_own(). The entry points first ask is_ordinary(), which takes no locks;
 * if it agrees, move() looks again under the vnode's lock and copies page by page. When move()
 * returns 0, the general path does the whole call from the start, which works because f_offset
 * changes only after everything was copied.
 */
#include "kern/vfs/resident.h"

#include "abi/resource.h"
#include "kern/descriptor/file.h"
#include "kern/descriptor/syscalls.h"
#include "kern/process/limits.h"
#include "kern/process/proc.h"
#include "kern/vfs/mount/fstrans_record.h"
#include "kern/vfs/vnode_impl.h"
#include "uvm/pager/pager.h"
#include "uvm/pager/resident.h"

/* Longer calls give way to other threads now and then. */
static constexpr std::size_t LONGEST = MAXPHYS;

/* Open in a way that makes the file system do more. */
static constexpr unsigned SPECIAL = FFSYNC | FDSYNC | FRSYNC | FDIRECT;

template <bool Write>
static inline bool is_ordinary(const file *fp, std::size_t length)
{
    // The short way posts no events, so a vnode on which somebody waits for one of these goes the
    // long way.
    constexpr std::uint32_t news = Write ? NOTE_WRITE | NOTE_EXTEND : int{NOTE_READ};
    const vnode_impl *vp = VNODE_TO_VIMPL(static_cast<const vnode *>(fp->f_data));
    return vp->vi_resident && length <= LONGEST &&
           !(fp->f_flag & (Write ? SPECIAL | FAPPEND : SPECIAL)) &&
           !(vp->v_klist->vk_interest & news);
}

/* How much was moved; 0: nothing, or not all of it. */
template <bool Write>
static inline std::size_t move(file *fp, user_ptr<void> buffer, std::size_t length)
{
    vnode_impl *vp = VNODE_TO_VIMPL(static_cast<vnode *>(fp->f_data));
    const short_transaction transaction(vp->v_mount);
    if (!transaction)
        return 0;
    const rw_write_guard guard(vp->vi_lock);
    const vnode_resident_ops *ops = vp->vi_resident;
    if (!ops)
        return 0; /* the vnode lost its file while we waited */

    /* Most files are short enough for offsets of one word. */
    if (std::uint64_t(fp->f_offset | vp->v_size) >> 32)
        return 0;
    std::uint32_t at = std::uint32_t(fp->f_offset);
    const std::uint32_t size = std::uint32_t(vp->v_size);
    // A write has to lie within the present size, while a read is cut off there. With size 100 and
    // offset 90, a read of 20 moves 10 bytes, but a write of 20 goes the long way.
    if (at >= size || length == 0 || (Write && length > size - at))
        return 0;
    length = min(length, std::size_t{size - at});
    // Cannot overflow: the length is at most size - at by now.
    const std::uint32_t end = at + length;
    if (Write && (end > curproc()->p_limit->pl_rlimit[RLIMIT_FSIZE].rlim_cur ||
                  !ops->vro_overwrite(vp, at, end)))
        return 0;
    {
        const rw_write_guard object_guard(*vp->v_uobj.vmobjlock);
        do {
            const vsize_t piece = length_in_page(at, end - at);
            // A page that is not there or a failed copy gives up even midway. Pieces already moved
            // are simply moved again by the general path.
            char *data = find_resident<Write>(&vp->v_uobj, at);
            if (!data || !move_resident<Write>(data, buffer, piece))
                return 0;
            buffer = buffer.as<char>() + piece;
            at += piece;
        } while (at != end);
    }
    if (!Write)
        ops->vro_accessed(vp);
    fp->f_offset = end;
    return length;
}

[[gnu::noinline]] static int read_resident(file *fp, const sys_read_args *args, register_t *result)
{
    // A read at the end of the file yields 0 too and is answered by read_own().
    const std::size_t moved = move<false>(fp, args->buf, args->nbyte);
    if (__builtin_expect(moved == 0, 0))
        return read_own(fp, args, result);
    *result = moved;
    return 0;
}

[[gnu::noinline]] static int write_resident(file *fp, const sys_write_args *args,
                                            register_t *result)
{
    const std::size_t moved = move<true>(fp, args->buf.as<void>(), args->nbyte);
    if (__builtin_expect(moved == 0, 0))
        return write_own(fp, args, result);
    *result = moved;
    return 0;
}

/* What is out of the ordinary is sorted out before any register is saved. */
int vn_read_own(file *fp, const sys_read_args *args, register_t *result)
{
    return is_ordinary<false>(fp, args->nbyte) ? read_resident(fp, args, result)
                                               : read_own(fp, args, result);
}

int vn_write_own(file *fp, const sys_write_args *args, register_t *result)
{
    return is_ordinary<true>(fp, args->nbyte) ? write_resident(fp, args, result)
                                              : write_own(fp, args, result);
}
