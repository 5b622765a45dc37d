/* What descriptors tell of their files. */
#include "abi/errno.h"
#include "abi/stat.h"
#include "kern/descriptor/fd_impl.h"
#include "kern/descriptor/syscalls.h"
#include "kern/pipe/pipe.h"
#include "machine/copy.h"

int do_sys_fstat(int fd, struct stat *st)
{
    // Holds the file until fo_stat() has returned; a descriptor that is not open makes the guard
    // false and gives EBADF.
    const fd_guard fp(fd);
    return fp ? fp->f_ops->fo_stat(fp, st) : EBADF;
}

int sys___fstat50(lwp *, const sys___fstat50_args *uap, register_t *)
{
    struct stat st;

    // A failure leaves the program's buffer untouched.
    if (int error = do_sys_fstat(uap->fd, &st))
        return error;
    return copyout(st, uap->sb);
}
