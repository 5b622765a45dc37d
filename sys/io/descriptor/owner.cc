/* Who is told by a signal that something happened to a file. */
#include "abi/errno.h"
#include "abi/ioctl.h"
#include "io/descriptor/file.h"
#include "io/descriptor/filedesc.h"
#include "kern/cpu/info.h"
#include "kern/process/life/hold.h"
#include "kern/process/life/pidtable.h"
#include "kern/signal/signal.h"
#include "kern/thread/head.h"
#include <climits>

int fsetown(pid_t *owner, unsigned long command, const void *data)
{
    pid_t wanted = *static_cast<const int *>(data);

    if (wanted == INT_MIN || (command == TIOCSPGRP && wanted < 0))
        return EINVAL;
    if (command == TIOCSPGRP)
        wanted = -wanted;

    if (wanted > 0) {
        mutex_guard guard(proc_lock);
        if (!proc_find(wanted))
            return ESRCH;
    } else if (wanted < 0) {
        if (int error = pgid_in_session(curproc(), -wanted))
            return error;
    }
    *owner = wanted;
    return 0;
}

int fgetown(pid_t owner, unsigned long command, void *data)
{
    *static_cast<int *>(data) = command == TIOCGPGRP ? -owner : owner;
    return 0;
}

void fownsignal(pid_t owner, int signal, int code, int band, void *object)
{
    KASSERT(!cpu_intr_p());
    if (owner == 0)
        return;

    ksiginfo ksi = {};
    ksi.ksi_info._signo = signal;
    ksi.ksi_info._code = code;
    ksi.ksi_info._reason._poll._band = band;

    mutex_guard guard(proc_lock);
    if (owner > 0) {
        if (proc *p = proc_find(owner))
            kpsignal(p, &ksi, object);
    } else if (pgrp *group = pgrp_find(-owner)) {
        kpgsignal(group, &ksi, object, 0);
    }
}

void file_opened_async(file *fp)
{
    int on = 1;

    if (fp->f_flag & FASYNC)
        fp->f_ops->fo_ioctl(fp, FIOASYNC, &on); /* many have no signals, and open all the same */
}

/*
 * The lowest descriptor of a process for an open file, known by its private data; -1: there is
 * none, the process is on its way out, or its table is busy. Who watches a process has the table
 * locked and wants the process's lock, which may be held here.
 */
static int open_file_of_object(proc *p, const void *data)
{
    const process_hold held(p);
    if (!held || !p->p_fd)
        return -1;

    filedesc *fdp = p->p_fd;
    if (!mutex_tryenter(&fdp->fd_lock))
        return -1;
    int found = -1;
    const fdtab *table = fdp->fd_dt;
    for (int fd = 0; fd <= fdp->fd_lastfile && found < 0; fd++) {
        const fdfile *ff = table->dt_ff[fd];
        const file *fp = ff ? ff->ff_file : nullptr;
        if (fp && fp->f_data == data)
            found = fd;
    }
    mutex_exit(&fdp->fd_lock);
    return found;
}

constinit descriptor_finder *const descriptor_of_object = open_file_of_object;
