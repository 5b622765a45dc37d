/*
 * Changes the user ids, group ids, supplementary groups and login name of a process for system
 * calls. The id calls come down to change_ids, which takes the three wanted ids, a table of
 * accessors for users or for groups, and a word of permission bits. It fills a private copy of the
 * credential and puts that in place between proc_crmod_enter and proc_crmod_leave, so that the
 * three ids change together. A new real user id also moves the counts in uidinfo, and for that the
 * new user must have a record beforehand.
 */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/base/printf.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/proc.h"
#include "kern/process/syscalls.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/uio.h"

// What a program passes as -1: leave this id as it is.
static constexpr std::uint32_t UNCHANGED = ~0u;

struct three_ids {
    std::uint32_t real;
    std::uint32_t effective;
    std::uint32_t saved;
};

/* Is the id left alone, or one of the present ones that the bits name? */
static bool allowed(std::uint32_t id, const three_ids &now, unsigned bits)
{
    return id == UNCHANGED || ((bits & 1) && id == now.effective) ||
           ((bits & 2) && id == now.real) || ((bits & 4) && id == now.saved);
}

static int check_change(lwp *l, kauth_cred *cred, const three_ids &now, const three_ids &wanted,
                        unsigned flags)
{
    // Each id has its own four bits of the flags: the effective id the lowest, then the real, then
    // the saved. With 0x737 the effective and the saved id may take any of the three present
    // values, while the real id, with 3, may take the present effective or real one.
    if (allowed(wanted.effective, now, flags) && allowed(wanted.real, now, flags >> 4) &&
        allowed(wanted.saved, now, flags >> 8))
        return 0;
    // What the bits do not cover is not refused yet: a privileged caller may still do it.
    return kauth_authorize_process(cred, KAUTH_PROCESS_SETID, proc_of(l));
}

static bool changes(const three_ids &now, const three_ids &wanted)
{
    return (wanted.real != UNCHANGED && wanted.real != now.real) ||
           (wanted.effective != UNCHANGED && wanted.effective != now.effective) ||
           (wanted.saved != UNCHANGED && wanted.saved != now.saved);
}

/* The process and its further threads count for another user. */
static void move_counts(const proc *p, uid_t from, uid_t to) REQUIRES(p->p_lock)
{
    // The process count covers the first thread, so a process with 4 threads moves 1 process and 3
    // threads.
    const int threads = p->p_nlwps - 1;

    KASSERT(mutex_owned(p->p_lock));
    chgproccnt(from, -1);
    chgproccnt(to, 1);
    if (threads) {
        chglwpcnt(from, -threads);
        chglwpcnt(to, threads);
    }
}

/* User ids and group ids change by the same rules. */
struct id_kind {
    std::uint32_t (*real)(const kauth_cred *);
    std::uint32_t (*effective)(const kauth_cred *);
    std::uint32_t (*saved)(const kauth_cred *);
    void (*set_real)(kauth_cred *, std::uint32_t);
    void (*set_effective)(kauth_cred *, std::uint32_t);
    void (*set_saved)(kauth_cred *, std::uint32_t);
    bool is_counted;
};

static constexpr id_kind users = {
    kauth_cred_getuid,
    kauth_cred_geteuid,
    kauth_cred_getsvuid,
    kauth_cred_setuid,
    kauth_cred_seteuid,
    kauth_cred_setsvuid,
    true,
};
static constexpr id_kind groups = {
    kauth_cred_getgid,
    kauth_cred_getegid,
    kauth_cred_getsvgid,
    kauth_cred_setgid,
    kauth_cred_setegid,
    kauth_cred_setsvgid,
    false,
};

/* What the process will be counted for, and what it locks. UNCHANGED: nobody new. */
static uid_t find_newcomer(const three_ids &wanted)
{
    // The saved id is left out: no count goes by it, and uid_acting looks up the effective one.
    for (const uid_t id : {wanted.real, wanted.effective})
        if (id != UNCHANGED && !uid_lookup(id))
            return id;
    return UNCHANGED;
}

static int change_ids(lwp *l, const id_kind &kind, const three_ids &wanted, unsigned flags)
{
    // Allocated before proc_crmod_enter, so that nothing has to be allocated inside. Each way out
    // hands it to proc_crmod_leave.
    kauth_cred *fresh = kauth_cred_alloc();

    proc_crmod_enter();
    // Read after proc_crmod_enter, so that the check and the copy work from the same credential.
    kauth_cred *cred = proc_of(l)->p_cred;
    const three_ids now = {kind.real(cred), kind.effective(cred), kind.saved(cred)};
    const int error = check_change(l, cred, now, wanted, flags);
    if (error || !changes(now, wanted)) {
        // The first credential is the one that the process goes on with, the second the one that
        // is given up.
        proc_crmod_leave(cred, fresh, false);
        return error;
    }
    if (kind.is_counted) {
        /* Records stay for ever, so only who may be that user has one made. */
        if (const uid_t newcomer = find_newcomer(wanted); newcomer != UNCHANGED) {
            // uid_find may allocate, so the change is left first. The credential may be another
            // one afterwards, hence the fresh start with all checks. That happens at most twice,
            // for the real and for the effective id, because records stay.
            proc_crmod_leave(cred, fresh, false);
            uid_find(newcomer);
            return change_ids(l, kind, wanted, flags);
        }
    }

    kauth_cred_clone(cred, fresh);
    if (wanted.real != UNCHANGED) {
        // Counts go by the real id. Both users have a record by now, which chgproccnt asserts.
        if (kind.is_counted && wanted.real != now.real)
            move_counts(proc_of(l), now.real, wanted.real);
        kind.set_real(fresh, wanted.real);
    }
    if (wanted.saved != UNCHANGED)
        kind.set_saved(fresh, wanted.saved);
    if (wanted.effective != UNCHANGED)
        kind.set_effective(fresh, wanted.effective);
    // With true the process is also marked PK_SUGID; the ways out that change nothing pass false.
    proc_crmod_leave(fresh, cred, true);
    return 0;
}

/* Whoever names a real id, or becomes somebody else than that, does so for good. */
static int change_real_and_effective(lwp *l, const id_kind &kind, std::uint32_t real,
                                     std::uint32_t effective)
{
    const std::uint32_t now = kind.real(cred_of(l));
    // From real 100, effective 7 and saved 8, a call with 7 and 100 makes the saved id 100 too,
    // while one with -1 and -1 leaves it at 8.
    const bool for_good = real != UNCHANGED || (effective != UNCHANGED && effective != now);

    if (real == UNCHANGED)
        real = now;
    if (effective == UNCHANGED)
        effective = kind.effective(cred_of(l));
    return change_ids(l, kind, {real, effective, for_good ? effective : UNCHANGED}, 0x737);
}

/* To one that a program names: nobody has the id that stands for none. */
static int change_to(lwp *l, const id_kind &kind, const three_ids &wanted, unsigned flags)
{
    // The callers put the program's id in the effective place, whatever else they set, so this one
    // test is enough.
    return wanted.effective == UNCHANGED ? EINVAL : change_ids(l, kind, wanted, flags);
}

int do_setresuid(lwp *l, uid_t real, uid_t effective, uid_t saved, unsigned flags)
{
    return change_ids(l, users, {real, effective, saved}, flags);
}

int do_setresgid(lwp *l, gid_t real, gid_t effective, gid_t saved, unsigned flags)
{
    return change_ids(l, groups, {real, effective, saved}, flags);
}

int sys_setuid(lwp *l, const sys_setuid_args *uap, register_t *)
{
    // 2 in each place: without privilege the ids may become the present real one. With real 100
    // and saved 0, asking for 0 is therefore left to kauth.
    return change_to(l, users, {uap->uid, uap->uid, uap->uid}, 0x222);
}

int sys_seteuid(lwp *l, const sys_seteuid_args *uap, register_t *)
{
    // 6 in the lowest place: the present real or saved id, so a set-id program can switch to and
    // fro.
    return change_to(l, users, {UNCHANGED, uap->uid, UNCHANGED}, 0x006);
}

int sys_setreuid(lwp *l, const sys_setreuid_args *uap, register_t *)
{
    return change_real_and_effective(l, users, uap->ruid, uap->euid);
}

int sys_setgid(lwp *l, const sys_setgid_args *uap, register_t *)
{
    return change_to(l, groups, {uap->gid, uap->gid, uap->gid}, 0x222);
}

int sys_setegid(lwp *l, const sys_setegid_args *uap, register_t *)
{
    return change_to(l, groups, {UNCHANGED, uap->gid, UNCHANGED}, 0x006);
}

int sys_setregid(lwp *l, const sys_setregid_args *uap, register_t *)
{
    return change_real_and_effective(l, groups, uap->rgid, uap->egid);
}

int sys_setgroups(lwp *l, const sys_setgroups_args *uap, register_t *)
{
    // If the groups cannot be copied in, the guard drops the credential; keep() hands it on
    // otherwise.
    cred_guard fresh(kauth_cred_alloc());
    if (int error = kauth_cred_setgroups(fresh, uap->gidset.pointer(), unsigned(uap->gidsetsize),
                                         UNCHANGED, UIO_USERSPACE))
        return error;
    return kauth_proc_setgroups(l, fresh.keep());
}

int sys___setlogin(lwp *l, const sys___setlogin_args *uap, register_t *)
{
    // One byte more than the session has: a name that fills s_login still fits with its
    // terminator, and a longer one fails with ENAMETOOLONG, which becomes EINVAL.
    char name[sizeof(session::s_login) + 1] = {};
    const proc *p = proc_of(l);

    if (int error = kauth_authorize_process(cred_of(l), KAUTH_PROCESS_SETID, proc_of(l)))
        return error;
    if (int error = copyinstr(uap->namebuf, name, sizeof(name), nullptr))
        return error == ENAMETOOLONG ? EINVAL : error;

    mutex_guard guard(proc_lock);
    session *s = p->p_pgrp->pg_session;
    // A name that fills s_login has no terminator there, hence the bounded compare and print. A
    // change by another process than the leader is logged, but still made.
    if ((s->s_flags & S_LOGIN_SET) && s->s_leader != p &&
        strncmp(s->s_login, name, sizeof(s->s_login)) != 0)
        log(LOG_WARNING, "%s (pid %d) changing logname from %.*s to %s\n", p->p_comm, p->p_pid,
            int(sizeof(s->s_login)), s->s_login, name);
    s->s_flags |= S_LOGIN_SET;
    strncpy(s->s_login, name, sizeof(s->s_login));
    return 0;
}
