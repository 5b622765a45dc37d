/*
 * Changes the user, group and login identity of a process for the system calls that ask for it.
 * The calls for user and group ids turn their arguments into three wanted ids and a word of
 * permission bits, and hand these to do_setresuid() or do_setresgid(). Those build a new
 * credential and swap it in between proc_crmod_enter() and proc_crmod_leave(), so that the check
 * and the change see the same present ids. The login name belongs to the session instead, and is
 * kept under proc_lock.
 */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/descriptor/uio.h"
#include "kern/print/printf.h"
#include "kern/process/identity.h"
#include "kern/process/pgrp.h"
#include "kern/process/uidinfo.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"

// An argument of -1 arrives as this value, so none of the calls here can set an id to it.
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

// `flags` has four bits for each wanted id: the lowest for the effective one, then the real, then
// the saved. In each group 1, 2 and 4 permit the present effective, real and saved id. Kauth is
// asked only when one of the three is not covered by its bits.
static int check_change(lwp *l, kauth_cred *cred, const three_ids &now, const three_ids &wanted,
                        unsigned flags)
{
    if (allowed(wanted.effective, now, flags) && allowed(wanted.real, now, flags >> 4) &&
        allowed(wanted.saved, now, flags >> 8))
        return 0;
    return kauth_authorize_process(cred, KAUTH_PROCESS_SETID, l->l_proc, nullptr, nullptr, nullptr);
}

// An id that is asked for but already in place is no change, and the old credential can stay.
static bool changes(const three_ids &now, const three_ids &wanted)
{
    return (wanted.real != UNCHANGED && wanted.real != now.real) ||
           (wanted.effective != UNCHANGED && wanted.effective != now.effective) ||
           (wanted.saved != UNCHANGED && wanted.saved != now.saved);
}

/* The process and its further threads count for another user. */
static void move_counts(const proc *p, uid_t from, uid_t to)
{
    // The first thread is covered by the count of processes: with 4 threads, one process and 3
    // threads move to the other user.
    const int threads = p->p_nlwps - 1;

    KASSERT_TEXT(mutex_owned(p->p_lock), "mutex_owned(p->p_lock)");
    chgproccnt(from, -1);
    chgproccnt(to, 1);
    if (threads) {
        chglwpcnt(from, -threads);
        chglwpcnt(to, threads);
    }
}

int do_setresuid(lwp *l, uid_t real, uid_t effective, uid_t saved, unsigned flags)
{
    const three_ids wanted = {real, effective, saved};
    // Allocated before the credentials are locked, so every way out has to pass it to
    // proc_crmod_leave(), as the one to keep or the one to drop.
    kauth_cred *fresh = kauth_cred_alloc();

    proc_crmod_enter();
    kauth_cred *cred = l->l_proc->p_cred;
    const three_ids now = {kauth_cred_getuid(cred), kauth_cred_geteuid(cred),
                           kauth_cred_getsvuid(cred)};
    const int error = check_change(l, cred, now, wanted, flags);
    if (error || !changes(now, wanted)) {
        // The process keeps its old credential, and the unused one is dropped.
        proc_crmod_leave(cred, fresh, false);
        return error;
    }

    // The copy comes first: ids that are UNCHANGED, and the groups, keep their values through it.
    kauth_cred_clone(cred, fresh);
    // Only the real id decides for whom the process counts; a new effective or saved one moves
    // nothing.
    if (real != UNCHANGED && real != now.real) {
        move_counts(l->l_proc, now.real, real);
        kauth_cred_setuid(fresh, real);
    }
    if (saved != UNCHANGED)
        kauth_cred_setsvuid(fresh, saved);
    if (effective != UNCHANGED)
        kauth_cred_seteuid(fresh, effective);
    proc_crmod_leave(fresh, cred, true);
    return 0;
}

// Goes the same way as do_setresuid(), but no counts move, since they are kept for users and not
// for groups.
int do_setresgid(lwp *l, gid_t real, gid_t effective, gid_t saved, unsigned flags)
{
    const three_ids wanted = {real, effective, saved};
    kauth_cred *fresh = kauth_cred_alloc();

    proc_crmod_enter();
    kauth_cred *cred = l->l_proc->p_cred;
    const three_ids now = {kauth_cred_getgid(cred), kauth_cred_getegid(cred),
                           kauth_cred_getsvgid(cred)};
    const int error = check_change(l, cred, now, wanted, flags);
    if (error || !changes(now, wanted)) {
        proc_crmod_leave(cred, fresh, false);
        return error;
    }

    kauth_cred_clone(cred, fresh);
    if (real != UNCHANGED)
        kauth_cred_setgid(fresh, real);
    if (saved != UNCHANGED)
        kauth_cred_setsvgid(fresh, saved);
    if (effective != UNCHANGED)
        kauth_cred_setegid(fresh, effective);
    proc_crmod_leave(fresh, cred, true);
    return 0;
}

int sys_setuid(lwp *l, const sys_setuid_args *uap, register_t *)
{
    // 0x222: without privilege, all three may only become the present real id.
    return do_setresuid(l, uap->uid, uap->uid, uap->uid, 0x222);
}

int sys_seteuid(lwp *l, const sys_seteuid_args *uap, register_t *)
{
    // 0x006: the effective id may become the real or the saved one. With real 100, effective 100
    // and saved 0, a change to 0 passes because of the saved id.
    return do_setresuid(l, UNCHANGED, uap->uid, UNCHANGED, 0x006);
}

int sys_setreuid(lwp *l, const sys_setreuid_args *uap, register_t *)
{
    const uid_t now = kauth_cred_getuid(l->l_cred);
    const uid_t real = uap->ruid == UNCHANGED ? now : uap->ruid;
    const uid_t effective = uap->euid == UNCHANGED ? kauth_cred_geteuid(l->l_cred) : uap->euid;

    // The saved id follows the new effective one only if the real id changes. With real 100,
    // effective 0 and saved 0, a call with (0, 100) gives 0, 100, 100; 0x737 lets this swap pass
    // without privilege.
    return do_setresuid(l, real, effective, real == now ? UNCHANGED : effective, 0x737);
}

int sys_setgid(lwp *l, const sys_setgid_args *uap, register_t *)
{
    return do_setresgid(l, uap->gid, uap->gid, uap->gid, 0x222);
}

int sys_setegid(lwp *l, const sys_setegid_args *uap, register_t *)
{
    return do_setresgid(l, UNCHANGED, uap->gid, UNCHANGED, 0x006);
}

int sys_setregid(lwp *l, const sys_setregid_args *uap, register_t *)
{
    const gid_t now = kauth_cred_getgid(l->l_cred);
    const gid_t real = uap->rgid == UNCHANGED ? now : uap->rgid;
    const gid_t effective = uap->egid == UNCHANGED ? kauth_cred_getegid(l->l_cred) : uap->egid;

    return do_setresgid(l, real, effective, real == now ? UNCHANGED : effective, 0x737);
}

int sys_setgroups(lwp *l, const sys_setgroups_args *uap, register_t *)
{
    kauth_cred *fresh = kauth_cred_alloc();
    const int error = kauth_cred_setgroups(fresh, reinterpret_cast<gid_t *>(uap->gidset),
                                           unsigned(uap->gidsetsize), UNCHANGED, UIO_USERSPACE);
    if (error) {
        // Nobody else has seen the new credential yet; once filled, it is handed to
        // kauth_proc_setgroups() and not freed here.
        kauth_cred_free(fresh);
        return error;
    }
    return kauth_proc_setgroups(l, fresh);
}

int sys___setlogin(lwp *l, const sys___setlogin_args *uap, register_t *)
{
    // One byte more than the session's field, for the null: a name may fill s_login to its last
    // byte, which then has no terminator. Hence the bounded compare and print below.
    char name[sizeof(session::s_login) + 1] = {};
    const proc *p = l->l_proc;

    if (int error = kauth_authorize_process(l->l_cred, KAUTH_PROCESS_SETID, l->l_proc, nullptr,
                                            nullptr, nullptr))
        return error;
    if (int error = copyinstr(reinterpret_cast<void *>(uap->namebuf), name, sizeof(name), nullptr))
        return error == ENAMETOOLONG ? EINVAL : error;

    mutex_guard guard(proc_lock);
    session *s = p->p_pgrp->pg_session;
    // Worth a warning only if a process other than the session's leader replaces a name that was
    // set before with a different one.
    if ((s->s_flags & S_LOGIN_SET) && s->s_leader != p &&
        strncmp(s->s_login, name, sizeof(s->s_login)) != 0)
        log(LOG_WARNING, "%s (pid %d) changing logname from %.*s to %s\n", p->p_comm, p->p_pid,
            int(sizeof(s->s_login)), s->s_login, name);
    s->s_flags |= S_LOGIN_SET;
    strncpy(s->s_login, name, sizeof(s->s_login));
    return 0;
}
