/*
 * Checks access-control lists of two kinds and converts between lists and modes. For POSIX.1e, the
 * check settles ids in place and comes first, because turning a list into a mode panics when a
 * base entry is missing. For NFSv4, one builder makes a list from a mode, with or without entries
 * inherited from a parent, and the test for a trivial list rebuilds one through it and compares.
 * No lock is taken here, so a list must not change during a call.
 */
#include "vfs/file/acl.h"

#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "vfs/file/access.h"
#include <span>

acl *acl_alloc(unsigned flags)
{
    acl *aclp = kmem_new<acl>(flags);
    if (aclp)
        aclp->acl_maxcnt = ACL_MAX_ENTRIES;
    return aclp;
}

void acl_free(acl *aclp)
{
    kmem_delete(aclp);
}

// The span refers to the list itself, so changes made through it stay. Both checks refuse a count
// that is too large before they get here.
template <class List>
static auto entries_of(List *aclp)
{
    KASSERT(aclp->acl_cnt <= ACL_MAX_ENTRIES);
    return std::span(aclp->acl_entry, aclp->acl_cnt);
}

// Ids of entries that are not for a named user or group are overwritten as the loop goes, so a
// list that is refused may already be changed.
int acl_posix1e_check(acl *aclp)
{
    if (aclp->acl_cnt == 0 || aclp->acl_cnt > ACL_MAX_ENTRIES)
        return EINVAL;
    unsigned owners = 0, groups = 0, others = 0, masks = 0, named = 0;
    for (acl_entry &ae : entries_of(aclp)) {
        if (ae.ae_perm & ~std::uint32_t{ACL_EXECUTE | ACL_WRITE | ACL_READ})
            return EINVAL;
        switch (ae.ae_tag) {
        case ACL_USER_OBJ:
            owners++;
            break;
        case ACL_GROUP_OBJ:
            groups++;
            break;
        case ACL_OTHER:
            others++;
            break;
        case ACL_MASK:
            masks++;
            break;
        case ACL_USER:
        case ACL_GROUP:
            if (ae.ae_id == ACL_UNDEFINED_ID)
                return EINVAL;
            named++;
            continue;
        default:
            return EINVAL;
        }
        ae.ae_id = ACL_UNDEFINED_ID;
    }
    // Named entries need a mask: owner, group, other and one named user fail with named == 1 and
    // masks == 0, and pass once a mask is added.
    const bool good =
        owners == 1 && groups == 1 && others == 1 && masks <= 1 && (named == 0 || masks == 1);
    return good ? 0 : EINVAL;
}

/* How far the bits of a class are shifted in a mode; -1: it has none there. */
static int shift_of(std::uint32_t tag)
{
    return tag == ACL_USER_OBJ ? 6 : tag == ACL_GROUP_OBJ ? 3 : tag == ACL_OTHER ? 0 : -1;
}

std::uint32_t acl_posix1e_mode_to_perm(std::uint32_t tag, mode_t mode)
{
    const int shift = shift_of(tag);
    if (shift < 0) {
        printf("%s: invalid tag (%u)\n", "acl_posix1e_mode_to_perm", tag);
        return 0;
    }
    // For the group and 0640, the shift by 3 leaves 064, whose lowest three bits are 4.
    return mode >> shift & 7; /* the same three bits */
}

acl_entry acl_posix1e_mode_to_entry(std::uint32_t tag, uid_t uid, gid_t gid, mode_t mode)
{
    acl_entry entry = {};
    entry.ae_tag = tag;
    entry.ae_perm = acl_posix1e_mode_to_perm(tag, mode);
    entry.ae_id = tag == ACL_USER_OBJ ? uid : tag == ACL_GROUP_OBJ ? gid : ACL_UNDEFINED_ID;
    if (shift_of(tag) < 0)
        printf("acl_posix1e_mode_to_entry: invalid tag (%d)\n", int(tag));
    return entry;
}

mode_t acl_posix1e_perms_to_mode(const acl_entry *owner, const acl_entry *group,
                                 const acl_entry *other)
{
    return (owner->ae_perm & 7) << 6 | (group->ae_perm & 7) << 3 | (other->ae_perm & 7);
}

mode_t acl_posix1e_acl_to_mode(const acl *aclp)
{
    const acl_entry *owner = nullptr, *group = nullptr, *other = nullptr, *mask = nullptr;
    for (const acl_entry &ae : entries_of(aclp)) {
        switch (ae.ae_tag) {
        case ACL_USER_OBJ:
            owner = &ae;
            break;
        case ACL_GROUP_OBJ:
            group = &ae;
            break;
        case ACL_OTHER:
            other = &ae;
            break;
        case ACL_MASK:
            mask = &ae;
            break;
        case ACL_USER:
        case ACL_GROUP:
            break;
        default:
            panic("acl_posix1e_acl_to_mode: bad ae_tag");
        }
    }
    if (!owner || !group || !other)
        panic("acl_posix1e_acl_to_mode: missing base ae_tags");
    // With a mask, the group bits of the mode come from it and not from the group entry: group 7
    // with mask 4 gives 4.
    return acl_posix1e_perms_to_mode(owner, mask ? mask : group, other);
}

mode_t acl_posix1e_newfilemode(mode_t wanted, const acl *default_list)
{
    // Bits above 0777 pass through; 0666 under a list that amounts to 0750 gives 0640.
    return wanted & (~mode_t{0777} | acl_posix1e_acl_to_mode(default_list));
}

static constexpr std::uint16_t INHERITANCE = ACL_ENTRY_FILE_INHERIT | ACL_ENTRY_DIRECTORY_INHERIT |
                                             ACL_ENTRY_NO_PROPAGATE_INHERIT |
                                             ACL_ENTRY_INHERIT_ONLY;

int acl_nfs4_check(const acl *aclp, bool is_directory)
{
    constexpr std::uint32_t permissions = 0xfff9;
    if (aclp->acl_cnt == 0 || aclp->acl_cnt > ACL_MAX_ENTRIES)
        return EINVAL;
    for (const acl_entry &ae : entries_of(aclp)) {
        const bool named = ae.ae_tag == ACL_USER || ae.ae_tag == ACL_GROUP;
        const bool known = named || ae.ae_tag == ACL_USER_OBJ || ae.ae_tag == ACL_GROUP_OBJ ||
                           ae.ae_tag == ACL_EVERYONE;
        const std::uint16_t flags =
            is_directory ? INHERITANCE | ACL_ENTRY_INHERITED : int{ACL_ENTRY_INHERITED};
        // A named entry must have an id and the others must not: either mistake makes the two
        // sides of the comparison equal.
        if (!known || named == (ae.ae_id == ACL_UNDEFINED_ID) || ae.ae_perm & ~permissions ||
            (ae.ae_entry_type != ACL_ENTRY_TYPE_ALLOW && ae.ae_entry_type != ACL_ENTRY_TYPE_DENY) ||
            ae.ae_flags & ~flags)
            return EINVAL;
    }
    return 0;
}

static bool append_ace(acl *aclp, std::uint32_t tag, std::uint32_t permissions, std::uint16_t type)
{
    if (aclp->acl_cnt == ACL_MAX_ENTRIES)
        return false;
    aclp->acl_entry[aclp->acl_cnt++] = {tag, ACL_UNDEFINED_ID, permissions, type, 0};
    return true;
}

/* What a new file gets of a directory's entry; false: nothing. */
static bool inherit(acl_entry &ae, mode_t mode, bool is_directory)
{
    const bool for_files = ae.ae_flags & ACL_ENTRY_FILE_INHERIT;
    const bool for_directories = ae.ae_flags & ACL_ENTRY_DIRECTORY_INHERIT;
    const bool once = ae.ae_flags & ACL_ENTRY_NO_PROPAGATE_INHERIT;
    // The parent's owner, group and everyone entries are left out; compute_acl() makes those from
    // the mode.
    if (ae.ae_tag != ACL_USER && ae.ae_tag != ACL_GROUP)
        return false;
    // A directory also takes an entry meant for files alone, to hand it on to files made in it,
    // unless the entry goes one level only.
    if (is_directory ? !for_directories && (!for_files || once) : !for_files)
        return false;
    ae.ae_flags = (ae.ae_flags & ~ACL_ENTRY_INHERIT_ONLY) | ACL_ENTRY_INHERITED;
    // A file, or an entry that goes one level only, ends the inheritance. A directory that merely
    // keeps an entry for its files marks it as not counting for itself.
    if (!is_directory || once)
        ae.ae_flags &= ~INHERITANCE;
    else if (!for_directories)
        ae.ae_flags |= ACL_ENTRY_INHERIT_ONLY;
    // Must follow the changes to the flags, since an entry that is only kept for later stays
    // whole. Otherwise the group bits of the mode are the limit: 0640 takes away writing,
    // appending and executing. Entries that deny are not cut.
    if (ae.ae_entry_type == ACL_ENTRY_TYPE_ALLOW && !(ae.ae_flags & ACL_ENTRY_INHERIT_ONLY)) {
        ae.ae_perm &=
            ~(ACL_WRITE_ACL | ACL_WRITE_OWNER | ACL_WRITE_ATTRIBUTES | ACL_WRITE_NAMED_ATTRS);
        ae.ae_perm &= ~((mode & 040 ? 0u : std::uint32_t{ACL_READ_DATA}) |
                        (mode & 020 ? 0u : ACL_WRITE_DATA | ACL_APPEND_DATA) |
                        (mode & 010 ? 0u : std::uint32_t{ACL_EXECUTE}));
    }
    return true;
}

static std::uint32_t permissions_of(mode_t bits)
{
    return (bits & 4 ? std::uint32_t{ACL_READ_DATA} : 0) |
           (bits & 2 ? ACL_WRITE_DATA | ACL_APPEND_DATA : 0u) |
           (bits & 1 ? std::uint32_t{ACL_EXECUTE} : 0);
}

/* The list that a mode stands for, around what is inherited. */
static int compute_acl(acl *aclp, mode_t mode, const acl *parent, bool is_directory)
{
    constexpr std::uint32_t everybody =
        ACL_READ_ACL | ACL_READ_ATTRIBUTES | ACL_READ_NAMED_ATTRS | ACL_SYNCHRONIZE;
    constexpr std::uint32_t owners =
        ACL_WRITE_ACL | ACL_WRITE_OWNER | ACL_WRITE_ATTRIBUTES | ACL_WRITE_NAMED_ATTRS;
    const std::uint32_t owner = everybody | owners | permissions_of(mode >> 6);
    const std::uint32_t group = everybody | permissions_of(mode >> 3);
    const std::uint32_t other = everybody | permissions_of(mode);
    KASSERT(aclp->acl_cnt == 0);

    /* Entries are searched in order: whoever has less than those behind must be told so first. */
    const std::uint32_t owner_deny = (group | other) & ~owner;
    const std::uint32_t group_deny = other & ~group;
    // The owner may be in the group, so what the group is denied but he has is allowed to him
    // first. With 0604, reading is in group_deny and not in owner_deny, so he gets a read entry
    // ahead of the denial.
    const std::uint32_t owner_first = group_deny & ~owner_deny;
    if (owner_first)
        append_ace(aclp, ACL_USER_OBJ, owner_first, ACL_ENTRY_TYPE_ALLOW);
    if (owner_deny)
        append_ace(aclp, ACL_USER_OBJ, owner_deny, ACL_ENTRY_TYPE_DENY);
    if (group_deny)
        append_ace(aclp, ACL_GROUP_OBJ, group_deny, ACL_ENTRY_TYPE_DENY);
    // Inherited entries go ahead of those that allow by the mode, so that a search meets them
    // first.
    if (parent)
        for (const acl_entry &entry : entries_of(parent)) {
            acl_entry ae = entry;
            if (!inherit(ae, mode, is_directory))
                continue;
            if (aclp->acl_cnt == ACL_MAX_ENTRIES)
                return ENOSPC;
            aclp->acl_entry[aclp->acl_cnt++] = ae;
        }
    const bool room = append_ace(aclp, ACL_USER_OBJ, owner, ACL_ENTRY_TYPE_ALLOW) &&
                      append_ace(aclp, ACL_GROUP_OBJ, group, ACL_ENTRY_TYPE_ALLOW) &&
                      append_ace(aclp, ACL_EVERYONE, other, ACL_ENTRY_TYPE_ALLOW);
    return room ? 0 : ENOSPC;
}

int acl_nfs4_sync_acl_from_mode(acl *aclp, mode_t mode, uid_t)
{
    aclp->acl_cnt = 0;
    return compute_acl(aclp, mode, nullptr, false);
}

// The child's count must be 0 on entry; unlike the function above, this one does not clear it.
// After ENOSPC the child holds an incomplete list.
int acl_nfs4_compute_inherited_acl(const acl *parent, acl *child, mode_t mode, uid_t,
                                   bool is_directory)
{
    return compute_acl(child, mode, parent, is_directory);
}

bool acl_nfs4_is_trivial(const acl *aclp, uid_t owner)
{
    // Without a parent, compute_acl() puts at most three entries ahead of the usual three. 0407
    // needs all six: reading allowed to the owner, the rest denied to him, and all three denied to
    // the group.
    constexpr unsigned most = 6;
    if (aclp->acl_cnt > most)
        return false;
    mode_t mode = 0;
    __acl_nfs4_sync_mode_from_acl(&mode, aclp);
    acl *trivial = acl_alloc(KM_SLEEP);
    acl_nfs4_sync_acl_from_mode(trivial, mode, owner);
    // Order, ids and flags count too, so a list with the same effect but other entries is not
    // trivial. Comparing the counts first keeps memcmp() within the entries in use.
    const bool same =
        trivial->acl_cnt == aclp->acl_cnt &&
        memcmp(trivial->acl_entry, aclp->acl_entry, aclp->acl_cnt * sizeof(acl_entry)) == 0;
    acl_free(trivial);
    return same;
}
