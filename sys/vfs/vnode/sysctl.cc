/* vfs.generic.fstypes, kern.vnode, and what kern.file2 says of files. */
#include "kern/sysctl/sysctl.h"
#include "abi/errno.h"
#include "abi/fileinfo.h"
#include "kern/alloc/vmem.h"
#include "kern/process/proc.h"
#include "kern/sysctl/records.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/pager/buf.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/vfs_impl.h"
#include "vfs/vnode/vnode_impl.h"

// Gives the names as one string with spaces between them. For "ffs" and "memfs" the size asked for
// beforehand is 4 + 6 = 10; the copies are "ffs" at 0 and " memfs" at 3, and the length reported
// is 9, without the final NUL.
int sysctl_vfs_generic_fstypes(const sysctl_request *r, const sysctlnode *)
{
    if (r->newp)
        return EPERM;
    if (r->namelen != 0)
        return EINVAL;

    const tree_unlocked open;
    if (!r->oldp) {
        std::size_t needed = 0;
        vfs_each_type([&](vfsops *vfs) {
            needed += strlen(vfs->vfs_name) + 1;
            return true;
        });
        *r->oldlenp = needed;
        return 0;
    }
    /* Each name overwrites the end of the one before. */
    std::size_t done = 0;
    int error = 0;
    vfs_each_type([&](vfsops *vfs) {
        char text[32] = " ";
        char *name = done > 0 ? text + 1 : text;
        strlcpy(name, vfs->vfs_name, text + sizeof(text) - name);
        const std::size_t length = strlen(text);
        // A name that does not fit with its NUL ends the walk while error is still 0: the program
        // gets the shorter list. As done grows by less than was checked here, the subtraction
        // cannot wrap.
        if (*r->oldlenp - done < length + 1)
            return false;
        error = sysctl_copyout(r->l, text, r->oldp + done, length + 1);
        done += error ? 0 : length;
        return error == 0;
    });
    *r->oldlenp = done;
    return error;
}

int sysctl_kern_maxvnodes(const sysctl_request *r, const sysctlnode *node)
{
    constexpr vsize_t cost = 2048; /* of a vnode, with what file systems keep for it */
    int wanted = desiredvnodes, error;
    // False when there is no new value to set; error then has the result of the call.
    if (!sysctl_new_int(r, node, &wanted, &error))
        return error;
    if (wanted < 1)
        return EINVAL;
    const vsize_t memory = vmem_size(kmem_arena, VMEM_ALLOC | VMEM_FREE);
    const int old = desiredvnodes;
    // Too large a wish is cut down, not refused: if calc_cache_size allows 64 MB, the limit is
    // 32768 vnodes.
    desiredvnodes = min(wanted, int(calc_cache_size(memory, 75, 75) / cost));

    const tree_unlocked open;
    // If the vnodes cannot be drained, the old limit returns and vfs_reinit is not reached.
    if (int error = vfs_drainvnodes()) {
        desiredvnodes = old;
        return error;
    }
    vfs_reinit();
    return 0;
}

/* As programs get it: the address, and the front part of the record. */
struct vnode_record {
    std::uint32_t address;
    char image[384];
};

// With expose the program gets the front of the vnode as it is, pointers included. Otherwise it
// gets a hash for the address, and zeros except for the fields kept below, which stay at their
// usual offsets.
static void describe_vnode(vnode *vp, bool expose, vnode_record *record)
{
    *record = {};
    const std::uint32_t address = reinterpret_cast<std::uintptr_t>(vp);
    if (expose) {
        record->address = address;
        memcpy(record->image, vp, sizeof(record->image));
        return;
    }
    hash_value(&record->address, sizeof(record->address), &address, sizeof(address));
    /* Of the record, what is no address: sizes, counts, flags and type, which may be old. */
    auto keep = [&](const auto &field) UNCHECKED_LOCKS {
        // A field that does not lie wholly within the image is left out: four bytes at offset 380
        // are kept, at 382 they are not.
        const std::size_t offset =
            reinterpret_cast<std::uintptr_t>(&field) - reinterpret_cast<std::uintptr_t>(vp);
        if (offset + sizeof(field) <= sizeof(record->image))
            memcpy(record->image + offset,
                   const_cast<const void *>(static_cast<const volatile void *>(&field)),
                   sizeof(field));
    };
    keep(vp->v_size);
    keep(vp->v_writesize);
    keep(vp->v_iflag);
    keep(vp->v_vflag);
    keep(vp->v_uflag);
    keep(vp->v_usecount);
    keep(vp->v_numoutput);
    keep(vp->v_writecount);
    keep(vp->v_holdcnt);
    keep(vp->v_type);
    keep(vp->v_tag);
}

/* The mount is not busy while this waits for the program. ENOMEM: there is room for some only. */
static int list_vnodes(mount *mp, bool expose, std::size_t *room, sysctl_records *records)
{
    int error = 0;
    // A mount that cannot be made busy is passed over without an error, so that the list goes on
    // with the next.
    if (vfs_busy(mp))
        return 0;
    vnode_walk vnodes(mp);
    while (vnode *vp = vnodes.next()) {
        // Looked at only once there is another vnode, so that a buffer with exactly enough room
        // does not yield ENOMEM.
        const bool fits = *room > 0;
        if (fits)
            describe_vnode(vp, expose, static_cast<vnode_record *>(records->add()));
        vrele(vp);
        if (!fits) {
            error = ENOMEM;
            break;
        }
        --*room;
        if (!records->is_full())
            continue;
        vfs_unbusy(mp);
        // If only vfs_busy fails, error is 0 and the rest of this mount is skipped. Either way the
        // mount is not busy here, so vfs_unbusy below must not be reached.
        if ((error = records->copy_out()) || vfs_busy(mp))
            return error;
    }
    vfs_unbusy(mp);
    return error;
}

int sysctl_kern_vnode(const sysctl_request *r, const sysctlnode *)
{
    constexpr std::size_t size = sizeof(vnode_record);

    if (r->namelen != 0)
        return EOPNOTSUPP;
    if (r->newp)
        return EPERM;
    // The ten extra records leave room for vnodes that appear before the next call: 500 vnodes
    // give 510 * 388 = 197880 bytes.
    if (!r->oldp) {
        *r->oldlenp = (numvnodes + 10) * size;
        return 0;
    }

    const bool expose = !r->l || get_expose_address(r->l->l_proc);
    std::size_t room = *r->oldlenp / size;
    int error = 0;

    const tree_unlocked open;
    sysctl_records records(r->l, size, size, r->oldp);
    mount_walk mounts;
    // After an error no further mount is fetched, since nobody would release it.
    while (mount *mp = error ? nullptr : mounts.step()) {
        error = list_vnodes(mp, expose, &room, &records);
        vfs_rele(mp);
    }
    // Records still waiting are copied out even after ENOMEM, so the program has all that fitted;
    // a failure to copy them replaces the earlier error.
    if (int late_error = records.copy_out())
        error = late_error;
    *r->oldlenp = records.end().address() - r->oldp.address();
    return error;
}

void vn_describe(const vnode *vp, bool expose, kinfo_file *info)
{
    // Equal pointers give equal results with or without expose, so programs can still compare
    // them.
    auto address = [expose](const void *p) {
        std::uint64_t value = reinterpret_cast<std::uintptr_t>(p), hashed = value;
        if (!expose)
            hash_value(&hashed, sizeof(hashed), &value, sizeof(value));
        return hashed;
    };
    info->ki_vun = address(vp->v_mountedhere);
    info->ki_vsize = vp->v_size;
    info->ki_vtype = vp->v_type;
    info->ki_vtag = vp->v_tag;
    info->ki_vdata = address(vp->v_data);
}
