/* The first half of an exec: the program is found and described, its arguments are copied. */
#include "abi/errno.h"
#include "abi/signal.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/exec/exec.h"
#include "kern/exec/exec_image.h"
#include "kern/exec/syscalls.h"
#include "kern/hook/hooks.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/process/life/exit.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "kern/thread/lwp.h"
#include "kern/trace/ktrace.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "uvm/uio.h"
#include "vfs/name/namei.h"
#include "vfs/vnode/vnode.h"
#include <utility>

/* Who became somebody else does not start programs beyond that user's limit. */
static int check_process_limit(lwp *l)
{
    proc *p = proc_of(l);

    if ((p->p_flag & PK_SUGID) == 0)
        return 0;
    rlimit *limit = &p->p_limit->pl_rlimit[RLIMIT_NPROC];
    if (unsigned(chgproccnt(kauth_cred_getuid(cred_of(l)), 0)) <= limit->rlim_cur)
        return 0;
    return kauth_authorize_process(cred_of(l), KAUTH_PROCESS_RLIMIT, p,
                                   KAUTH_ARG(KAUTH_REQ_PROCESS_RLIMIT_EXCEED), limit,
                                   KAUTH_ARG(RLIMIT_NPROC))
               ? EAGAIN
               : 0;
}

/*
 * Keep debuggers and other threads of the process out. Another thread that got here first is about
 * to end this one, so the wait must be one that ends then.
 */
static int enter_process(proc *p) TRY_ACQUIRES(false, p->p_reflock)
{
    while (!rw_tryenter(&p->p_reflock, RW_WRITER))
        if (int error = kpause("execref", true, 1, nullptr); error && error != EWOULDBLOCK)
            return error;
    return 0;
}

/* One string behind the others. */
template <class Copy>
static int add_string(execve_data *data, std::int32_t *count, Copy copy)
{
    const std::size_t left = ARG_MAX - data->ed_strings;
    char *string = data->ed_argp + data->ed_strings;
    std::size_t length;

    if (left == 0)
        return E2BIG;
    if (int error = copy(string, left, &length))
        return error == ENAMETOOLONG ? E2BIG : error;
    data->ed_strings += length;
    ++*count;
    return 0;
}

/*
 * Page by page of the room for it, which may itself have to be brought in. What was lost in swap
 * counts as missing: then the copy begins anew, in a room without it.
 */
static int copy_string_now(user_ptr<const char> from, char *to, std::size_t left,
                           std::size_t *length)
{
    for (*length = 0;;) {
        char *at = to + *length;
        const std::size_t rest = PAGE_SIZE - (vaddr_t(at) & PAGE_MASK);
        std::size_t done = 0;
        if (kcopy("", at, 1) != 0)
            return EFAULT;
        const int error = copyinstr_now(from + *length, at, min(left - *length, rest), &done);
        *length += done;
        if (error != ENAMETOOLONG || *length == left)
            return error;
    }
}

/* EFAULT: a page is missing, or the address is bad. */
static int copyinargstrs(execve_data *data, user_ptr<const user_ptr<const char>> array,
                         std::size_t index, std::int32_t *count)
{
    for (;; index++) {
        user_ptr<const char> from;
        if (int error = copyin_now(array + index, &from, sizeof(from)))
            return error;
        if (!from)
            return 0;
        if (int error =
                add_string(data, count, [=](char *to, std::size_t left, std::size_t *length) {
                    return copy_string_now(from, to, left, length);
                }))
            return error;
        preempt_point();
    }
}

/* Those that stand in front of the caller's, for an interpreter. */
static int copy_prefix_args(execve_data *data)
{
    for (const char *from : data->ed_image.ep_prefix_args.fa_args) {
        if (!from)
            break;
        if (int error = add_string(data, &data->ed_arginfo.ps_nargvstr,
                                   [=](char *to, std::size_t left, std::size_t *length) {
                                       *length = strlen(from) + 1;
                                       if (*length > left)
                                           return ENAMETOOLONG;
                                       return kcopy(from, to, *length) == 0 ? 0 : EFAULT;
                                   }))
            return error;
    }
    return 0;
}

static int copy_arguments(const exec_request &request, execve_data *data)
{
    ps_strings *count = &data->ed_arginfo;

    if (int error = copy_prefix_args(data))
        return error;
    if (!request.argv)
        return EINVAL;
    std::size_t first = 0;
    if (data->ed_image.ep_flags & EXEC_SKIP_ARGV0) {
        /* There need not be one. */
        user_ptr<const char> skipped;
        if (int error = copyin_now(request.argv, &skipped, sizeof(skipped)))
            return error;
        first = skipped ? 1 : 0;
    }
    if (int error = copyinargstrs(data, request.argv, first, &count->ps_nargvstr))
        return error;
    return request.envp ? copyinargstrs(data, request.envp, 0, &count->ps_nenvstr) : 0;
}

/* Have all pages of the strings brought in. */
static int touch_strings(user_ptr<const user_ptr<const char>> array, std::size_t *left)
{
    for (;; array += 1) {
        user_ptr<const char> string;
        if (int error = copyin(array, &string))
            return error;
        if (!string)
            return 0;
        for (int error = ENAMETOOLONG; error;) {
            char piece[128];
            std::size_t length;
            error = copyinstr(string, piece, sizeof(piece), &length);
            if (error && error != ENAMETOOLONG)
                return error;
            if (length > *left)
                return E2BIG;
            *left -= length;
            string += length;
        }
        if (is_killed(curlwp))
            return EINTR;
        preempt_point();
    }
}

static void trace_arguments(const execve_data *data)
{
    const ps_strings &count = data->ed_arginfo;
    const char *string = data->ed_argp;

    for (int i = 0; i < count.ps_nargvstr + count.ps_nenvstr; i++) {
        const std::size_t length = strlen(string);
        ktr_execarg(string, length, i >= count.ps_nargvstr);
        string += length + 1;
    }
}

/*
 * There is room for the arguments of a few programs only, and a page may lie on a server that is
 * silent: while one is missing, others may have the room.
 */
static int get_arguments(lwp *l, const exec_request &request, execve_data *data)
{
    for (;;) {
        if (int error = exec_get_arguments(l, &data->ed_argp, &data->ed_user))
            return error;
        const int error = copy_arguments(request, data);
        if (error == 0 && ktrace_on)
            trace_arguments(data);
        if (error != EFAULT)
            return error;

        exec_drop_arguments(data);
        data->ed_strings = 0;
        data->ed_arginfo = {};
        std::size_t left = 2 * ARG_MAX; /* an interpreter may not need the first one */
        if (int error = touch_strings(request.argv, &left))
            return error;
        if (request.envp)
            if (int error = touch_strings(request.envp, &left))
                return error;
    }
}

int execve_find(lwp *l, const exec_request &request, execve_data *data)
{
    exec_image *epp = &data->ed_image;
    std::size_t offset;

    epp->ep_xfd = request.fd;
    epp->ep_vap = &data->ed_attributes;
    epp->ep_flags = EXEC_TOPDOWN;
    epp->ep_resolvedname = kmem_alloc_array<char>(MAXPATHLEN);
    epp->ep_hdrlen = exec_maxhdrsz;
    epp->ep_hdr = kmem_alloc_array<char>(epp->ep_hdrlen);
    epp->ep_kname = "*fexecve*";
    if (request.has_path) {
        if (int error = exec_makepathbuf(l, request.path.pointer(), UIO_USERSPACE,
                                         &data->ed_pathbuf, &offset))
            return error;
        epp->ep_kname = epp->ep_resolvedname + offset;
    }
    return exec_find_program(l, epp, data->ed_pathbuf);
}

static int describe_new_program(lwp *l, const exec_request &request, execve_data *data)
    REQUIRES_SHARED(exec_lock)
{
    if (int error = exec_describe_program(l, &data->ed_image))
        return error;
    if (int error = get_arguments(l, request, data))
        return error;
    return exec_size_stack(data);
}

void execve_unlock(lwp *l)
{
    rw_exit(&exec_lock);
    rw_exit(&proc_of(l)->p_reflock);
}

/* Both locks are held until the program runs. */
int execve_loadvm(lwp *l, const exec_request &request, execve_data *data)
{
    proc *p = proc_of(l);

    if (int error = enter_process(p))
        return error;
    rw_enter(&exec_lock, RW_READER);
    const int error = describe_new_program(l, request, data);
    if (error)
        execve_unlock(l);
    return error;
}

void execve_free_data(execve_data *data)
{
    exec_image *epp = &data->ed_image;

    exec_drop_arguments(data); /* first of all: others wait for their room */
    kill_vmcmds(&epp->ep_vmcmds);
    exec_free_emul_arg(epp);
    if (vnode *vp = std::exchange(epp->ep_vp, nullptr))
        vn_close(vp, FREAD, cred_of(curlwp));
    for (vnode **vpp : {&epp->ep_emul_root, &epp->ep_interp})
        if (vnode *vp = std::exchange(*vpp, nullptr))
            vrele(vp);
    for (char *&argument : epp->ep_prefix_args.fa_args)
        kmem_strfree(std::exchange(argument, nullptr));
    if (const void *header = std::exchange(epp->ep_hdr, nullptr))
        kmem_free(const_cast<void *>(header), epp->ep_hdrlen);
    if (char *name = std::exchange(epp->ep_resolvedname, nullptr))
        kmem_free_array(name, MAXPATHLEN);
    if (pathbuf *path = std::exchange(data->ed_pathbuf, nullptr))
        pathbuf_destroy(path);
}

/* Leaves with both locks, like execve_loadvm(). */
static int prepare_program(lwp *l, const exec_request &request, execve_data *data)
    TRY_ACQUIRES(false, proc_of(l)->p_reflock) TRY_ACQUIRES_SHARED(false, exec_lock)
{
    proc *p = proc_of(l);

    if (int error = check_process_limit(l))
        return error;
    if (int error = execve_find(l, request, data))
        return error;
    if (int error = execve_loadvm(l, request, data))
        return error;
    if (p->p_nlwps == 1 || exit_other_lwps(l))
        return 0;
    execve_unlock(l);
    return EINTR; /* which nobody will see */
}

int execve1(lwp *l, const exec_request &request)
{
    auto data = kmem_new<execve_data>();
    if (int error = prepare_program(l, request, data)) {
        execve_free_data(data);
        kmem_delete(data);
        return error;
    }
    const int error = execve_runproc(l, data);
    kmem_delete(data);
    if (error) {
        mutex_enter(proc_of(l)->p_lock);
        exit1(l, error, SIGABRT);
    }
    exec_show_process(l, false);
    return EJUSTRETURN;
}

int sys_execve(lwp *l, const sys_execve_args *uap, register_t *)
{
    return execve1(l, {.path = uap->path, .argv = uap->argp, .envp = uap->envp});
}

int sys_fexecve(lwp *l, const sys_fexecve_args *uap, register_t *)
{
    return execve1(l, {.has_path = false, .fd = uap->fd, .argv = uap->argp, .envp = uap->envp});
}
