/* ioctl: commands to whatever a descriptor stands for. */
#include "abi/ioctl.h"

#include "abi/errno.h"
#include "io/descriptor/fd_impl.h"
#include "io/descriptor/syscalls.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "kern/time/timer/ratecheck.h"
#include "kern/trace/ktrace.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "machine/copy.h"
#include "uvm/uio.h"

static constexpr std::size_t SMALL = 128; /* arguments up to this size need no allocation */

/*
 * Disk labels once were four bytes shorter. Old programs' commands stand for today's, and the
 * rest of the label is zero.
 */
static std::uint32_t current_command(std::uint32_t command)
{
    // A command packs direction, argument size, group and number into 32 bits. The mask picks out
    // the size in bits 16 to 28 and the group in bits 8 to 15, so one comparison tests both.
    constexpr std::uint32_t OLD_SIZE = 404, SIZE = 408;
    constexpr std::uint32_t SIZE_AND_GROUP = 0x1fffff00;

    if ((command & SIZE_AND_GROUP) != (OLD_SIZE << 16 | 'd' << 8))
        return command;
    const unsigned number = command & 0xff;
    const std::uint32_t direction = command & (IOC_VOID | IOC_OUT | IOC_IN);
    // The direction must match exactly: a command of the old size that goes both ways stays as it
    // is. The XOR flips the bits 0x0c and so turns 404 (0x194) into 408 (0x198), which works
    // because the size is known to be 404 here.
    if ((direction == IOC_OUT && (number == 101 || number == 114)) ||
        (direction == IOC_IN && (number == 102 || number == 103)))
        return command ^ (OLD_SIZE ^ SIZE) << 16;
    return command;
}

static void set_flag(file *fp, unsigned flag, const void *data)
{
    if (*static_cast<const int *>(data) != 0)
        atomic_or_uint(&fp->f_flag, flag);
    else
        atomic_and_uint(&fp->f_flag, ~flag);
}

/*
 * The file gets a buffer of the kernel whatever the command is: one that it does not know may
 * reach code that looks at the argument before it looks at the command.
 */
static int ioctl_prepare(std::uint32_t command, user_ptr<void> user, std::size_t size, void *buffer,
                         std::size_t room)
{
    if ((command & IOC_IN) && size > 0) {
        // For an old label, size is 404 and room 408, so four bytes are cleared; otherwise the two
        // are equal and nothing is.
        memset(static_cast<char *>(buffer) + size, 0, room - size);
        return copyin(user, buffer, size);
    }
    // Cleared so that no stale kernel memory reaches the program if the file fills in less than is
    // copied out. With size 0 the room is 0 too and the buffer is the small one, hence SMALL.
    memset(buffer, 0, size > 0 ? room : SMALL);
    if (size == 0 || !(command & (IOC_IN | IOC_OUT)))
        *static_cast<user_ptr<void> *>(buffer) = user; /* a number */
    return 0;
}

static int with_buffer(int fd, file *fp, std::uint32_t asked, std::uint32_t command,
                       user_ptr<void> user, void *buffer)
{
    const std::size_t size = IOCPARM_LEN(asked);

    if (int error = ioctl_prepare(command, user, size, buffer, IOCPARM_LEN(command)))
        return error;
    if (ktrace_on && (command & IOC_IN) && size > 0)
        ktr_genio(fd, UIO_WRITE, user, size, 0);
    if (command == FIOASYNC)
        set_flag(fp, FASYNC, buffer);
    else if (command == FIONBIO)
        set_flag(fp, FNONBLOCK, buffer);

    int error = fp->f_ops->fo_ioctl(fp, command, buffer);
    // The size asked for counts: an old program gets 404 of the 408 bytes, and what lies behind
    // its shorter label is not overwritten. After an error nothing goes out.
    if (error == 0 && (command & IOC_OUT) && size > 0) {
        error = copyout(buffer, user, size);
        if (ktrace_on)
            ktr_genio(fd, UIO_READ, user, size, error);
    }
    return error;
}

static int ioctl_descriptor(int fd, file *fp, std::uint32_t asked, user_ptr<void> user)
{
    const std::uint32_t command = current_command(asked);
    const std::size_t room = IOCPARM_LEN(command);
    alignas(8) char small[SMALL];
    // KM_SLEEP waits for memory, so null is not tested for. The room is that of the current
    // command, not of the asked one, and kmem_free() needs the same figure.
    void *buffer = room <= SMALL ? small : kmem_alloc(room, KM_SLEEP);

    const int error = with_buffer(fd, fp, asked, command, user, buffer);
    if (buffer != small)
        kmem_free(buffer, room);
    return error;
}

[[gnu::cold]] static void complain_of_command(std::uint32_t command)
{
    static constinit message_limit limit = {};

    if (limit.allows())
        printf("sys_ioctl: _IO%s%s('%c', %lu, %lu) returned -1: pid=%d comm=%s\n",
               command & IOC_IN ? "W" : "", command & IOC_OUT ? "R" : "", IOCGROUP(command),
               command & 0xfful, static_cast<unsigned long>(IOCPARM_LEN(command)), curproc()->p_pid,
               curproc()->p_comm);
}

int sys_ioctl(lwp *l, const sys_ioctl_args *args, register_t *)
{
    const unsigned fd = args->fd;
    fd_guard descriptor(fd);
    file *const fp = descriptor;
    if (!fp || (fp->f_flag & (FREAD | FWRITE)) == 0)
        return EBADF;
    // These change the descriptor and not the open file, so the file's own ioctl is not asked.
    if (args->com == FIOCLEX || args->com == FIONCLEX) {
        fd_set_exclose(l, fd, args->com == FIOCLEX);
        return 0;
    }

    const long_use use(&descriptor);
    const int error = ioctl_descriptor(fd, fp, args->com, args->data);
    // Both -1 and EPASSTHROUGH reach the program as ENOTTY; -1 is also printed, with the command
    // as the program gave it.
    if (error == -1)
        complain_of_command(args->com);
    return error == -1 || error == EPASSTHROUGH ? ENOTTY : error;
}
