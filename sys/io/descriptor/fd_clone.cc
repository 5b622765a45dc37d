/* Opens that leave a descriptor behind, in place of a device that is then open. */
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "dev/switch/devsw.h"
#include "dev/switch/number.h"
#include "io/descriptor/fd_impl.h"
#include "kern/thread/lwp.h"

int fd_clone(file *fp, unsigned fd, int flags, const fileops *operations, void *data)
{
    fp->f_flag = flags & FMASK;
    fp->f_type = DTYPE_MISC;
    fp->f_ops = operations;
    fp->f_data = data;
    fd_set_exclose(curlwp, fd, flags & O_CLOEXEC);
    curlwp->l_dupfd = fd;
    file_opened_async(fp);
    fd_affix(curproc(), fp, fd);
    return EMOVEFD;
}

/* Minor number n is descriptor n of whoever opens it. */
int filedescopen(dev_t dev, int, int, lwp *)
{
    curlwp->l_dupfd = minor(dev);
    return EDUPFD;
}

int fd_dupopen(int old, bool moveit, int flags, int *fd)
{
    fd_guard fp(old);
    if (!fp)
        return EBADF;
    if (!moveit && (flags & (FREAD | FWRITE) & ~fp->f_flag))
        return EACCES;

    const fdfile *ff = curlwp->l_fd->fd_dt->dt_ff[old];
    if (int error = fd_dup(fp, 0, fd, ff->ff_exclose || flags & O_CLOEXEC))
        return error;
    if (moveit)
        fp.close();
    return 0;
}

int fd_refuse_clone(int error)
{
    if (error == EMOVEFD)
        if (fd_guard fp(curlwp->l_dupfd); fp)
            fp.close();
    return EOPNOTSUPP;
}

constinit const cdevsw filedesc_cdevsw = cloning_cdevsw(filedescopen, D_MPSAFE);
