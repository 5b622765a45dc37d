/*
 * A program with other rights than its caller's must not find that what it writes to standard
 * output goes to the first file it has opened. So its first three descriptors are always open.
 */
#include "io/descriptor/filedesc.h"
#include "kern/auth/cred.h"
#include "kern/base/printf.h"
#include "kern/exec/exec.h"
#include "kern/exec/exec_image.h"
#include "kern/process/proc.h"
#include "kern/time/timer/ratecheck.h"
#include "vfs/file/vnops.h"
#include "vfs/name/namei.h"

// Walks the low descriptors upwards and has each gap filled with the null device, open for reading
// and writing. The digits of the gaps are gathered on the way, and one rate-limited message then
// names them along with the parent process.
static constexpr int CHECK_UPTO = 3;

static int open_null()
{
    path_guard path(pathbuf_create("/dev/null"));
    file *fp;
    int fd;
    vnode *vp;

    if (int error = fd_allocfile(&fp, &fd))
        return error;
    // The caller has just seen a gap below the limit, and allocation takes the lowest free
    // descriptor.
    KASSERT(fd < CHECK_UPTO);
    if (int error = vn_open(nullptr, path, TRYEMULROOT, FREAD | FWRITE, 0, &vp, nullptr, nullptr)) {
        fd_abort(curproc(), fp, fd);
        return error;
    }
    fp->f_type = DTYPE_VNODE;
    fp->f_flag = FREAD | FWRITE;
    fp->f_ops = &vnops;
    fp->f_data = vp;
    VOP_UNLOCK(vp);
    // Last, since other threads can find the file from here on and it has to be complete.
    fd_affix(curproc(), fp, fd);
    return 0;
}

static void report_closed(const char *closed)
{
    const proc *p = curproc();
    // Keeps the parent from changing while its credentials and name are read.
    mutex_guard guard(proc_lock);
    const proc *parent = p->p_pptr;
    mutex_guard parent_guard(*parent->p_lock);

    log(LOG_WARNING,
        "set{u,g}id pid %d (%s) was invoked by uid %d ppid %d (%s) with fd %s closed\n", p->p_pid,
        p->p_comm, int(kauth_cred_geteuid(parent->p_cred)), parent->p_pid, parent->p_comm, closed);
}

int fd_checkstd()
{
    proc *p = curproc();
    // With all three closed, "0,1,2" and its terminator take six of these seven bytes.
    char closed[2 * CHECK_UPTO + 1];
    unsigned length = 0;

    if (!p->p_fd)
        return 0;
    for (int fd = 0; fd < CHECK_UPTO; fd++) {
        if (fd_isused(p->p_fd, fd))
            continue;
        // On failure nothing is logged, and gaps filled earlier stay filled.
        if (int error = open_null())
            return error;
        if (length > 0)
            closed[length++] = ',';
        closed[length++] = char('0' + fd);
    }
    if (length == 0)
        return 0;
    closed[length] = '\0';
    static constinit message_limit limit = {};
    if (limit.allows())
        report_closed(closed);
    return 0;
}
