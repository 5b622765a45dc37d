/* setsockopt() and getsockopt(). */
#include "abi/errno.h"
#include "io/socket/calls/calls.h"
#include "io/socket/calls/syscalls.h"
#include "io/socket/sockopt.h"
#include "lib/libkern/minmax.h"
#include "machine/atomic.h"
#include "machine/copy.h"

static constexpr std::uint32_t LONGEST_VALUE = MCLBYTES;

int sys_setsockopt(lwp *, const sys_setsockopt_args *args, register_t *)
{
    held_socket held;

    if (args->valsize > 0 && (!args->val || args->valsize > LONGEST_VALUE))
        return EINVAL;
    if (int error = held.find(args->s))
        return error;
    sockopt option(args->level, args->name, args->valsize);
    if (args->valsize > 0) {
        if (int error = copyin(args->val, option.opt_data, args->valsize))
            return error;
    }
    const int error = sosetopt(held.so, &option);
    /* This one is the file's, too. */
    if (error || args->level != SOL_SOCKET || args->name != SO_NOPIPESIGNAL)
        return error;
    if (read_unlocked(held.so->so_options) & SO_NOPIPESIGNAL)
        atomic_or_uint(&held.fp->f_flag, FNOSIGPIPE);
    else
        atomic_and_uint(&held.fp->f_flag, ~FNOSIGPIPE);
    return 0;
}

/* For some options the value is a question. */
static int get_option(const sys_getsockopt_args *args, bool asks)
{
    held_socket held;
    std::uint32_t size = 0;

    if (args->val) {
        if (int error = copyin(args->avalsize, &size))
            return error;
        if (size > LONGEST_VALUE)
            return EINVAL;
    }
    if (int error = held.find(args->s))
        return error;
    sockopt option(args->level, args->name, size);
    if (asks && size > 0) {
        if (int error = copyin(args->val, option.opt_data, size))
            return error;
    }
    {
        socket_guard guard(held.so);
        short &options = held.so->so_options;
        options =
            held.fp->f_flag & FNOSIGPIPE ? options | SO_NOPIPESIGNAL : options & ~SO_NOPIPESIGNAL;
    }
    if (int error = sogetopt(held.so, &option))
        return error;
    if (size == 0)
        return 0;
    size = min<std::size_t>(size, option.opt_retsize);
    if (int error = copyout(option.opt_data, args->val, size))
        return error;
    return copyout(size, args->avalsize);
}

int sys_getsockopt(lwp *, const sys_getsockopt_args *args, register_t *)
{
    return get_option(args, false);
}

int sys_getsockopt2(lwp *, const sys_getsockopt2_args *args, register_t *)
{
    return get_option(args, true);
}
