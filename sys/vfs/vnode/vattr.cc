/*
 * Converts file types between vnodes, modes and directory entries, gives attribute records their
 * unset state, stamps files with the time, and reduces finer access rights to plain ones. Nothing
 * here keeps state between calls. The tables are indexed directly by a type or by the type bits of
 * a mode, so their order has to follow those values.
 */
#include "vfs/vnode/vattr.h"

#include "abi/dirent.h"
#include "abi/errno.h"
#include "abi/stat.h"
#include "kern/time/clock/timecounter.h"
#include "vfs/vnode/vfs_impl.h"
#include "vfs/vnode/vnode.h"
#include <initializer_list>

// The index is the mode shifted right by 12: a directory's 0040000 gives 4, and there stands VDIR.
constinit const vtype iftovt_tab[16] = {VNON, VFIFO, VCHR, VNON, VDIR,  VNON, VBLK, VNON,
                                        VREG, VNON,  VLNK, VNON, VSOCK, VNON, VNON, VNON};
constinit const mode_t vttoif_tab[9] = {0,       S_IFREG,  S_IFDIR, S_IFBLK, S_IFCHR,
                                        S_IFLNK, S_IFSOCK, S_IFIFO, 0};

void vattr_null(vattr *vap)
{
    /* Every field, in their order: that is quicker than clearing the record first. */
    vap->va_type = VNON;
    vap->va_mode = VNOVAL;
    vap->va_nlink = VNOVAL;
    vap->va_uid = VNOVAL;
    vap->va_gid = VNOVAL;
    vap->va_fsid = VNOVAL;
    vap->va_fileid = VNOVAL;
    vap->va_size = VNOVAL;
    vap->va_blocksize = VNOVAL;
    vap->va_atime = vap->va_mtime = vap->va_ctime = vap->va_birthtime = {VNOVAL, VNOVAL};
    vap->va_gen = VNOVAL;
    vap->va_flags = VNOVAL;
    vap->va_rdev = VNOVAL;
    vap->va_bytes = VNOVAL;
    vap->va_filerev = 0;
    // Not VNOVAL: all ones would set each flag, VA_EXCLUSIVE among them.
    vap->va_vaflags = 0;
    vap->va_spare = 0;
}

int vtype2dt(vtype type)
{
    static constexpr std::uint8_t types[] = {DT_UNKNOWN, DT_REG,  DT_DIR,  DT_BLK,    DT_CHR,
                                             DT_LNK,     DT_SOCK, DT_FIFO, DT_UNKNOWN};
    return types[type];
}

void vfs_timestamp(timespec *now)
{
    // 0 gives whole seconds, 1 the cheap time of the last clock tick, 2 microseconds, and other
    // values nanoseconds.
    switch (vfs_timestamp_precision) {
    case 0:
        *now = {time_second, 0};
        break;
    case 1:
        getnanotime(now);
        break;
    case 2: {
        timeval tv;
        microtime(&tv);
        *now = {tv.tv_sec, tv.tv_usec * 1000};
        break;
    }
    default:
        nanotime(now);
    }
}

int vfs_unixify_accmode(int *accmode)
{
    constexpr int administrative = VADMIN | VWRITE_ATTRIBUTES | VWRITE_ACL | VWRITE_OWNER;
    if (*accmode & VEXPLICIT_DENY) {
        *accmode = 0;
        return 0;
    }
    if (*accmode & (VDELETE | VDELETE_CHILD))
        return EPERM;
    // One or more of these become the single VADMIN: VREAD | VWRITE_ACL turns into VREAD | VADMIN.
    if (*accmode & administrative)
        *accmode = (*accmode & ~administrative) | VADMIN;
    *accmode &= ~(VREAD_ATTRIBUTES | VREAD_ACL | VSYNCHRONIZE);
    return 0;
}
