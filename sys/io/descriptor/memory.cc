/* How much memory the kernel keeps for what a program has open. */
#include "io/descriptor/filedesc.h"
#include "io/event/queue.h"
#include "io/socket/socket.h"
#include "uvm/page/victim.h"

/* Without the socket's lock, whose owner may be waiting for memory. */
static std::size_t memory_in(const socket *so)
{
    return read_unlocked(so->so_rcv.sb_storage) + read_unlocked(so->so_snd.sb_storage);
}

static std::size_t count_memory(filedesc *fdp)
{
    std::size_t bytes = read_unlocked(fdp->fd_notes) * sizeof(note_record);

    if (!mutex_tryenter(&fdp->fd_lock))
        return bytes;
    const fdtab *dt = fdp->fd_dt;
    for (unsigned fd = 0; fd < dt->dt_nfiles; fd++) {
        const file *fp = dt->dt_ff[fd] ? dt->dt_ff[fd]->ff_file : nullptr;
        if (fp && fp->f_type == DTYPE_SOCKET)
            bytes += memory_in(static_cast<const socket *>(fp->f_data));
    }
    mutex_exit(&fdp->fd_lock);
    return bytes;
}
constinit descriptor_counter *const memory_of_descriptors = count_memory;
