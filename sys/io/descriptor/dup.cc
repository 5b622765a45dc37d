/* The calls that make and close descriptors of what is open already; and pipes. */
#include "abi/errno.h"
#include "io/descriptor/fd_impl.h"
#include "io/descriptor/syscalls.h"
#include "io/pipe/pipe.h"
#include "kern/base/printf.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/time/timer/ratecheck.h"
#include "machine/copy.h"

bool fd_within_limits(unsigned fd)
{
    return fd < curproc()->p_limit->pl_rlimit[RLIMIT_NOFILE].rlim_cur && fd < maxfiles;
}

int sys_dup(lwp *, const sys_dup_args *uap, register_t *result)
{
    const fd_guard fp(uap->fd);
    return fp ? fd_dup(fp, 0, result, false) : EBADF;
}

/* A reference to the file itself: its descriptor may be the one that is replaced. */
static file *hold_file(unsigned fd)
{
    const fd_guard fp(fd);
    if (!fp)
        return nullptr;
    const mutex_guard guard(fp->f_lock);
    fp->f_count++;
    return fp;
}

int dodup(lwp *, int from, int to, int flags, register_t *result)
{
    file *fp = hold_file(from);
    int error = 0;

    if (!fp)
        return EBADF;
    if (!fd_within_limits(to))
        error = EBADF;
    else if (from != to)
        error = fd_dup2(fp, to, flags);
    closef(fp);
    *result = to;
    return error;
}

int sys_dup2(lwp *l, const sys_dup2_args *uap, register_t *result)
{
    return dodup(l, uap->from, uap->to, 0, result);
}

int sys_dup3(lwp *l, const sys_dup3_args *uap, register_t *result)
{
    return dodup(l, uap->from, uap->to, uap->flags, result);
}

int sys_close(lwp *, const sys_close_args *uap, register_t *)
{
    fd_guard fp(uap->fd);
    if (!fp)
        return EBADF;
    const int error = fp.close();
    if (error != ERESTART)
        return error;
    /* The descriptor is closed: another time would close somebody else's. */
    static constinit message_limit limit = {};
    if (limit.allows())
        printf("%s[%d]: close(%d) returned ERESTART\n", curproc()->p_comm, curproc()->p_pid,
               uap->fd);
    return EINTR;
}

int sys_pipe(lwp *l, const void *, register_t *results)
{
    return pipe1(l, results, 0);
}

int sys_pipe2(lwp *l, const sys_pipe2_args *uap, register_t *)
{
    int fds[2];

    if (int error = pipe1(l, fds, uap->flags))
        return error;
    const int error = copyout(fds, uap->fildes, sizeof(fds));
    if (error)
        for (int fd : fds) /* nobody else knows them */
            fd_guard(fd).close();
    return error;
}
