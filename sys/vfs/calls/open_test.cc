/*
 * Checks what becomes of an open that sleeps because another open holds the lock on the file: a
 * caught signal ends it with EINTR, while a stop and a continue leave it waiting until the lock is
 * free. One process opens the file with the lock; its children try the same and exit with the
 * error that they got, which the parent reads from their status.
 */
#include "abi/fcntl.h"
#include "io/descriptor/filedesc.h"
#include "kern/process/life/pidtable.h"
#include "kern/signal/sigacts.h"
#include "kern/signal/syscalls.h"
#include "kern/test/memfs.h"
#include "kern/test/open_files.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "kern/thread/lwp.h"
#include "vfs/calls/syscalls.h"
#include "vfs/vnode/vnode.h"

static constinit vnode *made = nullptr;

/* As if the call had just made the file. */
static int open_with_lock(int *fd)
{
    file *fp;

    KCHECK_EQ(fd_allocfile(&fp, fd), 0);
    // This reference goes with the vnode into open_setfp, so the one that made stands for lasts
    // until the vrele at the end.
    vref(made);
    vn_lock(made, LK_EXCLUSIVE | LK_RETRY);
    if (int error = open_setfp(curlwp, fp, made, *fd, FFLAGS(O_CREAT | O_EXCL | O_EXLOCK)))
        return error;
    VOP_UNLOCK(made);
    fd_affix(curproc(), fp, *fd);
    return 0;
}

static void open_second(void *first)
{
    struct sigaction caught = {};
    int fd;

    caught.sa_handler = reinterpret_cast<void (*)(int)>(0x1000);
    // With SA_RESTART an interrupted call may be begun anew; without it, EINTR would prove
    // nothing.
    caught.sa_flags = SA_RESTART;
    KCHECK_EQ(sigaction1(curlwp, SIGUSR1, &caught, nullptr, 0x2000, SIGTRAMP_SIGINFO), 0);
    KCHECK_EQ(close_fd(*static_cast<int *>(first)), 0); /* it would keep the lock */
    end_process(open_with_lock(&fd));
}

static bool sleeps(pid_t pid)
{
    const mutex_guard guard(proc_lock);
    const lwp *l = proc_find_raw(pid)->p_lwps.first();
    return l->l_stat == LSSLEEP && (l->l_flag & LW_SINTR);
}

static void disturb_who_waits()
{
    int fd;

    made = memfs_file("x", 1);
    KCHECK_EQ(open_with_lock(&fd), 0);
    pid_t pid = start_process(open_second, &fd);
    KCHECK(wait_until([pid] { return sleeps(pid); }));
    send_signal(pid, SIGUSR1);
    KCHECK_EQ(wait_for(P_PID, pid).status, W_EXITCODE(EINTR, 0));

    pid = start_process(open_second, &fd);
    KCHECK(wait_until([pid] { return sleeps(pid); }));
    send_signal(pid, SIGSTOP);
    KCHECK_EQ(wait_for(P_PID, pid, WSTOPPED | WEXITED).status, W_STOPCODE(SIGSTOP));
    send_signal(pid, SIGCONT);
    // Asleep again after SIGCONT, the child still wants the lock, and closing the descriptor has
    // to let it succeed.
    KCHECK(wait_until([pid] { return sleeps(pid); }));
    KCHECK_EQ(close_fd(fd), 0);
    KCHECK_EQ(wait_for(P_PID, pid).status, 0);
    vrele(made);
}

/* Begun anew, the call would find its own file, and fail. */
KTEST(an_open_that_waits_for_the_lock_does_not_begin_anew)
{
    run_process(disturb_who_waits);
}
