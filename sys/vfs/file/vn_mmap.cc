/* Files in memory: what a program may map of them, and programs that run from them. */
#include "abi/errno.h"
#include "abi/mman.h"
#include "abi/stat.h"
#include "kern/base/assert.h"
#include "kern/cpu/count.h"
#include "kern/thread/lwp.h"
#include "uvm/map/map.h"
#include "uvm/pager/device.h"
#include "vfs/file/vnops.h"
#include "vfs/mount/mount.h"
#include "vfs/veriexec/veriexec.h"
#include "vfs/vnode/spec.h"
#include <limits>

// Adds `flags`, and counts the vnode's pages as executable ones the first time VI_EXECMAP comes.
// Both locks are needed: the object's keeps the page count still, the interlock covers `v_iflag`.
static void set_executable(vnode *vp, int flags) REQUIRES(vp->v_uobj.vmobjlock, vp->v_interlock)
{
    // A file that was mapped for execution and is now run as a program has its pages counted
    // already; they must not count twice.
    if (!(vp->v_iflag & VI_EXECMAP))
        cpu_count(CPU_COUNT_EXECPAGES, vp->v_uobj.uo_npages);
    vp->v_iflag |= flags;
}

void vn_markexec(vnode *vp)
{
    // Looked at without a lock, to save the two below. If two threads get past this, the second
    // finds the flag in set_executable() and counts nothing.
    if (vp->v_iflag & VI_EXECMAP)
        return;
    rw_write_guard object_guard(*vp->v_uobj.vmobjlock);
    mutex_guard guard(*vp->v_interlock);
    set_executable(vp, VI_EXECMAP);
}

// Marks the file as a running program. It and vn_writechk() exclude each other: a file open for
// writing cannot be run, and one that runs cannot be opened for writing. Zero also if it was
// marked before.
int vn_marktext(vnode *vp)
{
    constexpr int program = VI_TEXT | VI_EXECMAP;
    if ((vp->v_iflag & program) == program)
        return 0;
    rw_write_guard object_guard(*vp->v_uobj.vmobjlock);
    mutex_guard guard(*vp->v_interlock);
    // vn_open_found() raises the count under the same interlock, so no writer comes in between
    // this test and the flag.
    if (vp->v_writecount != 0) {
        KASSERT((vp->v_iflag & VI_TEXT) == 0);
        return ETXTBSY;
    }
    set_executable(vp, program);
    return 0;
}

/* Everything that the file's state and flags allow. */
static int find_maxprot(file *fp, vnode *vp, int prot, bool shared, int *maxprot)
{
    // Even a mapping for writing alone needs a file open for reading.
    if (!(fp->f_flag & FREAD)) /* processors show what they let a program write */
        return EACCES;
    *maxprot = VM_PROT_READ | VM_PROT_EXECUTE;
    if (!shared) {
        *maxprot |= VM_PROT_WRITE;
        return 0;
    }
    // Without a file open for writing, a shared mapping may exist but never become writable:
    // `maxprot` stays without VM_PROT_WRITE, and only a request to write now fails.
    if (!(fp->f_flag & FWRITE))
        return prot & VM_PROT_WRITE ? EACCES : 0;

    vattr va;
    vn_lock(vp, LK_SHARED | LK_RETRY);
    const int error = VOP_GETATTR(vp, &va, curlwp->l_cred);
    VOP_UNLOCK(vp);
    if (error)
        return error;
    // Append-only counts here too, because a store into a mapping can change any byte, not just
    // add at the end.
    constexpr std::uint32_t unchangeable =
        SF_SNAPSHOT | SF_IMMUTABLE | SF_APPEND | UF_IMMUTABLE | UF_APPEND;
    if (!(va.va_flags & unchangeable))
        *maxprot |= VM_PROT_WRITE;
    else if (prot & VM_PROT_WRITE)
        return EPERM;
    return 0;
}

/* With all that the file allows, or else as much of it as the device does. */
static int map_device(vnode *vp, off_t offset, std::size_t size, bool shared, uvm_object **object,
                      int *maxprot)
{
    const int allowed = shared ? *maxprot : *maxprot & ~VM_PROT_WRITE;
    // Goes down through all subsets of what is allowed until the device takes one. With read (1)
    // and execute (4) allowed, that is 5, then 4, then 1; zero ends it.
    for (int prot = allowed; prot > 0; prot = (prot - 1) & allowed) {
        *object = udv_attach(spec_node_dev(vp), prot, offset, size);
        if (*object) {
            *maxprot = prot;
            return 0;
        }
    }
    return EINVAL;
}

/* From here on the vnode keeps track of its mappings. */
static void note_mapping(vnode *vp, bool writable)
{
    // Nothing to do if all that this mapping adds is noted already, which spares most calls the
    // exclusive lock.
    if (vp->v_vflag & VV_MAPPED && (!writable || vp->v_iflag & VI_WRMAP))
        return;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    vp->v_vflag |= VV_MAPPED;
    if (writable) {
        // `v_vflag` needs just the vnode's lock, but `v_iflag` has the interlock, and VI_WRMAP the
        // object's lock as well.
        rw_write_guard object_guard(*vp->v_uobj.vmobjlock);
        mutex_guard guard(*vp->v_interlock);
        vp->v_iflag |= VI_WRMAP;
    }
    VOP_UNLOCK(vp);
}

// Finds the memory object for a mapping and the most that mprotect() may ever allow of it. All
// that can refuse comes before a reference is taken, so no error leaves one behind. For a file the
// caller gets a reference to the vnode along with the object.
int vn_mmap(file *fp, off_t *offset, std::size_t size, int prot, int *flags, int *advice,
            uvm_object **object, int *maxprot)
{
    vnode *vp = static_cast<vnode *>(fp->f_data);
    lwp *l = curlwp;
    KASSERT(size > 0);
    if (vp->v_type != VREG && vp->v_type != VCHR && vp->v_type != VBLK)
        return ENODEV;
    const bool device = vp->v_type == VCHR;
    if (!device && *offset < 0)
        return EINVAL;
    // Subtracted, not added, so that the test itself cannot overflow. An offset 4095 below the
    // largest with a size of 8192 is refused.
    if (!device && *offset > std::numeric_limits<off_t>::max() - off_t(size))
        return EOVERFLOW;
    if (device && spec_node_dev(vp) == zerodev) {
        *object = nullptr;
        *maxprot = VM_PROT_ALL;
        return 0;
    }
    if (!(*flags & (MAP_SHARED | MAP_PRIVATE)))
        *flags |= device ? MAP_SHARED : MAP_PRIVATE;
    // A device's memory is not copied, so a private mapping of it becomes a shared one. The caller
    // sees that in `flags`.
    if (device)
        *flags = (*flags & ~MAP_PRIVATE) | MAP_SHARED;
    const bool shared = *flags & MAP_SHARED;

    if (int error = find_maxprot(fp, vp, prot, shared, maxprot))
        return error;
    if (prot & VM_PROT_EXECUTE && vp->v_mount->mnt_flag & MNT_NOEXEC)
        return EACCES;
    /* Before there is anything to give back. */
    bool unchanged;
    // A file that fails here can still be mapped as data, but then it loses execution for good, or
    // a later mprotect() would get round the check.
    if (veriexec_verify(l, vp, "(mmap)", VERIEXEC_INDIRECT, &unchanged)) {
        if (prot & VM_PROT_EXECUTE)
            return EPERM;
        *maxprot &= ~VM_PROT_EXECUTE;
    }

    if (device) {
        if (int error = map_device(vp, *offset, size, shared, object, maxprot))
            return error;
        *advice = UVM_ADVICE_RANDOM;
    } else {
        /* Only what reaches the file counts, now or after another mprotect(). */
        const int writable = shared ? *maxprot & VM_PROT_WRITE : 0;
        if (int error = VOP_MMAP(vp, (prot & ~VM_PROT_WRITE) | writable, curlwp->l_cred))
            return error;
        vref(vp);
        *object = &vp->v_uobj;
        if (prot & VM_PROT_EXECUTE)
            vn_markexec(vp);
    }
    // What the mapping might be allowed later counts, not `prot`: nobody comes by here again when
    // mprotect() adds writing.
    note_mapping(vp, shared && *maxprot & VM_PROT_WRITE);
    return 0;
}
