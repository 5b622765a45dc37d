/* For tests: a descriptor table of the test's own, and files that are a piece of memory. */
#pragma once

#include "abi/errno.h"
#include "io/descriptor/fd_impl.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "uvm/uio.h"

/*
 * The kernel's process has another table while this lives. Threads that the test starts share
 * it; until then it has one holder.
 */
class own_table
{
public:
    explicit own_table(unsigned limit = 128)
        : table_(proc0.p_fd), limit_(proc0.p_limit->pl_rlimit[RLIMIT_NOFILE].rlim_cur)
    {
        KASSERT(curproc() == &proc0);
        proc0.p_limit->pl_rlimit[RLIMIT_NOFILE].rlim_cur = limit;
        proc0.p_fd = curlwp->l_fd = fd_init(nullptr);
    }
    ~own_table()
    {
        fd_free();
        proc0.p_fd = curlwp->l_fd = table_;
        proc0.p_limit->pl_rlimit[RLIMIT_NOFILE].rlim_cur = limit_;
    }
    own_table(const own_table &) = delete;
    own_table &operator=(const own_table &) = delete;

private:
    filedesc *table_;
    std::uint64_t limit_;
};

/* For a scope, somebody waits until no thread of the table uses a certain descriptor any more. */
class close_in_progress
{
public:
    close_in_progress() { change(1); }
    ~close_in_progress() { change(-1); }
    close_in_progress(const close_in_progress &) = delete;
    close_in_progress &operator=(const close_in_progress &) = delete;

private:
    static void change(int by)
    {
        filedesc *fdp = curlwp->l_fd;
        mutex_guard guard(fdp->fd_lock);
        fdp->fd_closing += by;
    }
};

struct memory_file {
    char data[64];
    int error; /* what transfers end with, after `good` bytes */
    std::size_t good;
    unsigned closed;

    static memory_file *of(file *fp) { return static_cast<memory_file *>(fp->f_data); }

    static int transfer(file *fp, off_t *offset, uio *uio, kauth_cred *, int flags)
    {
        memory_file *m = of(fp);
        uio->uio_offset = *offset;
        int error = uiomove_frombuf(m->data, m->error ? m->good : sizeof(m->data), uio);
        if (flags & FOF_UPDATE_OFFSET)
            *offset = uio->uio_offset;
        return error ? error : m->error;
    }
    static int close(file *fp)
    {
        of(fp)->closed++;
        return of(fp)->error;
    }
};

inline constexpr fileops memory_fileops = {
    .fo_name = "memory",
    .fo_read = memory_file::transfer,
    .fo_write = memory_file::transfer,
    .fo_ioctl = fbadop_ioctl,
    .fo_fcntl = fnullop_fcntl,
    .fo_poll = fnullop_poll,
    .fo_stat = fbadop_stat,
    .fo_close = memory_file::close,
    .fo_kqfilter = fnullop_kqfilter,
    .fo_restart = fnullop_restart,
};

/* Its descriptor, or -1. */
inline int open_test_file(void *data, const fileops *operations = &memory_fileops,
                          unsigned flags = FREAD | FWRITE, file_type type = DTYPE_MISC)
{
    new_file fp;
    if (fp.allocate() != 0)
        return -1;
    fp->f_flag = flags;
    fp->f_type = type;
    fp->f_ops = operations;
    fp->f_data = data;
    return fp.publish();
}

inline int close_fd(int fd)
{
    return fd_guard(fd).close();
}
