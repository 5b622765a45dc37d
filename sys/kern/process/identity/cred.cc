/*
 * Decides who may see or change a process, and replaces the credentials of the current one.
 * proc_listen registers a listener that either allows a request or defers it. A change of
 * credentials runs between proc_crmod_enter, which returns with p_lock held, and proc_crmod_leave,
 * which installs the new ones and releases the lock. The rest serves the sysctl nodes for
 * processes and lends out address spaces by reference.
 */
#include "kern/process/identity/cred.h"
#include "abi/errno.h"
#include "abi/procinfo.h"
#include "kern/auth/kauth.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/process/report/describe.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "uvm/map/map.h"

/* Kernel addresses in what programs see: 0 none, 1 to who may read kernel memory, 2 all. */
static constinit int kern_expose_address = 1;

int proc_uidmatch(kauth_cred *cred, kauth_cred *target)
{
    // The real user must be both the real and the saved one of the target. A program that user 100
    // started but whose saved id is 0 thus gives EPERM.
    const uid_t uid = kauth_cred_getuid(cred);
    const gid_t gid = kauth_cred_getgid(target);
    int is_member = 0;

    if (uid != kauth_cred_getuid(target) || uid != kauth_cred_getsvuid(target) ||
        gid != kauth_cred_getsvgid(target))
        return EPERM;
    // A lookup that fails counts as not being a member.
    return kauth_cred_ismember_gid(cred, gid, &is_member) == 0 && is_member ? 0 : EPERM;
}

static bool may_see(kauth_cred *cred, const proc *p, int request)
{
    switch (request) {
    case KAUTH_REQ_PROCESS_SEE_ARGS:
    case KAUTH_REQ_PROCESS_SEE_ENTRY:
    case KAUTH_REQ_PROCESS_SEE_OPENFILES:
    case KAUTH_REQ_PROCESS_SEE_RECORD:
        return true;
    // The environment is for the owner alone, and not when the saved id differs from the real one.
    case KAUTH_REQ_PROCESS_SEE_ENV:
        return kauth_cred_getuid(cred) == kauth_cred_getuid(p->p_cred) &&
               kauth_cred_getuid(cred) == kauth_cred_getsvuid(p->p_cred);
    // Looks at the process and not at the credentials: with the setting at 1, the process must
    // have PK_KMEM.
    case KAUTH_REQ_PROCESS_SEE_KERNADDR:
        return kern_expose_address == 2 || (kern_expose_address == 1 && (p->p_flag & PK_KMEM));
    default:
        return false;
    }
}

static int proc_listener_cb(kauth_cred *cred, std::uint64_t action, void *, void *target,
                            void *argument, void *, void *)
{
    /* An unprivileged user may not take the last places in the table. */
    constexpr long reserved = 5;
    auto *p = static_cast<proc *>(target);
    // The pointer carries a plain number: the kind of request for KAUTH_PROCESS_SEE, the count of
    // processes for KAUTH_PROCESS_FORK.
    const auto number = reinterpret_cast<long>(argument);
    bool allow = false;

    switch (action) {
    case KAUTH_PROCESS_SEE:
        allow = may_see(cred, p, number);
        break;
    case KAUTH_PROCESS_FORK:
        // With maxproc at 100, counts up to 94 are allowed and 95 is not.
        allow = number < maxproc - reserved;
        break;
    case KAUTH_PROCESS_CORENAME:
    case KAUTH_PROCESS_STOPFLAG:
        allow = proc_uidmatch(cred, p->p_cred) == 0;
        break;
    }
    // Deferring is no refusal; another listener may still allow the action.
    return allow ? KAUTH_RESULT_ALLOW : KAUTH_RESULT_DEFER;
}

void proc_listen()
{
    kauth_listen_for("org.quarix.kauth.process", proc_listener_cb,
                     kauth_numbers({KAUTH_PROCESS_SEE, KAUTH_PROCESS_FORK, KAUTH_PROCESS_CORENAME,
                                    KAUTH_PROCESS_STOPFLAG}));
}

int get_expose_address(proc *p)
{
    // kauth answers 0 for yes, so the comparison turns this into 1 for yes and 0 for no.
    return kauth_authorize_process(curlwp->l_cred, KAUTH_PROCESS_SEE, p,
                                   KAUTH_ARG(KAUTH_REQ_PROCESS_SEE_KERNADDR)) == 0;
}

static int sysctl_kern_expose_address(const sysctl_request *r, const sysctlnode *node)
{
    // Starts as the present value, which is what a reader gets. The setting changes only after the
    // checks of privilege and range.
    int wanted = kern_expose_address, error;

    if (!sysctl_new_int(r, node, &wanted, &error))
        return error;
    if (kauth_authorize_system(curlwp->l_cred, KAUTH_SYSTEM_KERNADDR))
        return EPERM;
    if (wanted < 0 || wanted > 2)
        return EINVAL;
    kern_expose_address = wanted;
    return 0;
}

void procinit_sysctl()
{
    const sysctl_item items[] = {
        {.number = CTL_CREATE,
         .name = "expose_address",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_READWRITE,
         .handler = sysctl_kern_expose_address},
        {.number = KERN_PROC, .name = "proc", .type = CTLTYPE_STRUCT, .handler = sysctl_doeproc},
        {.number = KERN_PROC2, .name = "proc2", .type = CTLTYPE_STRUCT, .handler = sysctl_doeproc},
        {.number = KERN_LWP, .name = "lwp", .type = CTLTYPE_NODE, .handler = sysctl_kern_lwp},
    };
    sysctl_create_items(CTL_KERN, items);
}

void proc_crmod_enter()
{
    lwp *l = curlwp;
    proc *p = l->l_proc;

    /*
     * The name of core files was chosen by somebody who may not write where the new one may.
     * Another thread can choose one the next moment, whether this one looks with the lock or
     * without.
     */
    if (read_unlocked(p->p_limit->pl_corename) != defcorename)
        lim_setcorename(p, defcorename, 0);

    mutex_enter(curproc()->p_lock);
    // Another thread may have changed the credentials since this one last took them over, so it
    // catches up before the caller derives new ones.
    if (l->l_cred != p->p_cred) {
        kauth_cred *old = l->l_cred;
        kauth_cred_hold(p->p_cred);
        l->l_cred = p->p_cred;
        kauth_cred_free(old);
    }
}

// Takes over the caller's references to `fresh`, which p_cred keeps, and to `old`, which is
// dropped here. Null or unchanged `fresh` installs nothing. The caller must hold p_lock, as
// proc_crmod_enter leaves it, and loses it here.
void proc_crmod_leave(kauth_cred *fresh, kauth_cred *old, bool setid)
{
    lwp *l = curlwp;
    proc *p = l->l_proc;
    kauth_cred *cached = nullptr;

    KASSERT(mutex_owned(p->p_lock));
    if (fresh && fresh != p->p_cred) {
        p->p_cred = fresh;
        for (lwp &other : p->p_lwps) {
            if (&other == l)
                continue;
            // The other threads keep their old l_cred for now; the mark and the request for work
            // on return to user mode let them take over the new one themselves.
            other.l_prflag |= LPR_CRMOD;
            lwp_lock(&other);
            lwp_need_userret(&other);
            lwp_unlock(&other);
        }
        // A second reference, for l_cred beside p_cred.
        kauth_cred_hold(fresh);
        cached = l->l_cred;
        l->l_cred = fresh;
    }
    if (setid)
        p->p_flag |= PK_SUGID;
    mutex_exit(curproc()->p_lock);

    // The references are dropped only after the lock is released, when neither p_cred nor l_cred
    // points to them any more.
    if (cached)
        kauth_cred_free(cached);
    if (old)
        kauth_cred_free(old);
}

int proc_vmspace_getref(proc *p, vmspace **result)
{
    // A process that is exiting is refused to others but may still get its own space. On EFAULT no
    // reference is taken and the result is not written.
    vmspace *vm = p->p_vmspace;

    /* A process that was just created may have no space yet; exec empties the old one. */
    if ((p != curlwp->l_proc && (p->p_sflag & PS_WEXIT)) || !vm || vm->vm_refcnt == 0 ||
        (vm->vm_map_.flags & VM_MAP_DYING))
        return EFAULT;
    // This reference belongs to the caller, who must give it back.
    uvmspace_addref(vm);
    *result = vm;
    return 0;
}
