/*
 * Tests that modes and NFSv4 lists agree, that entries are inherited as their flags say, and that
 * the POSIX.1e check tells good lists from bad ones. Each test allocates its lists, reuses them
 * from case to case with the count reset in between, and frees them at its end.
 */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include "vfs/file/access.h"
#include "vfs/file/acl.h"
#include <initializer_list>

KTEST(a_mode_and_its_trivial_list_say_the_same)
{
    acl *aclp = acl_alloc(KM_SLEEP);
    for (mode_t mode = 0; mode <= 0777; mode++) {
        // Starts at 0 because the sync keeps bits outside the permissions, and the whole mode is
        // compared.
        mode_t back = 0;
        KCHECK_EQ(acl_nfs4_sync_acl_from_mode(aclp, mode, 0), 0);
        KCHECK_EQ(acl_nfs4_check(aclp, false), 0);
        __acl_nfs4_sync_mode_from_acl(&back, aclp);
        KCHECK_EQ(back, mode);
        KCHECK(acl_nfs4_is_trivial(aclp, 0));
    }
    // Others may read and the group may not, so the group is denied reading (0x8), and the owner
    // is allowed it ahead of that. Nothing is denied to the owner, hence five entries and not six.
    acl_nfs4_sync_acl_from_mode(aclp, 0604, 0);
    static constexpr acl_entry expected[] = {
        {ACL_USER_OBJ, ACL_UNDEFINED_ID, 0x8, ACL_ENTRY_TYPE_ALLOW, 0},
        {ACL_GROUP_OBJ, ACL_UNDEFINED_ID, 0x8, ACL_ENTRY_TYPE_DENY, 0},
        {ACL_USER_OBJ, ACL_UNDEFINED_ID, 0xf6f8, ACL_ENTRY_TYPE_ALLOW, 0},
        {ACL_GROUP_OBJ, ACL_UNDEFINED_ID, 0x9240, ACL_ENTRY_TYPE_ALLOW, 0},
        {ACL_EVERYONE, ACL_UNDEFINED_ID, 0x9248, ACL_ENTRY_TYPE_ALLOW, 0},
    };
    KCHECK_EQ(aclp->acl_cnt, 5u);
    for (unsigned i = 0; i < 5; i++)
        KCHECK(aclp->acl_entry[i].ae_tag == expected[i].ae_tag &&
               aclp->acl_entry[i].ae_perm == expected[i].ae_perm &&
               aclp->acl_entry[i].ae_entry_type == expected[i].ae_entry_type);
    acl_free(aclp);
}

KTEST(inherited_entries)
{
    acl *parent = acl_alloc(KM_SLEEP), *child = acl_alloc(KM_SLEEP);
    struct {
        std::uint16_t flags;
        bool directory;
        bool inherited;
        std::uint16_t result;
    } static constexpr cases[] = {
        {0, false, false, 0},
        {ACL_ENTRY_FILE_INHERIT, false, true, ACL_ENTRY_INHERITED},
        {ACL_ENTRY_FILE_INHERIT, true, true,
         ACL_ENTRY_FILE_INHERIT | ACL_ENTRY_INHERIT_ONLY | ACL_ENTRY_INHERITED},
        {ACL_ENTRY_FILE_INHERIT | ACL_ENTRY_NO_PROPAGATE_INHERIT, true, false, 0},
        {ACL_ENTRY_DIRECTORY_INHERIT, false, false, 0},
        {ACL_ENTRY_DIRECTORY_INHERIT | ACL_ENTRY_INHERIT_ONLY, true, true,
         ACL_ENTRY_DIRECTORY_INHERIT | ACL_ENTRY_INHERITED},
        {ACL_ENTRY_DIRECTORY_INHERIT | ACL_ENTRY_NO_PROPAGATE_INHERIT, true, true,
         ACL_ENTRY_INHERITED},
    };
    for (const auto &c : cases) {
        parent->acl_cnt = 1;
        parent->acl_entry[0] = {ACL_USER, 7, 0xfff9, ACL_ENTRY_TYPE_ALLOW, c.flags};
        // Emptied by hand, since compute_acl() asserts a count of 0.
        child->acl_cnt = 0;
        KCHECK_EQ(acl_nfs4_compute_inherited_acl(parent, child, 0600, 0, c.directory), 0);
        // Entries made from the mode do not have the tag ACL_USER, so one that does came from the
        // parent.
        const acl_entry *found = nullptr;
        for (unsigned i = 0; i < child->acl_cnt; i++)
            if (child->acl_entry[i].ae_tag == ACL_USER)
                found = &child->acl_entry[i];
        KCHECK_EQ(found != nullptr, c.inherited);
        if (found)
            KCHECK_EQ(found->ae_flags, c.result);
    }
    // 0600 needs no denials, so the parent's entries fill the child to the last place, and the
    // three that stand for the mode no longer fit.
    parent->acl_cnt = ACL_MAX_ENTRIES;
    for (acl_entry &ae : parent->acl_entry)
        ae = {ACL_USER, 7, 1, ACL_ENTRY_TYPE_ALLOW, ACL_ENTRY_FILE_INHERIT};
    child->acl_cnt = 0;
    KCHECK_EQ(acl_nfs4_compute_inherited_acl(parent, child, 0600, 0, false), ENOSPC);
    acl_free(parent);
    acl_free(child);
}

KTEST(good_posix_lists)
{
    acl *aclp = acl_alloc(KM_SLEEP);
    // Each entry gets id 5, named or not, which shows whether the check replaces it.
    auto check = [aclp](std::initializer_list<std::uint32_t> tags, std::uint32_t permissions = 7) {
        aclp->acl_cnt = 0;
        for (std::uint32_t tag : tags)
            aclp->acl_entry[aclp->acl_cnt++] = {tag, 5, permissions, 0, 0};
        return acl_posix1e_check(aclp);
    };
    KCHECK_EQ(check({ACL_USER_OBJ, ACL_GROUP_OBJ, ACL_OTHER}), 0);
    KCHECK_EQ(aclp->acl_entry[0].ae_id, ACL_UNDEFINED_ID);
    // A named user passes with a mask and, in the next case, fails without one.
    KCHECK_EQ(check({ACL_USER_OBJ, ACL_USER, ACL_GROUP_OBJ, ACL_MASK, ACL_OTHER}), 0);
    KCHECK_EQ(check({ACL_USER_OBJ, ACL_USER, ACL_GROUP_OBJ, ACL_OTHER}), EINVAL);
    KCHECK_EQ(check({ACL_USER_OBJ, ACL_GROUP_OBJ, ACL_OTHER, ACL_OTHER}), EINVAL);
    // 8 is outside the three bits for reading, writing and executing.
    KCHECK_EQ(check({ACL_USER_OBJ, ACL_GROUP_OBJ, ACL_OTHER}, 8), EINVAL);
    KCHECK_EQ(check({}), EINVAL);
    acl_free(aclp);
}
