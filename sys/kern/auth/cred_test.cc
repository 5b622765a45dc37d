/*
 * Tests credentials through their functions and, in places, by looking at cr_groups directly. A
 * new credential has a single reference, so the setters accept it, and each test frees the
 * credentials it allocated or copied. Covered are copying, group lists, matching of users,
 * conversion from a uucred record and data under keys.
 */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include <initializer_list>

// One more than a credential can take, for the case that has to be refused. The first three are
// out of order, so a search that expects sorted groups would show.
static constexpr gid_t groups[NGROUPS + 1] = {7,   20,  5,   100, 101, 102, 103, 104, 105,
                                              106, 107, 108, 109, 110, 111, 112, 113};

KTEST(only_a_shared_credential_is_copied)
{
    kauth_cred *cred = kauth_cred_alloc();
    kauth_cred_setuid(cred, 1000);
    kauth_cred_seteuid(cred, 1001);
    kauth_cred_setsvgid(cred, 50);
    KCHECK_EQ(kauth_cred_setgroups(cred, groups, 3, -1, UIO_SYSSPACE), 0);
    // The caller is the only holder, so the same credential has to come back.
    KCHECK_EQ(kauth_cred_copy(cred), cred);

    // The second reference makes it shared. kauth_cred_copy uses up one of the two, which leaves
    // cred and copy with one each, and each is freed once below.
    kauth_cred_hold(cred);
    kauth_cred *copy = kauth_cred_copy(cred);
    KREQUIRE(copy != cred);
    KCHECK_EQ(kauth_cred_getrefcnt(cred), 1);
    KCHECK_EQ(kauth_cred_getrefcnt(copy), 1);
    KCHECK_EQ(kauth_cred_getuid(copy), 1000);
    KCHECK_EQ(kauth_cred_geteuid(copy), 1001);
    KCHECK_EQ(kauth_cred_getsvgid(copy), 50);
    KCHECK_EQ(memcmp(copy->cr_groups, cred->cr_groups, sizeof(cred->cr_groups)), 0);
    kauth_cred_free(cred);
    kauth_cred_free(copy);
}

KTEST(groups)
{
    kauth_cred *cred = kauth_cred_alloc();
    gid_t got[NGROUPS];
    int member;

    KCHECK_EQ(kauth_cred_setgroups(cred, groups, NGROUPS, -1, UIO_SYSSPACE), 0);
    // The refused call must leave the earlier list as it was, which the next two lines confirm.
    KCHECK_EQ(kauth_cred_setgroups(cred, groups, NGROUPS + 1, -1, UIO_SYSSPACE), EINVAL);
    KCHECK_EQ(kauth_cred_getgroups(cred, got, NGROUPS, UIO_SYSSPACE), 0);
    KCHECK_EQ(memcmp(got, groups, sizeof(got)), 0);

    /* Nothing of the longer list stays. */
    KCHECK_EQ(kauth_cred_setgroups(cred, groups, 3, -1, UIO_SYSSPACE), 0);
    // One more than the 3 groups now set.
    KCHECK_EQ(kauth_cred_getgroups(cred, got, 4, UIO_SYSSPACE), EINVAL);
    for (unsigned i = 3; i < NGROUPS; i++)
        KCHECK_EQ(cred->cr_groups[i], 0xffffffff);

    // 44 is the effective group but not in the list, so the two questions have different answers.
    kauth_cred_setegid(cred, 44);
    kauth_cred_ismember_gid(cred, 44, &member);
    KCHECK_EQ(member, 0);
    KCHECK_EQ(kauth_cred_groupmember(cred, 44), 0);
    kauth_cred_ismember_gid(cred, 5, &member);
    KCHECK_EQ(member, 1);
    // 100 was fourth in the longer list and must not be found any more.
    KCHECK_EQ(kauth_cred_groupmember(cred, 100), -1);

    /* A bad address leaves it in no group at all. */
    auto nowhere = reinterpret_cast<const gid_t *>(0x80000000);
    KCHECK_EQ(kauth_cred_setgroups(cred, nowhere, 2, -1, UIO_USERSPACE), EFAULT);
    KCHECK_EQ(kauth_cred_ngroups(cred), 0);
    // 7 was the first group before the failed call, so the old list is gone too.
    KCHECK_EQ(kauth_cred_groupmember(cred, 7), -1);
    kauth_cred_free(cred);
}

KTEST(users_match_by_real_and_effective_id)
{
    // The first four cases match through one pair each: real with effective, effective with real,
    // real with real, effective with effective. In the last one all four ids differ.
    static constexpr struct {
        uid_t uid1, euid1, uid2, euid2;
        int match;
    } cases[] = {
        {1, 2, 3, 1, 1}, {1, 2, 2, 3, 1}, {1, 2, 1, 3, 1}, {1, 2, 3, 2, 1}, {1, 2, 3, 4, 0}};
    kauth_cred *a = kauth_cred_alloc();
    kauth_cred *b = kauth_cred_alloc();

    for (auto &c : cases) {
        kauth_cred_setuid(a, c.uid1);
        kauth_cred_seteuid(a, c.euid1);
        kauth_cred_setuid(b, c.uid2);
        kauth_cred_seteuid(b, c.euid2);
        KCHECK_EQ(kauth_cred_uidmatch(a, b), c.match);
    }
    kauth_cred_free(a);
    kauth_cred_free(b);
}

KTEST(records_of_programs)
{
    kauth_cred *cred = kauth_cred_alloc();
    uucred record = {.cr_uid = 8, .cr_gid = 9, .cr_ngroups = 3};
    // Fills the whole array although cr_ngroups is 3, so that the larger counts tried below find
    // groups there.
    memcpy(record.cr_groups, groups, sizeof(record.cr_groups));

    KCHECK_EQ(kauth_uucred_to_cred(cred, &record), 0);
    // The record has a single user id, which becomes the real, effective and saved one.
    KCHECK_EQ(kauth_cred_getsvuid(cred), 8);
    KCHECK_EQ(kauth_cred_uucmp(cred, &record), 0);
    // Turns 5 into 6, a group that the credential does not have, while the counts stay equal.
    record.cr_groups[2]++;
    KCHECK_EQ(kauth_cred_uucmp(cred, &record), 1);

    // Counts that no list can have are taken as a full list, without an error.
    for (int count : {-1, 40}) {
        record.cr_ngroups = count;
        KCHECK_EQ(kauth_uucred_to_cred(cred, &record), 0);
        KCHECK_EQ(kauth_cred_ngroups(cred), NGROUPS);
    }
    kauth_cred_free(cred);
}

KTEST(data_under_keys)
{
    kauth_cred *cred = kauth_cred_alloc();
    kauth_key *first, *second;
    int data;

    KREQUIRE(kauth_register_key("first", &first) == 0);
    KREQUIRE(kauth_register_key("second", &second) == 0);
    // Only the second key gets a value, so a null under the first shows that the keys are
    // separate. data itself is not read; its address alone is compared.
    kauth_cred_setdata(cred, second, &data);
    KCHECK_EQ(kauth_cred_getdata(cred, first), nullptr);
    KCHECK_EQ(kauth_cred_getdata(cred, second), &data);
    kauth_deregister_key(second);
    kauth_deregister_key(first);
    kauth_cred_free(cred);
}
