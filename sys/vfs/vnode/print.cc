/*
 * Writes vnodes, buffers and mounts out as text, mostly through a print function that the caller
 * passes in. vprint_common() gives the fields that vnodes share; vprint() and printlockedvnodes()
 * add what the file system says through VOP_PRINT(), and vfs_vnode_print() adds the memory object
 * and, if asked, the buffers. Numbers become names by tables, and flag words by bit descriptions.
 * The lists of mounts and vnodes are followed without locks or references, so nothing may change
 * them meanwhile.
 */
#include "vfs/vnode/print.h"

#include "kern/base/printf.h"
#include "lib/libkern/snprintb.h"
#include "vfs/mount/walk.h"
#include "vfs/vnode/vnode_impl.h"

// Indexed by v_tag, so the order has to be that of the tags. Numbers without a name keep a place,
// such as VT_28 at index 28; without it all later names would shift.
static constinit const char *const vnode_tags[] = {
    "VT_NON",   "VT_UFS",     "VT_NFS",    "VT_MFS",    "VT_MSDOSFS", "VT_LFS",      "VT_LOFS",
    "VT_FDESC", "VT_PORTAL",  "VT_NULL",   "VT_UMAP",   "VT_KERNFS",  "VT_PROCFS",   "VT_AFS",
    "VT_ISOFS", "VT_UNION",   "VT_ADOSFS", "VT_EXT2FS", "VT_CODA",    "VT_FILECORE", "VT_NTFS",
    "VT_VFS",   "VT_OVERLAY", "VT_SMBFS",  "VT_PTYFS",  "VT_TMPFS",   "VT_UDF",      "VT_SYSVBFS",
    "VT_28",    "VT_HFS",     "VT_EFS",    "VT_ZFS",    "VT_32",      "VT_NILFS",    "VT_V7FS",
    "VT_35",    "VT_AUTOFS"};
static constinit const char *const vnode_types[] = {"VNON", "VREG",  "VDIR",  "VBLK", "VCHR",
                                                    "VLNK", "VSOCK", "VFIFO", "VBAD"};

static_assert(describes_all<decltype(VI_TEXT)>(VNODE_BITS) &&
              describes_all<decltype(VV_ROOT)>(VNODE_BITS));
static_assert(describes_all<decltype(IMNT_GONE)>(IMNT_BITS));

// A format for snprintb(): the first byte, octal 20, is the base 16 in which the value is printed.
// Then each name follows the number of its bit, counted from 1 and also in octal: \10 is bit 8,
// the mask 0x80, and \40 is bit 32.
static constexpr char mount_flags[] =
    "\20\1MNT_RDONLY\2MNT_SYNCHRONOUS\3MNT_NOEXEC\4MNT_NOSUID\5MNT_NODEV\6MNT_UNION\7MNT_ASYNC"
    "\10MNT_EXRDONLY\11MNT_EXPORTED\12MNT_DEFEXPORTED\13MNT_EXPORTANON"
    "\14MNT_EXKERB|MNT_POSIX1EACLS\15MNT_LOCAL\16MNT_QUOTA\17MNT_ROOTFS\20MNT_NOCOREDUMP"
    "\21MNT_UPDATE\22MNT_RELATIME\23MNT_RELOAD\24MNT_FORCE\25MNT_IGNORE\26MNT_NFS4ACLS"
    "\27MNT_GETARGS\30MNT_DISCARD\31MNT_EXTATTR\32MNT_LOG\33MNT_NOATIME\34MNT_EXNORESPORT"
    "\35MNT_EXPUBLIC\36MNT_SYMPERM\37MNT_NODEVMTIME\40MNT_SOFTDEP";

// The table's size is part of its type, so a longer table needs no change here. vnode_types has
// nine names, so 8 gives VBAD and 9 gives UNKNOWN. A negative number turns into a huge unsigned
// one and is caught by the same comparison.
template <std::size_t Size>
static const char *name_of(const char *const (&names)[Size], unsigned value)
{
    return value < Size ? names[value] : "UNKNOWN";
}

namespace
{

// Used as a temporary inside a call of print: the text lives until that whole statement ends, so a
// pointer to it must not be kept. The buffer is on the stack, and nothing has to be allocated;
// what does not fit is cut off.
struct flags_text {
    flags_text(const char *description, std::uint64_t value)
    {
        snprintb(text, sizeof(text), description, value);
    }
    char text[320];
};

} // namespace

void vprint_common(vnode *vp, const char *prefix, vfs_print_function *print) SYSTEM_STANDS_STILL
{
    const vnode_impl *vip = VNODE_TO_VIMPL(vp);
    // Three flag words are merged into one value, which can be read only as long as they use
    // different bits.
    print("vnode %p flags %s\n", vp,
          flags_text(VNODE_BITS, vp->v_iflag | vp->v_vflag | vp->v_uflag).text);
    print("%stag %s(%d) type %s(%d) mount %p typedata %p\n", prefix, name_of(vnode_tags, vp->v_tag),
          vp->v_tag, name_of(vnode_types, vp->v_type), vp->v_type, vp->v_mount, vp->v_mountedhere);
    print("%susecount %d writecount %d holdcount %d\n", prefix, vrefcnt(vp), vp->v_writecount,
          vp->v_holdcnt);
    print("%ssize %llx writesize %llx numoutput %d\n", prefix, vp->v_size, vp->v_writesize,
          vp->v_numoutput);
    print("%sdata %p lock %p\n", prefix, vp->v_data, &vip->vi_lock);
    // The line stays open for the bytes of the key; the newline comes with the print after the
    // loop.
    print("%sstate %s key(%p %zd)", prefix, vstate_name(vip->vi_state), vip->vi_key.vk_mount,
          vip->vi_key.vk_key_len);
    // The key is shown byte by byte, since its layout depends on the file system. An empty key
    // prints nothing.
    auto *key = static_cast<const std::uint8_t *>(vip->vi_key.vk_key);
    for (std::size_t i = 0; i < vip->vi_key.vk_key_len; i++)
        print(" %02x", key[i]);
    print("\n%slrulisthd %p\n", prefix, vip->vi_lrulisthd);
}

// VOP_PRINT() is given no print function, so this path always uses printf. vfs_vnode_print(),
// which has to honour its caller's function, calls vprint_common() directly.
static void print_with_data(vnode *vp)
{
    vprint_common(vp, "\t", printf);
    if (vp->v_data) {
        printf("\t");
        VOP_PRINT(vp);
    }
}

void vprint(const char *label, vnode *vp)
{
    if (label)
        printf("%s: ", label);
    print_with_data(vp);
}

/* Of all mounts, without locks. */
template <class Function>
static void each_vnode(Function function) SYSTEM_STANDS_STILL
{
    for (mount *mp = _mountlist_next(nullptr); mp; mp = _mountlist_next(mp))
        for (vnode &vp : mp->mnt_vnodelist)
            if (!vnis_marker(&vp))
                function(&vp);
}

void printlockedvnodes()
{
    printf("Locked vnodes\n");
    each_vnode([](vnode *vp) {
        if (VOP_ISLOCKED(vp))
            print_with_data(vp);
    });
}

// The second argument changes nothing here.
void vfs_buf_print(buf *bp, int, vfs_print_function *print)
{
    print("  vp %p lblkno 0x%llx blkno 0x%llx rawblkno 0x%llx dev 0x%x\n", bp->b_vp, bp->b_lblkno,
          bp->b_blkno, bp->b_rawblkno, unsigned(bp->b_dev));
    print("  error %d flags %s\n", bp->b_error,
          flags_text(BUFFER_BITS, bp->b_flags | bp->b_cflags | bp->b_oflags).text);
    // The casts make the arguments fit %lx, whatever the width of the fields.
    print("  bufsize 0x%lx bcount 0x%lx resid 0x%lx\n", long(bp->b_bufsize), long(bp->b_bcount),
          long(bp->b_resid));
    print("  data %p saveaddr %p\n", bp->b_data, bp->b_saveaddr);
    print("  iodone %p objlock %p\n", bp->b_iodone, bp->b_objlock);
}

void vfs_vnode_print(vnode *vp, int full, vfs_print_function *print) SYSTEM_STANDS_STILL
{
    uvm_object_printit(&vp->v_uobj, full, print);
    print("\n");
    vprint_common(vp, "", print);
    if (!full)
        return;
    auto print_buffers = [&](const char *which, const buflists &buffers) {
        print("%s bufs:\n", which);
        for (buf &bp : buffers) {
            print(" bp %p\n", &bp);
            vfs_buf_print(&bp, full, print);
        }
    };
    print_buffers("clean", vp->v_cleanblkhd);
    print_buffers("dirty", vp->v_dirtyblkhd);
}

// A lock does not say whose it is, so all vnodes are searched. The search goes on after a match:
// v_interlock is a pointer, and several vnodes may have the same one.
void vfs_vnode_lock_print(void *lock, int full, vfs_print_function *print)
{
    each_vnode([&](vnode *vp) {
        if (&VNODE_TO_VIMPL(vp)->vi_lock == lock || vp->v_interlock == lock)
            vfs_vnode_print(vp, full, print);
    });
}

// Shows the numbers kept in the mount, without asking the file system for new ones.
static void print_statvfs(const statvfs &st, vfs_print_function *print)
{
    print("statvfs cache:\n");
    print("\tbsize = %lu\n\tfrsize = %lu\n\tiosize = %lu\n", long(st.f_bsize), long(st.f_frsize),
          long(st.f_iosize));
    print("\tblocks = %llu\n\tbfree = %llu\n\tbavail = %llu\n\tbresvd = %llu\n", st.f_blocks,
          st.f_bfree, std::uint64_t(st.f_bavail), st.f_bresvd);
    print("\tfiles = %llu\n\tffree = %llu\n\tfavail = %llu\n\tfresvd = %llu\n", st.f_files,
          st.f_ffree, st.f_favail, st.f_fresvd);
    print("\tf_fsidx = { 0x%x, 0x%x }\n", st.f_fsidx.val[0], st.f_fsidx.val[1]);
    print("\towner = %u\n\tnamemax = %lu\n", st.f_owner, long(st.f_namemax));
    print("\tflag = %s\n", flags_text(mount_flags, st.f_flag).text);
    print("\tsyncwrites = %llu\n\tasyncwrites = %llu\n", st.f_syncwrites, st.f_asyncwrites);
    print("\tsyncreads = %llu\n\tasyncreads = %llu\n", st.f_syncreads, st.f_asyncreads);
    print("\tfstypename = %s\n\tmntonname = %s\n\tmntfromname = %s\n", st.f_fstypename,
          st.f_mntonname, st.f_mntfromname);
}

void vfs_mount_print(mount *mp, int full, vfs_print_function *print) SYSTEM_STANDS_STILL
{
    print("vnodecovered = %p data = %p\n", mp->mnt_vnodecovered, mp->mnt_data);
    print("fs_bshift %d dev_bshift = %d\n", mp->mnt_fs_bshift, mp->mnt_dev_bshift);
    print("flag = %s\n", flags_text(mount_flags, mp->mnt_flag).text);
    print("iflag = %s\n", flags_text(IMNT_BITS, mp->mnt_iflag).text);
    print("refcnt = %d updating @ %p\n", mp->mnt_refcnt, mp->mnt_updating);
    print_statvfs(mp->mnt_stat, print);

    print("locked vnodes =");
    int printed = 0;
    // Only vnodes that are printed are counted, and the line breaks after each sixth. Whether
    // another locked one follows is not known yet, so each address gets a comma.
    for (vnode &vp : mp->mnt_vnodelist)
        if (!vnis_marker(&vp) && VOP_ISLOCKED(&vp))
            print(++printed % 6 == 0 ? " %p,\n\t" : " %p,", &vp);
    print("\n");
    if (!full)
        return;
    print("all vnodes =");
    printed = 0;
    for (vnode &vp : mp->mnt_vnodelist) {
        // Here the end can be seen in the list, so the last address has neither comma nor break.
        // Of seven vnodes, six fill the first line and the seventh stands alone on the next; of
        // six, the sixth ends the list without an empty line after it.
        const bool last = !mp->mnt_vnodelist.next(&vp);
        print(last ? " %p" : ++printed % 6 == 0 ? " %p,\n\t" : " %p,", &vp);
    }
    print("\n");
}

void vfs_mount_print_all(int full, vfs_print_function *print)
{
    for (mount *mp = _mountlist_next(nullptr); mp; mp = _mountlist_next(mp))
        vfs_mount_print(mp, full, print);
}
