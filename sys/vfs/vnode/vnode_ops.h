/*
 * Vnode operations: what every file system does with its files, and how the rest of the kernel
 * asks for it.
 *
 * A file system lists the operations that it has, and what answers for all others:
 *
 *     static constinit const vnodeopv_entry_desc ffs_vnodeop_entries[] = {
 *         vop_default<vn_default_error>,
 *         vop<ufs_lookup>,
 *         vop_with<vop_seek_args, genfs_seek>,
 *         {},
 *     };
 *
 * From that a vector of 55 routines is built, which every vnode of it points to. VOP_LOOKUP()
 * and its like pack their arguments into a record and call the routine in the operation's slot.
 *
 * A locked vnode is inside a transaction of its file system; operations that may come with an
 * unlocked one begin their own.
 */
#pragma once

#include "abi/types.h"
#include "kern/base/annotations.h"

/* Only pointers to these occur below, so that their names suffice here, and a change to one of
   them does not touch whoever includes this. */
struct acl;
struct buf;
struct componentname;
struct flock;
struct kauth_cred;
struct knote;
struct uio;
struct vattr;
struct vm_page;
struct vnode;

/*
 * Describes one operation, for those who pass on all of them alike. Offsets are those of the
 * arguments in the record; -1: it has none.
 */
struct vnodeop_desc {
    /* The same number finds the routine in a file system's vector and the description in
       vfs_op_descs, so that the two must be kept in one order. */
    int vdesc_offset; /* its slot */
    const char *vdesc_name;
    /* The n is a vnode's place in vdesc_vp_offsets, counted from 0. An operation that releases and
       unlocks its second vnode only has 0x2 | 0x200 = 0x202. */
    int vdesc_flags;             /* for each vnode n, VDESC_RELEASES << n and VDESC_UNLOCKS << n */
    const int *vdesc_vp_offsets; /* of the vnodes; -1 ends it */
    int vdesc_vpp_offset;
    int vdesc_cred_offset;
    int vdesc_componentname_offset;
};

/* The two are eight bits apart, so that eight vnodes fit before a shifted VDESC_RELEASES would be
   taken for a VDESC_UNLOCKS. With four vnodes of which all are released, and the last two
   unlocked, the flags are 0xf | 0xc00 = 0xc0f. */
enum : int {
    VDESC_RELEASES = 0x1,
    VDESC_UNLOCKS = 0x100,
};

/* The 54 records below and the default. Who adds an operation has to raise this too, and to give
   it a record with its desc, and a function to call it by. */
inline constexpr int VNODE_OPS_COUNT = 55; /* with the default, which is the first */

using vnodeop_t = int (*)(void *arguments);

/* Says which routine is to answer for which operation. Since the slot comes from the description,
   the entries of a list may stand in any order, as long as the empty one is last. */
struct vnodeopv_entry_desc {
    const vnodeop_desc *opve_op; /* null: the end */
    vnodeop_t opve_impl;
};

/* One vector: where its address goes, and what it is made from. */
struct vnodeopv_desc {
    /* Points to the file system's own pointer to its vector, hence the second star: whoever builds
       the vector can store its address there. It is such a pointer that v_op of a vnode is set to. */
    vnodeop_t **opv_desc_vector_p;
    const vnodeopv_entry_desc *opv_desc_ops;
};

/* Stands for no operation that could be called, but marks the entry whose routine goes into the
   slots that a list does not mention. */
extern const vnodeop_desc vop_default_desc;
extern const vnodeop_desc *const vfs_op_descs[]; /* by slot; null ends it */

/* All records are made alike. The description comes first, so that a routine which is given a bare
   pointer can still read from it which operation is meant. The arguments of the VOP function
   follow in their order; as records may be filled in by position, moving a member breaks those who
   do so. The static desc takes no room in the record. */
struct vop_bwrite_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    buf *a_bp;
    static const vnodeop_desc desc;
};

struct vop_parsepath_args {
    const vnodeop_desc *a_desc;
    vnode *a_dvp;
    const char *a_name;
    /* The result goes through a pointer, as the routine's own return value is the error. */
    std::size_t *a_retval;
    static const vnodeop_desc desc;
};

struct vop_lookup_args {
    const vnodeop_desc *a_desc;
    vnode *a_dvp;
    /* Where the vnode that was found is handed back, since the return value has to tell of errors. */
    vnode **a_vpp;
    componentname *a_cnp;
    static const vnodeop_desc desc;
};

struct vop_create_args {
    const vnodeop_desc *a_desc;
    vnode *a_dvp;
    vnode **a_vpp;
    componentname *a_cnp;
    vattr *a_vap;
    static const vnodeop_desc desc;
};

struct vop_mknod_args {
    const vnodeop_desc *a_desc;
    vnode *a_dvp;
    vnode **a_vpp;
    componentname *a_cnp;
    vattr *a_vap;
    static const vnodeop_desc desc;
};

struct vop_open_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_mode;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

/* For a device this has to come before the last reference goes: vrelel() looks at the count of
   opens then, and prints the vnode if it is not zero. */
struct vop_close_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_fflag;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_access_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_accmode;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_accessx_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_accmode;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_getattr_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    vattr *a_vap;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_setattr_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    vattr *a_vap;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_read_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    ::uio *a_uio;
    int a_ioflag;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_write_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    ::uio *a_uio;
    int a_ioflag;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_fallocate_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    off_t a_pos;
    off_t a_len;
    static const vnodeop_desc desc;
};

struct vop_fdiscard_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    off_t a_pos;
    off_t a_len;
    static const vnodeop_desc desc;
};

struct vop_ioctl_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    unsigned long a_command;
    void *a_data;
    int a_fflag;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_fcntl_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    unsigned long a_command;
    void *a_data;
    int a_fflag;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_poll_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_events;
    static const vnodeop_desc desc;
};

struct vop_kqfilter_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    knote *a_kn;
    static const vnodeop_desc desc;
};

struct vop_revoke_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_flags;
    static const vnodeop_desc desc;
};

struct vop_mmap_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_prot;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

/* send_changes() shows how the parts work together: it has written the pages itself, and so asks
   with FSYNC_NOPAGES for what remains, with FSYNC_WAIT to have it done on return, and gives 0 for
   both ends of the range. */
struct vop_fsync_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    kauth_cred *a_cred;
    int a_flags;
    off_t a_offlo;
    off_t a_offhi;
    static const vnodeop_desc desc;
};

/* May refuse an offset that is negative, and no other: most calls do not get here. */
struct vop_seek_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    off_t a_oldoff;
    off_t a_newoff;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_remove_args {
    const vnodeop_desc *a_desc;
    vnode *a_dvp;
    vnode *a_vp;
    componentname *a_cnp;
    /* VOP_REMOVE() has no parameter for this. The routine leaves it in the record, where whoever
       packed that can read it after the call. */
    int a_nlink; /* out: links that are left */
    static const vnodeop_desc desc;
};

struct vop_link_args {
    const vnodeop_desc *a_desc;
    vnode *a_dvp;
    vnode *a_vp;
    componentname *a_cnp;
    static const vnodeop_desc desc;
};

/* The names with f are where the file comes from, those with t where it goes. The locks differ
   between the pairs, so that a routine which needs the source locked has to see to that itself. */
struct vop_rename_args {
    const vnodeop_desc *a_desc;
    vnode *a_fdvp;
    vnode *a_fvp;
    componentname *a_fcnp;
    vnode *a_tdvp;
    vnode *a_tvp;
    componentname *a_tcnp;
    static const vnodeop_desc desc;
};

struct vop_mkdir_args {
    const vnodeop_desc *a_desc;
    vnode *a_dvp;
    vnode **a_vpp;
    componentname *a_cnp;
    vattr *a_vap;
    static const vnodeop_desc desc;
};

struct vop_rmdir_args {
    const vnodeop_desc *a_desc;
    vnode *a_dvp;
    vnode *a_vp;
    componentname *a_cnp;
    static const vnodeop_desc desc;
};

struct vop_symlink_args {
    const vnodeop_desc *a_desc;
    vnode *a_dvp;
    vnode **a_vpp;
    componentname *a_cnp;
    vattr *a_vap;
    const char *a_target;
    static const vnodeop_desc desc;
};

struct vop_readdir_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    ::uio *a_uio;
    kauth_cred *a_cred;
    int *a_eofflag;
    /* A pointer to a pointer, because the array comes from the routine, which alone knows how many
       entries it has read; their number goes to a_ncookies. */
    off_t **a_cookies;
    int *a_ncookies;
    static const vnodeop_desc desc;
};

struct vop_readlink_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    ::uio *a_uio;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_abortop_args {
    const vnodeop_desc *a_desc;
    vnode *a_dvp;
    componentname *a_cnp;
    static const vnodeop_desc desc;
};

struct vop_inactive_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    /* A routine sets this to have the vnode reclaimed at once instead of kept for later use. It
       may only write it: deactivate() passes false, but vcache_reclaim() passes a variable without
       a value and ignores the answer, as the vnode goes anyway. */
    bool *a_recycle;
    static const vnodeop_desc desc;
};

/* Parts the vnode from what the file system knows of it. Afterwards v_data has to be null and
   VI_PAGES clear, which vcache_reclaim() asserts; only then does the vnode get the operations of
   dead ones. */
struct vop_reclaim_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    static const vnodeop_desc desc;
};

struct vop_lock_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    /* LK_SHARED or LK_EXCLUSIVE, and how to wait. With LK_NOWAIT a lock that cannot be had at once
       is an error instead of a sleep. */
    int a_flags;
    static const vnodeop_desc desc;
};

struct vop_unlock_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    static const vnodeop_desc desc;
};

/* Translates block a_bn of the file into a block of the vnode below, which usually is the disk. By
   BSD custom a_runp receives how many more blocks follow it there without a gap, so that they can
   be read in one go. */
struct vop_bmap_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    daddr_t a_bn;
    vnode **a_vpp;
    daddr_t *a_bnp;
    int *a_runp;
    static const vnodeop_desc desc;
};

struct vop_strategy_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    buf *a_bp;
    static const vnodeop_desc desc;
};

struct vop_print_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    static const vnodeop_desc desc;
};

struct vop_islocked_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    static const vnodeop_desc desc;
};

struct vop_pathconf_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_name;
    /* The value that was asked for; the return value only says whether there is one. */
    register_t *a_retval;
    static const vnodeop_desc desc;
};

struct vop_advlock_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    /* Whose lock it is. Nothing but the address counts, so that anything may serve that no other
       owner uses; the tests take a local variable for one and the vnode itself for another. */
    void *a_id;
    int a_op;
    flock *a_fl;
    int a_flags;
    static const vnodeop_desc desc;
};

struct vop_whiteout_args {
    const vnodeop_desc *a_desc;
    vnode *a_dvp;
    componentname *a_cnp;
    int a_flags;
    static const vnodeop_desc desc;
};

/* By UVM's protocol a_m has room for *a_count pages that follow each other from a_offset on, and
   a_centeridx is the place of the one that is really needed. With pages of 4096 bytes, a_offset
   8192 and a_centeridx 1, that is the page at 12288. */
struct vop_getpages_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    off_t a_offset;
    vm_page **a_m;
    int *a_count;
    int a_centeridx;
    int a_access_type;
    int a_advice;
    int a_flags;
    static const vnodeop_desc desc;
};

struct vop_putpages_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    off_t a_offlo;
    off_t a_offhi;
    int a_flags;
    static const vnodeop_desc desc;
};

struct vop_getacl_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_type;
    acl *a_aclp;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_setacl_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_type;
    acl *a_aclp;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_aclcheck_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_type;
    acl *a_aclp;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_closeextattr_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    /* Zero drops the changes that were made since the attributes were opened, anything else keeps
       them. */
    int a_commit;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_getextattr_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_attrnamespace;
    const char *a_name;
    ::uio *a_uio;
    std::size_t *a_size;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_listextattr_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_attrnamespace;
    ::uio *a_uio;
    std::size_t *a_size;
    int a_flag;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_openextattr_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_deleteextattr_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_attrnamespace;
    const char *a_name;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

struct vop_setextattr_args {
    const vnodeop_desc *a_desc;
    vnode *a_vp;
    int a_attrnamespace;
    const char *a_name;
    ::uio *a_uio;
    kauth_cred *a_cred;
    static const vnodeop_desc desc;
};

/* Left without a body, so that a routine which does not fit the form below, by taking two
   arguments or returning nothing, is refused when the list is compiled. */
template <auto Routine>
struct vnodeop_thunk;
/* Takes the type of the record from the routine's own parameter: one that takes a vop_lookup_args
   * makes Arguments vop_lookup_args, whose desc then names the slot. A routine can thus not land
   in the wrong one. The call goes through a function of the exact type vnodeop_t, because calling
   the routine itself through a converted pointer would be undefined. */
template <class Arguments, int (*Routine)(Arguments *)>
struct vnodeop_thunk<Routine> {
    using arguments = Arguments;
    /* The rules of the routine are those of its caller, who calls it through a table. */
    static int call(void *a) UNCHECKED_LOCKS { return Routine(static_cast<Arguments *>(a)); }
};

/* Entries of a file system's list: a routine of its own; one that serves any operation. */
template <auto Routine>
inline constexpr vnodeopv_entry_desc vop = {&vnodeop_thunk<Routine>::arguments::desc,
                                            vnodeop_thunk<Routine>::call};
/* For a routine that takes void * and so tells nothing about its record: the operation has to be
   named. It already has the type of a slot and needs no function in between. */
template <class Arguments, vnodeop_t Routine>
inline constexpr vnodeopv_entry_desc vop_with = {&Arguments::desc, Routine};
/* The routine has to cope with the record of whichever operation ends up there, and hence takes
   void *. */
template <vnodeop_t Routine>
inline constexpr vnodeopv_entry_desc vop_default = {&vop_default_desc, Routine};

/* Several such lists as one, for what file systems have in common; the last word holds. */
template <std::size_t Size>
struct vop_list {
    /* Size counts the empty entry at the end too. */
    vnodeopv_entry_desc list[Size];
};

/* Both lists bring an end mark and the result needs one, hence the 1 that is taken off. With three
   entries in common and two of its own, A is 4 and B is 3, and the result has 6 places: five
   entries and the end. It is done while compiling, so that both lists must be constants whose
   length is known, not mere pointers. */
template <std::size_t A, std::size_t B>
consteval vop_list<A + B - 1> vop_join(const vnodeopv_entry_desc (&common)[A],
                                       const vnodeopv_entry_desc (&own)[B])
{
    vop_list<A + B - 1> joined = {};
    /* Stops short of the end mark in the common list. Were it copied, the joined list would end
       there, and the file system's own entries would never be seen. */
    for (std::size_t i = 0; i < A - 1; i++)
        joined.list[i] = common[i];
    /* Begins where that mark would have stood, and includes the mark of this list, which ends the
       whole. In the example above it fills the places 3 to 5. */
    for (std::size_t i = 0; i < B; i++)
        joined.list[A - 1 + i] = own[i];
    return joined;
}

extern "C" {
/* These have C linkage, so that there can be only one function of each name. Where a parameter is
   called uio, it hides the type of that name, and so do members in the records, which therefore
   write ::uio. */
int VOP_BWRITE(vnode *vp, buf *bp);
int VOP_PARSEPATH(vnode *dvp, const char *name, std::size_t *retval);
int VOP_LOOKUP(vnode *dvp, vnode **vpp, componentname *cnp);
int VOP_CREATE(vnode *dvp, vnode **vpp, componentname *cnp, vattr *vap);
int VOP_MKNOD(vnode *dvp, vnode **vpp, componentname *cnp, vattr *vap);
int VOP_OPEN(vnode *vp, int mode, kauth_cred *cred);
int VOP_CLOSE(vnode *vp, int fflag, kauth_cred *cred);
int VOP_ACCESS(vnode *vp, int accmode, kauth_cred *cred);
int VOP_ACCESSX(vnode *vp, int accmode, kauth_cred *cred);
int VOP_GETATTR(vnode *vp, vattr *vap, kauth_cred *cred);
int VOP_SETATTR(vnode *vp, vattr *vap, kauth_cred *cred);
int VOP_READ(vnode *vp, uio *uio, int ioflag, kauth_cred *cred);
int VOP_WRITE(vnode *vp, uio *uio, int ioflag, kauth_cred *cred);
int VOP_FALLOCATE(vnode *vp, off_t pos, off_t len);
int VOP_FDISCARD(vnode *vp, off_t pos, off_t len);
int VOP_IOCTL(vnode *vp, unsigned long command, void *data, int fflag, kauth_cred *cred);
int VOP_FCNTL(vnode *vp, unsigned long command, void *data, int fflag, kauth_cred *cred);
int VOP_POLL(vnode *vp, int events);
int VOP_KQFILTER(vnode *vp, knote *kn);
int VOP_REVOKE(vnode *vp, int flags);
int VOP_MMAP(vnode *vp, int prot, kauth_cred *cred);
int VOP_FSYNC(vnode *vp, kauth_cred *cred, int flags, off_t offlo, off_t offhi);
int VOP_SEEK(vnode *vp, off_t oldoff, off_t newoff, kauth_cred *cred);
/* Both of these release the victim and unlock it; the directory stays as it was. */
int VOP_REMOVE(vnode *dvp, vnode *vp, componentname *cnp);
int VOP_RMDIR(vnode *dvp, vnode *vp, componentname *cnp);
int VOP_LINK(vnode *dvp, vnode *vp, componentname *cnp);
/* Releases all four, and unlocks the target's two, which alone are locked. */
int VOP_RENAME(vnode *fdvp, vnode *fvp, componentname *fcnp, vnode *tdvp, vnode *tvp,
               componentname *tcnp);
int VOP_MKDIR(vnode *dvp, vnode **vpp, componentname *cnp, vattr *vap);
int VOP_SYMLINK(vnode *dvp, vnode **vpp, componentname *cnp, vattr *vap, const char *target);
int VOP_READDIR(vnode *vp, uio *uio, kauth_cred *cred, int *eofflag, off_t **cookies,
                int *ncookies);
int VOP_READLINK(vnode *vp, uio *uio, kauth_cred *cred);
int VOP_ABORTOP(vnode *dvp, componentname *cnp);
/* Leaves the vnode locked: deactivate() unlocks it afterwards, and vcache_reclaim() asserts that
   it still has it exclusively. */
int VOP_INACTIVE(vnode *vp, bool *recycle);
/* Must not fail, as there is no way back by then: vcache_reclaim() panics on anything but 0. The
   vnode comes locked exclusively, and the callers of vcache_reclaim() count the lock as gone
   afterwards. */
int VOP_RECLAIM(vnode *vp);
int VOP_LOCK(vnode *vp, int flags);
/* Gives up one hold. What was locked shared twice needs two calls before anybody can have it
   exclusively. */
int VOP_UNLOCK(vnode *vp);
int VOP_BMAP(vnode *vp, daddr_t bn, vnode **vpp, daddr_t *bnp, int *runp);
int VOP_STRATEGY(vnode *vp, buf *bp);
int VOP_PRINT(vnode *vp);
/* Returns the kind of lock, such as LK_EXCLUSIVE, and no error number. */
int VOP_ISLOCKED(vnode *vp);
int VOP_PATHCONF(vnode *vp, int name, register_t *retval);
int VOP_ADVLOCK(vnode *vp, void *id, int op, flock *fl, int flags);
int VOP_WHITEOUT(vnode *dvp, componentname *cnp, int flags);
int VOP_GETPAGES(vnode *vp, off_t offset, vm_page **m, int *count, int centeridx, int access_type,
                 int advice, int flags);
int VOP_PUTPAGES(vnode *vp, off_t offlo, off_t offhi, int flags);
int VOP_GETACL(vnode *vp, int type, acl *aclp, kauth_cred *cred);
int VOP_SETACL(vnode *vp, int type, acl *aclp, kauth_cred *cred);
int VOP_ACLCHECK(vnode *vp, int type, acl *aclp, kauth_cred *cred);
int VOP_CLOSEEXTATTR(vnode *vp, int commit, kauth_cred *cred);
int VOP_GETEXTATTR(vnode *vp, int attrnamespace, const char *name, uio *uio, std::size_t *size,
                   kauth_cred *cred);
int VOP_LISTEXTATTR(vnode *vp, int attrnamespace, uio *uio, std::size_t *size, int flag,
                    kauth_cred *cred);
int VOP_OPENEXTATTR(vnode *vp, kauth_cred *cred);
int VOP_DELETEEXTATTR(vnode *vp, int attrnamespace, const char *name, kauth_cred *cred);
int VOP_SETEXTATTR(vnode *vp, int attrnamespace, const char *name, uio *uio, kauth_cred *cred);

/* Takes void *, as it has to fit the slot of any operation, and can be given to vop_default as it
   is. */
int vn_default_error(void *); /* EOPNOTSUPP */
}
