/* Who is traced, for what, and into which file. */
#include "abi/errno.h"
#include "io/descriptor/filedesc.h"
#include "kern/auth/kauth.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "kern/trace/ktrace.h"
#include "kern/trace/ktrace_impl.h"
#include "kern/trace/syscalls.h"
#include "vfs/file/vnops.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/losses.h"
#include <climits>

namespace
{

/* What a call wants to be done to each process that it is about. */
struct trace_request {
    int operation;
    unsigned facilities;
    // Null unless the operation is to set; then it carries the reference from ktd_obtain until the
    // walk over the processes is done.
    ktrace_file *file;

    bool change(proc *) const REQUIRES(proc_lock);
    bool change_all(proc *) const REQUIRES(proc_lock); /* with its descendants, if it says so */
    int change_chosen(pid_t) const REQUIRES(proc_lock);
};

} // namespace

/* Only the user himself, of a process that has always been his. */
static int ktrace_listener_cb(kauth_cred *cred, std::uint64_t, void *, void *target, void *request,
                              void *, void *)
{
    const auto p = static_cast<const proc *>(target);

    // To defer is not to refuse: another listener may still allow it.
    if (request == KAUTH_ARG(KAUTH_REQ_PROCESS_KTRACE_PERSISTENT) ||
        (p->p_traceflag & KTR_PERSISTENT) || (p->p_flag & PK_SUGID))
        return KAUTH_RESULT_DEFER;
    const kauth_cred *its = p->p_cred;
    // The caller's effective and real user must match the target's real and saved one. A caller
    // with real user 1000 but effective user 0 does not match a process of user 1000 here.
    const bool same = kauth_cred_geteuid(cred) == kauth_cred_getuid(its) &&
                      kauth_cred_getuid(cred) == kauth_cred_getsvuid(its) &&
                      kauth_cred_getgid(cred) == kauth_cred_getgid(its) &&
                      kauth_cred_getgid(cred) == kauth_cred_getsvgid(its);
    return same ? KAUTH_RESULT_ALLOW : KAUTH_RESULT_DEFER;
}

static bool may_trace(proc *p, unsigned long request)
{
    return kauth_authorize_process(cred_of(curlwp), KAUTH_PROCESS_KTRACE, p, KAUTH_ARG(request)) ==
           0;
}

bool ktrcanset(proc *p)
{
    return may_trace(p, 0);
}

// True if the process was changed. A refusal is no error by itself, as change_chosen fails only
// when not one process could be changed.
bool trace_request::change(proc *p) const
{
    const unsigned version = unsigned(operation) & KTR_VERSION;
    mutex_guard guard(*p->p_lock);

    /* The writers are threads of the kernel. Who ends would not give the file back. */
    if ((p->p_flag & PK_SYSTEM) || P_ZOMBIE(p))
        return false;
    if (version >> KTR_VERSION_SHIFT > 2 || !ktrcanset(p))
        return false;
    const bool set = (operation & KTROP_MASK) == KTROP_SET;
    // Being refused this does not stop the tracing; it only goes on without KTR_PERSISTENT.
    const bool persistent = set && may_trace(p, KAUTH_REQ_PROCESS_KTRACE_PERSISTENT);

    mutex_guard trace_guard(ktrace_lock);
    if (set) {
        ktd_attach(p, file);
        p->p_traceflag |= facilities | (persistent ? KTR_PERSISTENT : 0u);
    } else {
        p->p_traceflag &= ~facilities;
        // The file is given up with the last facility. KTR_INHERIT alone does not keep it, since
        // only KTR_TYPES count here.
        if (!(p->p_traceflag & KTR_TYPES))
            ktrderef(p);
    }
    if (p->p_traceflag)
        p->p_traceflag = (p->p_traceflag & ~KTR_VERSION) | version;
    if (p->p_traceflag & KTR_EMUL)
        p->p_traceflag |= KTR_EMUL_PENDING;
    // Called once the flags are final, and with p_lock still held, as it requires.
    ktrace_calls_changed(p);
    return true;
}

/* A debugger may have one of its own ancestors as a child: there is no way down from there. */
static proc *unless_top(proc *child, const proc *top)
{
    // Takes the next sibling instead, or null if there is none. Entering the top again as its own
    // descendant would make the walk endless.
    return child == top ? child->p_children.next(child) : child;
}

// Walks the tree without recursion, parents before children: first child, else next sibling, else
// up until an ancestor has one. If A has the children B and C, and B has D, the order is A, B, D,
// C. The caller's proc_lock keeps the tree still, and the climb ends at the top.
bool trace_request::change_all(proc *top) const
{
    if (!(operation & KTRFLAG_DESCEND))
        return change(top);

    bool changed = false;
    for (proc *p = top;;) {
        changed |= change(p);
        proc *next = unless_top(p->p_children.first(), top);
        while (!next && p != top) {
            next = unless_top(p->p_children.next(p), top);
            if (!next)
                p = p->p_pptr;
        }
        if (!next)
            return changed;
        p = next;
    }
}

/* ESRCH; EPERM: none of them could be changed. */
int trace_request::change_chosen(pid_t pid) const
{
    bool changed = false;

    if (pid < 0) {
        // A negative number names a group, so -100 means group 100. INT_MIN has no positive
        // counterpart and is caught before the negation.
        const pgrp *group = pid == INT_MIN ? nullptr : pgrp_find(-pid);
        if (!group)
            return ESRCH;
        for (proc &p : group->pg_members)
            changed |= change_all(&p);
    } else {
        proc *p = proc_find(pid);
        if (!p)
            return ESRCH;
        changed = change_all(p);
    }
    return changed ? 0 : EPERM;
}

// The reference from ktd_lookup keeps the trace file alive while ktrace_lock is released, which
// ktrderefall demands. A file that is not being traced to counts as success.
static int stop_using(const file *fp)
{
    mutex_enter(&ktrace_lock);
    ktrace_file *ktd = ktd_lookup(fp);
    mutex_exit(&ktrace_lock);
    if (!ktd)
        return 0;
    const int error = ktrderefall(ktd, true);
    mutex_guard guard(ktrace_lock);
    ktdrel(ktd);
    return error;
}

int ktrace_common(lwp *, int operation, unsigned facilities, pid_t pid, file *fp)
{
    inside_trace inside;
    trace_request request = {.operation = operation,
                             .facilities = facilities & (KTR_TYPES | KTR_INHERIT)};

    // Handled before the check of the facilities, since neither they nor the pid matter when a
    // whole file is given up.
    if ((operation & KTROP_MASK) == KTROP_CLEARFILE)
        return stop_using(fp);
    if (request.facilities == 0)
        return EINVAL;
    if ((operation & KTROP_MASK) == KTROP_SET)
        if (int error = ktd_obtain(fp, &request.file))
            return error;

    mutex_enter(&proc_lock);
    const int error = request.change_chosen(pid);
    mutex_exit(&proc_lock);
    // Gives back the reference of ktd_obtain, also when no process was changed. A trace file that
    // nobody took up then has no user left.
    if (request.file) {
        mutex_guard guard(ktrace_lock);
        ktdrel(request.file);
    }
    return error;
}

/* The path as an open file that no descriptor stands for. The caller has the only reference. */
static int open_trace_file(lwp *l, user_ptr<const char> name, file **result)
{
    path_guard path(name);
    if (path.error())
        return path.error();
    vnode *vp;
    if (int error = vn_open(nullptr, path, 0, FREAD | FWRITE, 0, &vp, nullptr, nullptr))
        return error;
    const bool regular = vp->v_type == VREG;
    VOP_UNLOCK(vp);

    file *fp;
    int fd;
    // Fails also when the process can have no further descriptor. Either way the vnode, already
    // unlocked, must be closed here.
    const int error = regular ? fd_allocfile(&fp, &fd) : EACCES;
    if (error) {
        vn_close(vp, FREAD | FWRITE, cred_of(l));
        return error;
    }
    fp->f_flag = FREAD | FWRITE;
    fp->f_type = DTYPE_VNODE;
    fp->f_ops = &vnops;
    fp->f_data = vp;
    vn_begin_to_hear(fp);
    set_only_count(fp, 1);
    // Gives up only the descriptor's number, which fd_allocfile reserved along with the file. The
    // null keeps the file itself from being freed.
    fd_abort(proc_of(l), nullptr, fd);
    *result = fp;
    return 0;
}

int sys_ktrace(lwp *l, const sys_ktrace_args *uap, register_t *)
{
    file *fp = nullptr;

    if (l->l_ktrflag & KTRF_INSIDE)
        return EAGAIN;
    // Clearing goes by process, so the path is not even looked at. KTROP_CLEARFILE does need the
    // file, to find the trace that goes to it.
    if ((uap->op & KTROP_MASK) != KTROP_CLEAR)
        if (int error = open_trace_file(l, uap->path, &fp))
            return error;
    const int error = ktrace_common(l, uap->op, uap->facilities, uap->pid, fp);
    if (fp)
        closef(fp);
    return error;
}

int sys_fktrace(lwp *l, const sys_fktrace_args *uap, register_t *)
{
    fd_guard fp(uap->fd);
    // The descriptor must be open for writing, whatever the operation, even one that only clears.
    if (!fp || !(fp->f_flag & FWRITE))
        return EBADF;
    if (fp->f_type == DTYPE_KQUEUE) /* it ends with the process, and takes no data anyway */
        return EBADF;
    return ktrace_common(l, uap->op, uap->facilities, uap->pid, fp);
}

void ktrinit()
{
    mutex_init(&ktrace_lock, MUTEX_DEFAULT, IPL_NONE);
    ktrace_init_queue();
    ktrace_init_records();
    kauth_listen_for("org.quarix.kauth.process", ktrace_listener_cb,
                     kauth_numbers({KAUTH_PROCESS_KTRACE}));
}
