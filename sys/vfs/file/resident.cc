#include "vfs/file/resident.h"

#include "abi/resource.h"
#include "io/descriptor/file.h"
#include "io/descriptor/syscalls.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/sync/rwlock_free.h"
#include "uvm/page/lend.h"
#include "uvm/pager/pager.h"
#include "uvm/pager/resident.h"
#include "vfs/mount/fstrans_record.h"
#include "vfs/vnode/vnode_impl.h"

/* Longer calls give way to other threads now and then. */
static constexpr std::size_t LONGEST = MAXPHYS;

/* Open in a way that makes the file system do more. */
template <bool Write>
static constexpr unsigned SPECIAL = Write ? FFSYNC | FDSYNC | FDIRECT | FAPPEND : FRSYNC | FDIRECT;

template <bool Write>
static inline bool move_in_page(uvm_object *pages, std::uint32_t at, user_ptr<void> buffer,
                                std::size_t length)
{
    vm_page *pg = find_resident<Write>(pages, at);
    return pg && move_resident<Write>(pg, at, buffer, length);
}

template <bool Write>
[[gnu::noinline]] static bool move_pages(uvm_object *pages, std::uint32_t at, user_ptr<void> buffer,
                                         std::size_t length)
{
    if (length > LONGEST)
        return false;
    if (!Write && ((at | buffer.address()) & PAGE_MASK) == 0) {
        const vsize_t lent = uvm_lend(pages, at, buffer, length);
        buffer = buffer.as<char>() + lent;
        at += lent;
        length -= lent;
    }
    const rw_write_guard guard(*pages->vmobjlock);
    while (length > 0) {
        const vsize_t piece = length_in_page(at, length);
        if (!move_in_page<Write>(pages, at, buffer, piece))
            return false;
        buffer = buffer.as<char>() + piece;
        at += piece;
        length -= piece;
    }
    return true;
}

template <bool Write>
static inline bool move_data(uvm_object *pages, std::uint32_t at, user_ptr<void> buffer,
                             std::size_t length)
{
    if ((at & PAGE_MASK) + length > PAGE_SIZE)
        return move_pages<Write>(pages, at, buffer, length);
    const rw_write_guard guard(*pages->vmobjlock);
    return move_in_page<Write>(pages, at, buffer, length);
}

static bool may_write(vnode_impl *vp, std::uint32_t at, std::size_t length)
{
    const std::uint32_t end = at + length;
    return end <= curproc()->p_limit->pl_rlimit[RLIMIT_FSIZE].rlim_cur &&
           vp->vi_resident->vro_overwrite(vp, at, end);
}

/* With the vnode locked. False: nothing was moved, or not all of it. */
template <bool Write, class Arguments>
static inline bool move_locked(vnode_impl *vp, const Arguments *args, off_t *offset,
                               register_t *moved)
{
    /* Most files are short enough for offsets of one word. */
    const std::uint32_t *due = vp->vi_due;
    if (!due || std::uint64_t(*offset | vp->v_size) >> 32)
        return false;
    const std::uint32_t at = std::uint32_t(*offset), size = std::uint32_t(vp->v_size);
    const std::uint32_t there = at < size ? size - at : 0;
    const std::uint32_t length = Write ? args->nbyte : min(args->nbyte, there);
    if (Write && (length == 0 || length > there || !may_write(vp, at, length)))
        return false;
    if (!Write && !(*due & VNODE_ACCESSED) && args->nbyte > 0)
        vp->vi_resident->vro_accessed(vp);
    if (!move_data<Write>(&vp->v_uobj, at, args->buf.template as<void>(), length))
        return false;
    *offset = at + length;
    *moved = length;
    return true;
}

/*
 * Nothing is waited for but the pages' lock, which nobody sleeps with. So a read need not take part
 * in a transaction: whoever suspends the file system finds the vnode's lock free again.
 */
template <bool Write, class Arguments>
static inline bool move(file *fp, const Arguments *args, off_t *offset, register_t *moved)
{
    constexpr std::uint32_t news = Write ? NOTE_WRITE | NOTE_EXTEND : int{NOTE_READ};
    vnode_impl *vp = VNODE_TO_VIMPL(static_cast<vnode *>(fp->f_data));
    if ((fp->f_flag & SPECIAL<Write>) | (vp->v_klist->vk_interest & news) ||
        !rw_enter_free(&vp->vi_lock, RW_WRITER))
        return false;
    const bool done = move_locked<Write>(vp, args, offset, moved);
    rw_exit(&vp->vi_lock);
    return done;
}

int vn_read_call(file *fp, const sys_read_args *args, off_t *offset, register_t *moved)
{
    return move<false>(fp, args, offset, moved) ? 0 : file_read(fp, args, offset, moved);
}

/* But a write must not happen at all while it is suspended. */
int vn_write_call(file *fp, const sys_write_args *args, off_t *offset, register_t *moved)
{
    mount *mp = static_cast<vnode *>(fp->f_data)->v_mount;
    if (fstrans_try_enter(mp)) {
        const bool done = move<true>(fp, args, offset, moved);
        fstrans_done(mp);
        if (done)
            return 0;
    }
    return file_write(fp, args, offset, moved);
}
