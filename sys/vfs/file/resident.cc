#include "vfs/file/resident.h"

#include "abi/resource.h"
#include "io/descriptor/file.h"
#include "io/descriptor/syscalls.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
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
    return (pg != nullptr) && move_resident<Write>(pg, at, buffer, length);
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

/* At the file's position. False: not, or not all of it. */
template <bool Write, class Arguments>
static inline bool move_data(const file *fp, uvm_object *pages, const Arguments *args,
                             std::size_t length)
{
    /* Read again behind the lock: that is cheaper than to save a register for each. */
    const auto at = [fp] { return std::uint32_t(fp->f_offset); };
    const auto buffer = [args] { return args->buf.template as<void>(); };

    if ((at() & PAGE_MASK) + length > PAGE_SIZE)
        return move_pages<Write>(pages, at(), buffer(), length);
    const rw_write_guard guard(*pages->vmobjlock);
    return move_in_page<Write>(pages, at(), buffer(), length);
}

/* How much of a call's data the file has at its position; 0: that is not for here. */
template <bool Write>
static inline std::size_t length_there(const file *fp, const vnode *vp, std::size_t wanted)
{
    /* Most files are short enough for offsets of one word. */
    if (std::uint64_t(fp->f_offset | vp->v_size) >> 32)
        return 0;
    const std::uint32_t at = std::uint32_t(fp->f_offset), size = std::uint32_t(vp->v_size);
    if (at >= size || (Write && wanted > size - at))
        return 0;
    return min(wanted, std::size_t{size - at});
}

static bool may_write(const file *fp, vnode_impl *vp, std::size_t length)
{
    const std::uint32_t at = std::uint32_t(fp->f_offset), end = at + length;
    return end <= curproc()->p_limit->pl_rlimit[RLIMIT_FSIZE].rlim_cur &&
           vp->vi_resident->vro_overwrite(vp, at, end);
}

/* False: nothing was moved, or not all of it. */
template <bool Write, class Arguments>
static inline bool move(file *fp, const Arguments *args, register_t *result)
{
    constexpr std::uint32_t news = Write ? NOTE_WRITE | NOTE_EXTEND : int{NOTE_READ};
    vnode_impl *vp = VNODE_TO_VIMPL(static_cast<vnode *>(fp->f_data));
    if ((fp->f_flag & SPECIAL<Write>) | (vp->v_klist->vk_interest & news))
        return false;
    const short_transaction transaction(vp->v_mount);
    if (!transaction)
        return false;
    const rw_write_guard guard(vp->vi_lock);
    if (!vp->vi_resident)
        return false;
    const std::size_t length = length_there<Write>(fp, vp, args->nbyte);
    if (length == 0 || (Write && !may_write(fp, vp, length)) ||
                             !move_data<Write>(fp, &vp->v_uobj, args, length))
        return false;
    if constexpr (!Write) {
        if (!(*vp->vi_due & VNODE_ACCESSED))
            vp->vi_resident->vro_accessed(vp);
        vp->vi_reads_matter = !(*vp->vi_due & VNODE_ACCESSED);
    }
    fp->f_offset = std::uint32_t(fp->f_offset) + length;
    *result = length;
    return true;
}

/*
 * What most reads want is in one page of a file that nobody is busy with. The thread keeps the
 * processor until it sleeps, so it is enough to see that the locks are free and no file system is
 * suspended: nobody will notice that it takes part in neither.
 */
static inline bool read_at_once(file *fp, const sys_read_args *args, register_t *result)
{
    const std::size_t length = args->nbyte;
    const std::uint32_t at = std::uint32_t(fp->f_offset), last = at + length - 1;
    if ((at & PAGE_MASK) + length > PAGE_SIZE)
        return false;
    const vnode_impl *vp = VNODE_TO_VIMPL(static_cast<const vnode *>(fp->f_data));
    const bool beyond_end = last >= std::uint32_t(vp->v_size);
    if (std::uint32_t(fp->f_offset >> 32) | (fp->f_flag & SPECIAL<false>) |
                             vp->vi_reads_matter | vp->vi_lock.rw_owner | fstrans_suspended_count |
                             beyond_end)
        return false;
    const vm_page *pg = find_resident_now(&vp->v_uobj, at);
    if (!pg || !move_resident<false>(pg, at, args->buf, length))
        return false;
    const std::size_t moved = args->nbyte;
    fp->f_offset = std::uint32_t(fp->f_offset) + moved;
    *result = moved;
    return true;
}

[[gnu::noinline]] static int read_locked(file *fp, const sys_read_args *args, register_t *result)
{
    return move<false>(fp, args, result) ? 0 : read_own(fp, args, result);
}

int vn_read_own(file *fp, const sys_read_args *args, register_t *result)
{
    return read_at_once(fp, args, result) ? 0 : read_locked(fp, args, result);
}

int vn_write_own(file *fp, const sys_write_args *args, register_t *result)
{
    return move<true>(fp, args, result) ? 0 : write_own(fp, args, result);
}
