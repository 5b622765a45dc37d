/*
 * Decides whether credentials may do something to a file, given its owner, group, and mode or
 * access list. Three functions compare the requested VREAD, VWRITE and similar bits with what the
 * mode, a POSIX.1e list or an NFSv4 list grants. Further ones rule on single changes, such as
 * those of mode, owner, times or flags, and several of them first ask the vnode through
 * VOP_ACCESSX or VOP_ACCESS. The deciding functions return an error number, 0 for yes. Nothing is
 * kept between calls, and the file itself is not changed here.
 */
#include "vfs/file/access.h"

#include "abi/acl.h"
#include "abi/errno.h"
#include "abi/extattr.h"
#include "abi/stat.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "vfs/vnode/vnode.h"
#include <span>

static void check_accmode([[maybe_unused]] int accmode)
{
    KASSERT((accmode & ~(VEXEC | VWRITE | VREAD | VADMIN | VAPPEND)) == 0);
    KASSERT((accmode & VAPPEND) == 0 || (accmode & VWRITE));
}

// All the rights asked for must be there. The error follows from the request and not from what is
// missing: VADMIN with VWRITE, asked by the owner of a file with mode 0400, lacks just the write
// and still gives EPERM.
static int decide_accmode(int granted, int accmode)
{
    if ((accmode & granted) == accmode)
        return 0;
    return accmode & VADMIN ? EPERM : EACCES;
}

/* Of the lowest three bits. */
static int mode_rights(mode_t mode)
{
    return (mode & 1 ? int{VEXEC} : 0) | (mode & 4 ? int{VREAD} : 0) |
           (mode & 2 ? VWRITE | VAPPEND : 0);
}

// One class of the mode is picked, and it alone counts. With mode 0077 the owner gets VADMIN but
// no read, although others have it; with 0640 a group member gets the 4, to read, and others get
// nothing.
int genfs_can_access(vnode *, kauth_cred *cred, uid_t uid, gid_t gid, mode_t mode, acl *,
                     int accmode)
{
    check_accmode(accmode);
    if (kauth_cred_geteuid(cred) == uid)
        return decide_accmode(VADMIN | mode_rights(mode >> 6), accmode);
    const int member = kauth_cred_groupmember(cred, gid);
    if (member > 0)
        return member;
    return decide_accmode(mode_rights(member == 0 ? mode >> 3 : mode), accmode);
}

static std::span<const acl_entry> entries_of(const acl *aclp)
{
    KASSERT(aclp->acl_cnt <= ACL_MAX_ENTRIES);
    return {aclp->acl_entry, aclp->acl_cnt};
}

static int entry_rights(const acl_entry &ae)
{
    return (ae.ae_perm & ACL_EXECUTE ? int{VEXEC} : 0) | (ae.ae_perm & ACL_READ ? int{VREAD} : 0) |
           (ae.ae_perm & ACL_WRITE ? VWRITE | VAPPEND : 0);
}

/* 0: the entry is for a group that the credentials are in; -1: not; else an error. */
static int in_group_of(const acl_entry &ae, kauth_cred *cred, gid_t gid)
{
    if (ae.ae_tag == ACL_GROUP_OBJ)
        return kauth_cred_groupmember(cred, gid);
    return ae.ae_tag == ACL_GROUP ? kauth_cred_groupmember(cred, ae.ae_id) : -1;
}

// Looks for the owner, then a named user, then groups, then falls back on the others; a match with
// the owner or a named user is final even if it refuses. The mask limits named users and groups,
// but not the owner or the others. It may stand after the entries that it limits, so a whole pass
// collects it first.
int genfs_can_access_acl_posix1e(vnode *, kauth_cred *cred, uid_t uid, gid_t gid, mode_t, acl *aclp,
                                 int accmode)
{
    check_accmode(accmode);
    const uid_t euid = kauth_cred_geteuid(cred);
    const acl_entry *other = nullptr;
    int mask = VEXEC | VREAD | VWRITE | VAPPEND;
    for (const acl_entry &ae : entries_of(aclp)) {
        if (ae.ae_tag == ACL_USER_OBJ && euid == uid)
            return decide_accmode(VADMIN | entry_rights(ae), accmode);
        if (ae.ae_tag == ACL_MASK)
            mask = entry_rights(ae);
        if (ae.ae_tag == ACL_OTHER)
            other = &ae;
    }
    if (!other) {
        printf("%s: ACL_OTHER missing\n", __func__);
        return EPERM;
    }
    for (const acl_entry &ae : entries_of(aclp))
        if (ae.ae_tag == ACL_USER && ae.ae_id == euid)
            return decide_accmode(entry_rights(ae) & mask, accmode);

    /* Any one of the groups may grant it, but not several together. */
    bool in_any = false;
    for (const acl_entry &ae : entries_of(aclp)) {
        const int member = in_group_of(ae, cred, gid);
        if (member > 0)
            return member;
        if (member < 0)
            continue;
        if (decide_accmode(entry_rights(ae) & mask, accmode) == 0)
            return 0;
        in_any = true;
    }
    // Someone in a group that did not grant enough gets nothing more, not even what the others
    // have.
    return decide_accmode(in_any ? 0 : entry_rights(*other), accmode);
}

static std::uint32_t needed_permissions(int accmode)
{
    static constexpr struct {
        int accmode;
        std::uint32_t permission;
    } accmode2mask[] = {
        {VREAD, ACL_READ_DATA},
        {VWRITE, ACL_WRITE_DATA},
        {VAPPEND, ACL_APPEND_DATA},
        {VEXEC, ACL_EXECUTE},
        {VREAD_NAMED_ATTRS, ACL_READ_NAMED_ATTRS},
        {VWRITE_NAMED_ATTRS, ACL_WRITE_NAMED_ATTRS},
        {VDELETE_CHILD, ACL_DELETE_CHILD},
        {VREAD_ATTRIBUTES, ACL_READ_ATTRIBUTES},
        {VWRITE_ATTRIBUTES, ACL_WRITE_ATTRIBUTES},
        {VDELETE, ACL_DELETE},
        {VREAD_ACL, ACL_READ_ACL},
        {VWRITE_ACL, ACL_WRITE_ACL},
        {VWRITE_OWNER, ACL_WRITE_OWNER},
        {VSYNCHRONIZE, ACL_SYNCHRONIZE},
    };
    std::uint32_t needed = 0;
    for (const auto &row : accmode2mask)
        if (accmode & row.accmode)
            needed |= row.permission;
    // VAPPEND comes with VWRITE, so an append has set both permissions. Dropping the one for
    // writing lets an entry that grants just appending be enough.
    return needed & ACL_APPEND_DATA ? needed & ~ACL_WRITE_DATA : needed;
}

// The last two both refuse, but VEXPLICIT_DENY lets a request pass when the list merely does not
// grant it, and not when an entry denies it.
enum class verdict { ALLOWED, NOT_ALLOWED, FORBIDDEN };

// False has two meanings: the entry is for someone else, or the group lookup failed; *error tells
// them apart. It is set just for group entries, so the caller has to clear it beforehand.
static bool applies(const acl_entry &ae, kauth_cred *cred, uid_t uid, gid_t gid, int *error)
{
    int member = -1;
    switch (ae.ae_tag) {
    case ACL_USER_OBJ:
        return kauth_cred_geteuid(cred) == uid;
    case ACL_USER:
        return kauth_cred_geteuid(cred) == ae.ae_id;
    case ACL_GROUP_OBJ:
        member = kauth_cred_groupmember(cred, gid);
        break;
    case ACL_GROUP:
        member = kauth_cred_groupmember(cred, ae.ae_id);
        break;
    default:
        KASSERT_TEXT(ae.ae_tag == ACL_EVERYONE, "ae->ae_tag == ACL_EVERYONE");
        return true;
    }
    *error = member > 0 ? member : 0;
    return member == 0;
}

/* The first entry that speaks of a permission decides it. */
static verdict scan_nfs4(const acl *aclp, kauth_cred *cred, uid_t uid, gid_t gid,
                         std::uint32_t needed)
{
    for (const acl_entry &ae : entries_of(aclp)) {
        if (ae.ae_entry_type != ACL_ENTRY_TYPE_ALLOW && ae.ae_entry_type != ACL_ENTRY_TYPE_DENY)
            continue;
        if (ae.ae_flags & ACL_ENTRY_INHERIT_ONLY)
            continue;
        int error = 0;
        if (!applies(ae, cred, uid, gid, &error)) {
            if (error)
                return verdict::NOT_ALLOWED;
            continue;
        }
        if (ae.ae_entry_type == ACL_ENTRY_TYPE_DENY) {
            if (ae.ae_perm & needed)
                return verdict::FORBIDDEN;
            continue;
        }
        // What has been granted is out of reach of later entries. If read and write are needed, an
        // entry allowing read leaves write, and a later one denying both forbids because of write.
        // If read alone was needed, the scan ends here with a yes.
        needed &= ~ae.ae_perm;
        if (needed == 0)
            return verdict::ALLOWED;
    }
    return needed == 0 ? verdict::ALLOWED : verdict::NOT_ALLOWED;
}

int genfs_can_access_acl_nfs4(vnode *vp, kauth_cred *cred, uid_t uid, gid_t gid, mode_t, acl *aclp,
                              int accmode)
{
    constexpr int owners =
        VADMIN | VWRITE_ATTRIBUTES | VWRITE_ACL | VWRITE_OWNER | VDELETE_CHILD | VDELETE;
    KASSERT((accmode & VAPPEND) == 0 || (accmode & VWRITE));
    const bool is_directory = vp && vp->v_type == VDIR;
    const bool is_owner = kauth_cred_geteuid(cred) == uid;
    std::uint32_t needed = needed_permissions(accmode & ~VSYNCHRONIZE);
    // An owner keeps these four whatever the list says, even against a deny entry, so a bad list
    // can still be repaired.
    if (is_owner)
        needed &= ~(ACL_READ_ACL | ACL_WRITE_ACL | ACL_READ_ATTRIBUTES | ACL_WRITE_ATTRIBUTES);
    // For a file, appending counts as writing. For a directory the two stay apart, since appending
    // there means adding subdirectories. A null vp is treated like a file.
    if (!is_directory && needed & ACL_APPEND_DATA)
        needed = (needed & ~ACL_APPEND_DATA) | ACL_WRITE_DATA;

    verdict answer = scan_nfs4(aclp, cred, uid, gid, needed);
    // VADMIN has no row in the table, so the list has no say in it; ownership decides.
    if (answer == verdict::ALLOWED && accmode & VADMIN && !is_owner)
        answer = verdict::NOT_ALLOWED;
    if (answer == verdict::ALLOWED && accmode & VEXEC && !is_directory) {
        /* A file that nobody may execute is no program, whoever asks. */
        mode_t mode = 0;
        __acl_nfs4_sync_mode_from_acl(&mode, aclp);
        if (!(mode & 0111))
            answer = verdict::NOT_ALLOWED;
    }
    if (answer == verdict::ALLOWED || (accmode & VEXPLICIT_DENY && answer != verdict::FORBIDDEN))
        return 0;
    return accmode & owners ? EPERM : EACCES;
}

// Multiplying the classes by a right spreads it over them: 0111 * 04 is 0444. The first entry to
// name a bit settles it: with write denied to the owner, then read and write allowed to everyone,
// the result is 0466. Bits outside 0777, such as setuid, are kept.
void __acl_nfs4_sync_mode_from_acl(mode_t *mode, const acl *aclp)
{
    static constexpr struct {
        std::uint32_t permission;
        mode_t bit;
    } rights[] = {{ACL_READ_DATA, 04}, {ACL_WRITE_DATA, 02}, {ACL_EXECUTE, 01}};
    mode_t result = 0, decided = 0;
    for (const acl_entry &ae : entries_of(aclp)) {
        const bool allow = ae.ae_entry_type == ACL_ENTRY_TYPE_ALLOW;
        if ((!allow && ae.ae_entry_type != ACL_ENTRY_TYPE_DENY) ||
            ae.ae_flags & ACL_ENTRY_INHERIT_ONLY)
            continue;
        const mode_t classes = ae.ae_tag == ACL_USER_OBJ    ? 0100
                               : ae.ae_tag == ACL_GROUP_OBJ ? 010
                               : ae.ae_tag == ACL_EVERYONE  ? 0111
                                                            : 0;
        for (const auto &right : rights)
            if (ae.ae_perm & right.permission) {
                const mode_t bits = classes * right.bit & ~decided;
                decided |= bits;
                result |= allow ? bits : 0;
            }
    }
    *mode = (*mode & ~mode_t{0777}) | result;
}

/* Changing to another group: one that the caller is in. */
static int check_supplementary(kauth_cred *cred, gid_t gid)
{
    int member = 0;
    return kauth_cred_ismember_gid(cred, gid, &member) || !member ? EPERM : 0;
}

// VWRITE_ACL is needed for any change of mode; on top of it, setgid requires being in the file's
// group and setuid requires owning the file.
int genfs_can_chmod(vnode *vp, kauth_cred *cred, uid_t uid, gid_t gid, mode_t wanted)
{
    if (int error = VOP_ACCESSX(vp, VWRITE_ACL, cred))
        return error;
    if (vp->v_type != VDIR && wanted & S_ISVTX)
        return EFTYPE;
    if (wanted & S_ISGID)
        if (int error = check_supplementary(cred, gid))
            return error;
    return wanted & S_ISUID && kauth_cred_geteuid(cred) != uid ? EPERM : 0;
}

int genfs_can_chown(vnode *vp, kauth_cred *cred, uid_t uid, gid_t gid, uid_t wanted,
                    gid_t wanted_group)
{
    if (int error = VOP_ACCESSX(vp, VWRITE_OWNER, cred))
        return error;
    const uid_t euid = kauth_cred_geteuid(cred);
    // A file cannot be given away: the caller must own it and remain its owner, so what can really
    // change is the group.
    if (euid != uid || euid != wanted)
        return EPERM;
    if (wanted_group == gid || wanted_group == kauth_cred_getegid(cred))
        return 0;
    return check_supplementary(cred, wanted_group);
}

int genfs_can_chtimes(vnode *vp, kauth_cred *cred, uid_t, std::uint32_t vaflags)
{
    if (VOP_ACCESSX(vp, VWRITE_ATTRIBUTES, cred) == 0)
        return 0;
    /* Who may write may also say that it was written just now. */
    if (!(vaflags & VA_UTIMES_NULL))
        return EPERM;
    return VOP_ACCESS(vp, VWRITE, cred) ? EACCES : 0;
}

int genfs_can_chflags(vnode *vp, kauth_cred *cred, uid_t owner, bool system_flags)
{
    const bool device = vp->v_type == VBLK || vp->v_type == VCHR;
    // Even the owner is refused when system flags are involved or the file is a device.
    return kauth_cred_geteuid(cred) != owner || system_flags || device ? EPERM : 0;
}

int genfs_can_sticky(vnode *, kauth_cred *cred, uid_t directory_owner, uid_t owner)
{
    const uid_t euid = kauth_cred_geteuid(cred);
    return euid == directory_owner || euid == owner ? 0 : EPERM;
}

int genfs_can_extattr(vnode *vp, kauth_cred *cred, int accmode, int attrnamespace)
{
    // NOCRED means that the kernel acts for itself, so no user's rights are looked at.
    if (cred == NOCRED)
        return 0;
    switch (attrnamespace) {
    case EXTATTR_NAMESPACE_USER:
        return VOP_ACCESS(vp, accmode, cred);
    case EXTATTR_NAMESPACE_SYSTEM:
        return kauth_authorize_system(cred, KAUTH_SYSTEM_FS_EXTATTR, 0, vp->v_mount);
    default:
        return EPERM;
    }
}
