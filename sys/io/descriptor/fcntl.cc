/* fcntl: all that one can do with a descriptor and its file, and what a file system adds. */
#include "abi/fcntl.h"

#include "abi/errno.h"
#include "abi/ioctl.h"
#include "io/descriptor/fd_impl.h"
#include "io/descriptor/syscalls.h"
#include "kern/alloc/kmem.h"
#include "kern/process/limits/limits.h"
#include "kern/sched/switch.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "machine/copy.h"
#include "vfs/name/cwd.h"

// Sorts the commands of fcntl by what they need. sys_fcntl() first answers those that work on a
// number or on the whole table, then holds the file and leaves the rest to control_descriptor().
// Commands with FSC_CONTROL go on to the file system, their argument copied in and out by the size
// that the command itself encodes. New status flags are first agreed with the object and then
// swapped atomically into f_flag. For the duplicating commands, a negative minimum becomes a huge
// unsigned one and so gets EINVAL.
static int duplicate(file *fp, unsigned minimum, bool exclose, register_t *result)
{
    return fd_within_limits(minimum) ? fd_dup(fp, minimum, result, exclose) : EINVAL;
}

// Both -1 and EPASSTHROUGH say that the object does not know the command, as at the end of
// eventfd_ioctl().
static int ask_object(file *fp, unsigned long command, void *argument)
{
    const int error = fp->f_ops->fo_ioctl(fp, command, argument);
    return error == -1 || error == EPASSTHROUGH ? ENOTTY : error;
}

// The object gets the address of this copy, so whatever it may write there is lost.
static int tell_object(file *fp, unsigned long command, int argument)
{
    return ask_object(fp, command, &argument);
}

/*
 * Other flags of the file may change at the same time. Programs that do not know FNOSIGPIPE do not
 * mean to take it away.
 */
static void replace_flags(file *fp, unsigned wanted)
{
    // FNOSIGPIPE can still come in through `wanted`, which is or'ed: F_SETFL may set it but does
    // not clear it.
    constexpr unsigned REPLACED = FCNTLFLAGS & ~FNOSIGPIPE;
    // A failed swap returns the flags that it found, and the next try starts from those, so a bit
    // that another thread has just set is kept.
    unsigned flags = fp->f_flag;
    for (unsigned found;
         (found = atomic_cas_uint(&fp->f_flag, flags, (flags & ~REPLACED) | wanted)) != flags;)
        flags = found;
}

/* The object is told first, and told the old flags again when it refuses some of them. */
static int set_flags(file *fp, int argument)
{
    unsigned wanted = FFLAGS(argument) & FCNTLFLAGS, before = fp->f_flag;

    // The object gets a pointer and may alter the wanted flags, so they are compared with the old
    // ones only afterwards.
    if (int error = fp->f_ops->fo_fcntl(fp, F_SETFL, &wanted))
        return error;
    // Only what differs is told. Going from FNONBLOCK to FASYNC turns the first off and then the
    // second on; if the second is refused, FNONBLOCK is told again. f_flag itself has not changed
    // by then.
    const unsigned changed = wanted ^ before;
    int error = 0;
    if (changed & FNONBLOCK)
        error = tell_object(fp, FIONBIO, wanted & FNONBLOCK);
    if (error == 0 && (changed & FASYNC)) {
        error = tell_object(fp, FIOASYNC, wanted & FASYNC);
        if (error && (changed & FNONBLOCK))
            tell_object(fp, FIONBIO, before & FNONBLOCK);
    }
    if (error)
        fp->f_ops->fo_fcntl(fp, F_SETFL, &before);
    else
        replace_flags(fp, wanted);
    return error;
}

/*
 * From above. What an open in progress has reserved is not open yet, and what another thread opens
 * meanwhile comes after the call: so it needs no lock.
 */
static int close_from(int first)
{
    if (first < 0)
        return EBADF;
    unsigned since = getticks();
    // The highest descriptor is read once, since the closes lower it. It is -1 for an empty table,
    // and then nothing is done.
    for (int fd = read_unlocked(curlwp->l_fd->fd_lastfile); fd >= first; fd--) {
        if (fd_guard fp(fd); fp)
            fp.close();
        preempt_after_tick(&since);
    }
    return 0;
}

/* Commands of file systems say, like those of ioctl, how large their argument is. */
static int control_with(file *fp, std::uint32_t command, std::size_t size, user_ptr<void> user,
                        void *buffer)
{
    // With FSC_IN the argument is copied in, even if the command has FSC_OUT too. Without data to
    // copy, the buffer holds the program's pointer itself; it has room, being 128 bytes or more.
    if ((command & FSC_IN) && size > 0) {
        if (int error = copyin(user, buffer, size))
            return error;
    } else if (size > 0 && (command & FSC_OUT)) {
        // Cleared, so that what the file system leaves unfilled does not carry old kernel memory
        // out to the program.
        memset(buffer, 0, size);
    } else if (command & (FSC_IN | FSC_VOID)) {
        *static_cast<user_ptr<void> *>(buffer) = user;
    }
    const int error = fp->f_ops->fo_fcntl(fp, command, buffer);
    return error == 0 && (command & FSC_OUT) && size > 0 ? copyout(buffer, user, size) : error;
}

static int control_file_system(file *fp, std::uint32_t command, user_ptr<void> user)
{
    constexpr std::size_t SMALL = 128;
    const std::size_t size = FSCPARM_LEN(command);
    alignas(8) char small[SMALL] = {};

    if (!(fp->f_flag & (FREAD | FWRITE)))
        return EBADF;
    // 128 bytes still fit on the stack; 129 are allocated.
    if (size <= SMALL)
        return control_with(fp, command, size, user, small);
    void *buffer = kmem_zalloc(size, KM_SLEEP);
    const int error = control_with(fp, command, size, user, buffer);
    kmem_free(buffer, size);
    return error;
}

static int tell_path(lwp *l, file *fp, user_ptr<void> user)
{
    constexpr std::size_t LONGEST = 1024;

    if (fp->f_type != DTYPE_VNODE)
        return EOPNOTSUPP;
    // Too large for the kernel's stack.
    auto *path = kmem_alloc_array<char>(LONGEST);
    int error = vnode_to_path(path, LONGEST, static_cast<vnode *>(fp->f_data), l, l->l_proc);
    if (error == 0)
        error = copyoutstr(path, user.as<char>(), LONGEST, nullptr);
    kmem_free_array(path, LONGEST);
    return error;
}

static int lock_part(int fd, std::uint32_t command, user_ptr<flock> user)
{
    flock lock;

    if (int error = copyin(user, &lock))
        return error;
    // Takes the number and not a file, which is why sys_fcntl() comes here before it holds one.
    if (int error = do_fcntl_lock(fd, command, &lock))
        return error;
    // Only F_GETLK has an answer, and it is left in the same structure.
    return command == F_GETLK ? copyout(lock, user) : 0;
}

static int control_descriptor(lwp *l, int fd, file *fp, std::uint32_t command, user_ptr<void> user,
                              register_t *result)
{
    // The same word is a number for some commands and an address for others.
    const int argument = user.address();

    switch (command) {
    case F_DUPFD:
    case F_DUPFD_CLOEXEC:
        return duplicate(fp, argument, command == F_DUPFD_CLOEXEC, result);
    // The caller holds the file through this descriptor, so its record exists.
    case F_GETFD:
        *result = l->l_fd->fd_dt->dt_ff[fd]->ff_exclose;
        return 0;
    case F_SETFD:
        fd_set_exclose(l, fd, argument & FD_CLOEXEC);
        return 0;
    case F_GETFL:
        *result = OFLAGS(fp->f_flag);
        return 0;
    case F_SETFL:
        return set_flags(fp, argument);
    case F_GETOWN:
        return ask_object(fp, FIOGETOWN, result);
    case F_SETOWN:
        return tell_object(fp, FIOSETOWN, argument);
    case F_GETNOSIGPIPE:
        *result = (fp->f_flag & FNOSIGPIPE) != 0;
        return 0;
    case F_SETNOSIGPIPE:
        // One atomic step each, as F_SETFL may be replacing the other flags meanwhile.
        if (argument)
            atomic_or_uint(&fp->f_flag, FNOSIGPIPE);
        else
            atomic_and_uint(&fp->f_flag, ~FNOSIGPIPE);
        *result = 0;
        return 0;
    case F_GETPATH:
        return tell_path(l, fp, user);
    }
    return command & FSC_CONTROL ? control_file_system(fp, command, user) : EINVAL;
}

int sys_fcntl(lwp *l, const sys_fcntl_args *uap, register_t *result)
{
    const std::uint32_t command = uap->cmd;

    // None of these needs the descriptor to be open here: F_CLOSEM takes it as a lower bound and
    // F_MAXFD ignores it.
    switch (command) {
    case F_CLOSEM:
        return close_from(uap->fd);
    case F_MAXFD:
        *result = read_unlocked(l->l_fd->fd_lastfile); /* old as soon as the program sees it */
        return 0;
    case F_GETLK:
    case F_SETLK:
    case F_SETLKW:
        return lock_part(uap->fd, command, uap->arg.as<flock>());
    }
    // Held until the return, so the file stays while the command works on it, even if another
    // thread closes the descriptor.
    const fd_guard fp(uap->fd);
    return fp ? control_descriptor(l, uap->fd, fp, command, uap->arg, result) : EBADF;
}
