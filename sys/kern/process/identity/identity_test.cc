/*
 * Checks by which rules user ids change, who may see an environment, and that the counts of a user
 * do not wrap. become() puts a credential in place without asking for permission; each case then
 * makes one real system call and compares ids, user records, the process count and PK_SUGID.
 * Because this changes who the process is, it runs in a process started for it.
 */
#include "kern/auth/kauth.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/syscalls.h"
#include "kern/test/processes.h"
#include "kern/thread/head.h"
#include "kern/thread/lwp.h"

// Signed, so that a case can say -1 for an id to be left alone; the wrappers convert it.
struct ids {
    int real, effective, saved;
    bool operator==(const ids &) const = default;
};

static ids present()
{
    const kauth_cred *cred = cred_of(curlwp);
    return {int(kauth_cred_getuid(cred)), int(kauth_cred_geteuid(cred)),
            int(kauth_cred_getsvuid(cred))};
}

/* As if a program of that owner had been started. */
static void become(const ids &wanted)
{
    kauth_cred *cred = kauth_cred_alloc();
    kauth_cred *old = curproc()->p_cred;

    kauth_cred_clone(old, cred);
    kauth_cred_setuid(cred, wanted.real);
    kauth_cred_seteuid(cred, wanted.effective);
    kauth_cred_setsvuid(cred, wanted.saved);
    // The records must exist before the counts move, as chgproccnt asserts them. The old user is
    // read while the old credential is still held.
    uid_find(wanted.real);
    uid_find(wanted.effective);
    chgproccnt(kauth_cred_getuid(old), -1);
    chgproccnt(wanted.real, 1);
    proc_crmod_enter();
    proc_crmod_leave(cred, old, false);
}

static int setuid(const ids &to)
{
    const sys_setuid_args arguments = {uid_t(to.real)};
    return sys_setuid(curlwp, &arguments, nullptr);
}

static int seteuid(const ids &to)
{
    const sys_seteuid_args arguments = {uid_t(to.effective)};
    return sys_seteuid(curlwp, &arguments, nullptr);
}

static int setreuid(const ids &to)
{
    const sys_setreuid_args arguments = {uid_t(to.real), uid_t(to.effective)};
    return sys_setreuid(curlwp, &arguments, nullptr);
}

static void change_identity()
{
    // A call reads just the fields it needs: setuid the real id and seteuid the effective one. In
    // {100} or {0, 7} the rest is filler.
    static constexpr struct {
        ids before;
        int (*call)(const ids &);
        ids wanted;
        int error;
        ids after;
    } cases[] = {
        {{100, 0, 0}, setuid, {100}, 0, {100, 100, 100}}, /* a set-id program steps down */
        {{100, 100, 0}, setuid, {0}, EPERM, {100, 100, 0}},
        {{100, 100, 7}, seteuid, {0, 7}, 0, {100, 7, 7}},
        {{100, 100, 7}, seteuid, {0, 8}, EPERM, {100, 100, 7}},
        {{100, 7, 7}, seteuid, {0, 100}, 0, {100, 100, 7}},
        {{100, 7, 8}, setreuid, {-1, -1}, 0, {100, 7, 8}},
        {{100, 7, 8}, setreuid, {7, 100}, 0, {7, 100, 100}},
        {{100, 7, 8}, setreuid, {9, -1}, EPERM, {100, 7, 8}},
        {{0, 0, 0}, setreuid, {5, 6}, 0, {5, 6, 6}},
        {{0, 0, 0}, setuid, {5}, 0, {5, 5, 5}},
    };

    for (auto &c : cases) {
        become(c.before);
        curproc()->p_flag &= ~PK_SUGID;
        KCHECK_EQ(c.call(c.wanted), c.error);
        KCHECK(present() == c.after);
        KCHECK(uid_lookup(uid_t(c.after.effective)));
        // A difference of 0 reads the count. The users of the cases have this one process; user 0
        // would have the other nprocs - 1 as well.
        KCHECK_EQ(chgproccnt(c.after.real, 0), 1 + (c.after.real == 0) * int(nprocs - 1));
        // A refused call, or one that leaves the ids as they were, must not mark the process.
        KCHECK_EQ((curproc()->p_flag & PK_SUGID) != 0, !(c.before == c.after));
    }
    KCHECK(!uid_lookup(9)); /* who is refused leaves nothing behind */
    become({0, 0, 0});
    curproc()->p_flag &= ~PK_SUGID;
}

KTEST(ids_change_to_those_that_the_process_has)
{
    run_process(change_identity);
}

static int see(int what, const proc *of)
{
    return kauth_authorize_process(curlwp->l_cred, KAUTH_PROCESS_SEE, const_cast<proc *>(of),
                                   KAUTH_ARG(what));
}

/* Passwords are found in there. */
static void look_at_environments()
{
    const proc *self = curlwp->l_proc;

    KCHECK_EQ(see(KAUTH_REQ_PROCESS_SEE_ENV, &proc0), 0);
    become({100, 100, 100});
    KCHECK_EQ(see(KAUTH_REQ_PROCESS_SEE_ENV, self), 0);
    KCHECK_EQ(see(KAUTH_REQ_PROCESS_SEE_ENV, &proc0), EPERM);
    KCHECK_EQ(see(KAUTH_REQ_PROCESS_SEE_ARGS, &proc0), 0);
    // Real and effective id are the same as in the allowed case above; the saved 0 alone makes the
    // difference.
    become({100, 100, 0}); /* a set-id program */
    KCHECK_EQ(see(KAUTH_REQ_PROCESS_SEE_ENV, self), EPERM);
    become({0, 0, 0});
}

KTEST(environments_are_private)
{
    run_process(look_at_environments);
}

/* Without a limit, a count ends where it would begin again. */
KTEST(counts_of_users_do_not_wrap)
{
    constexpr auto COUNT = &uidinfo::ui_sbsize;
    constexpr unsigned MOST = ~0u;
    static constinit uidinfo user = {.ui_uid = 1000};

    // From MOST - 5, 6 more would be one too many, and 5 more reach MOST exactly.
    KCHECK(uid_take(&user, COUNT, MOST - 5, UINT64_MAX));
    KCHECK(!uid_take(&user, COUNT, 6, UINT64_MAX) && !uid_take(&user, COUNT, MOST, UINT64_MAX));
    KCHECK(uid_take(&user, COUNT, 5, UINT64_MAX) && user.ui_sbsize == MOST);
    uid_give(&user, COUNT, MOST);
    // The count is back at 0 here, so now the limit of 5 decides.
    KCHECK(!uid_take(&user, COUNT, 6, 5) && uid_take(&user, COUNT, 5, 5));
    KCHECK_EQ(user.ui_sbsize, 5);
}
