/* The groups of a credential, and credentials in the records that programs see. */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/auth/cred_check.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/uio.h"

unsigned kauth_cred_ngroups(const kauth_cred *cred)
{
    CHECK_CRED(cred);
    return cred->cr_ngroups;
}

gid_t kauth_cred_group(const kauth_cred *cred, unsigned idx)
{
    CHECK_CRED(cred);
    KASSERT(idx < cred->cr_ngroups);
    return cred->cr_groups[idx];
}

// Looks only at the slots in use, so asking for NO_GROUP does not find the filler behind the last
// group.
static bool has_group(const kauth_cred *cred, gid_t gid)
{
    for (unsigned i = 0; i < cred->cr_ngroups; i++) {
        if (cred->cr_groups[i] == gid)
            return true;
    }
    return false;
}

// The return value is always 0 and the answer is in *resultp. The effective group does not count
// here unless it is also in the list, unlike in kauth_cred_groupmember.
int kauth_cred_ismember_gid(const kauth_cred *cred, gid_t gid, int *resultp)
{
    CHECK_CRED(cred);
    KASSERT(resultp != NULL);
    *resultp = has_group(cred, gid);
    return 0;
}

int kauth_cred_groupmember(const kauth_cred *cred, gid_t gid)
{
    CHECK_CRED(cred);
    return cred->cr_egid == gid || has_group(cred, gid) ? 0 : -1;
}

int kauth_cred_setgroups(kauth_cred *cred, const gid_t *groups, std::size_t count, uid_t,
                         uio_seg segment)
{
    CHECK_PRIVATE(cred);
    // Refused before anything is written, so the old groups remain.
    if (count > NGROUPS)
        return EINVAL;

    // The list is read straight into the credential, so a failed copyin may leave it half
    // replaced. The count then becomes 0 and the loop below clears every slot: the result is no
    // group at all, not the old ones. With a count of 0, copyin is not called and the user's
    // pointer is not touched.
    int error = 0;
    if (segment == UIO_SYSSPACE)
        memcpy(cred->cr_groups, groups, count * sizeof(gid_t));
    else if (count > 0)
        error = copyin(as_user_ptr(groups), cred->cr_groups, count * sizeof(gid_t));

    cred->cr_ngroups = error ? 0 : count;
    for (unsigned i = cred->cr_ngroups; i < NGROUPS; i++)
        cred->cr_groups[i] = NO_GROUP;
    return error;
}

int kauth_cred_getgroups(const kauth_cred *cred, gid_t *groups, std::size_t count, uio_seg segment)
{
    KASSERT(cred != NULL);
    // Asking for more than there are is an error, while asking for fewer gives the first ones.
    // With 3 groups, 4 gives EINVAL and 2 the first two.
    if (count > cred->cr_ngroups)
        return EINVAL;
    if (segment == UIO_USERSPACE)
        return copyout(cred->cr_groups, as_user_ptr(groups), count * sizeof(gid_t));
    memcpy(groups, cred->cr_groups, count * sizeof(gid_t));
    return 0;
}

int kauth_uucred_to_cred(kauth_cred *cred, const uucred *uuc)
{
    CHECK_CRED(cred);
    KASSERT(uuc != NULL);

    // Overwrites the count, so the caller must be the only holder. It also meets what
    // kauth_cred_setgroups demands.
    cred->cr_refcnt = 1;
    cred->cr_uid = cred->cr_euid = cred->cr_svuid = uuc->cr_uid;
    cred->cr_gid = cred->cr_egid = cred->cr_svgid = uuc->cr_gid;
    // A count outside the range is not refused but taken as NGROUPS, so both -1 and 40 use the
    // record's first NGROUPS slots.
    const bool fits = uuc->cr_ngroups >= 0 && unsigned(uuc->cr_ngroups) <= NGROUPS;
    return kauth_cred_setgroups(cred, uuc->cr_groups, fits ? uuc->cr_ngroups : NGROUPS, -1,
                                UIO_SYSSPACE);
}

// The record has one user and one group, and they are the effective ones. Its slots behind the
// last group keep what the caller had there.
void kauth_cred_to_uucred(uucred *uuc, const kauth_cred *cred)
{
    CHECK_CRED(cred);
    KASSERT(uuc != NULL);

    uuc->cr_uid = cred->cr_euid;
    uuc->cr_gid = cred->cr_egid;
    uuc->cr_ngroups = cred->cr_ngroups;
    memcpy(uuc->cr_groups, cred->cr_groups, cred->cr_ngroups * sizeof(gid_t));
}

int kauth_cred_uucmp(const kauth_cred *cred, const uucred *uuc)
{
    CHECK_CRED(cred);
    KASSERT(uuc != NULL);

    if (cred->cr_euid != uuc->cr_uid || cred->cr_egid != uuc->cr_gid ||
        int(cred->cr_ngroups) != uuc->cr_ngroups)
        return 1;
    // The counts are equal by now, so one index bound serves both lists. The order does not
    // matter: 7, 20, 5 equals 5, 7, 20.
    for (unsigned i = 0; i < cred->cr_ngroups; i++) {
        if (!has_group(cred, uuc->cr_groups[i]))
            return 1;
    }
    return 0;
}

void kauth_cred_toucred(const kauth_cred *cred, ucred *uc)
{
    CHECK_CRED(cred);
    KASSERT(uc != NULL);

    // The count as it is at this moment; other holders may change it right afterwards.
    uc->cr_ref = cred->cr_refcnt;
    uc->cr_uid = cred->cr_euid;
    uc->cr_gid = cred->cr_egid;
    uc->cr_ngroups = cred->cr_ngroups;
    memcpy(uc->cr_groups, cred->cr_groups, cred->cr_ngroups * sizeof(gid_t));
}

// Gives the real and saved ids, which complement the effective ones from kauth_cred_toucred. The
// pointer to the ucred is left 0.
void kauth_cred_topcred(const kauth_cred *cred, pcred *pc)
{
    CHECK_CRED(cred);
    KASSERT(pc != NULL);
    *pc = {
        .pc_ucred = 0,
        .p_ruid = cred->cr_uid,
        .p_svuid = cred->cr_svuid,
        .p_rgid = cred->cr_gid,
        .p_svgid = cred->cr_svgid,
        .p_refcnt = cred->cr_refcnt,
    };
}
