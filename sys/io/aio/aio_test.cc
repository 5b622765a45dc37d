/*
 * Tears down a process's asynchronous I/O while its request still holds the last reference to a
 * file, whose close handler then tries to unload the module from inside aio_exit. The unload has
 * to give EBUSY, because p_aio is cleared only after the files are closed.
 */
#include "io/aio/aio.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/pool.h"
#include "kern/hook/module.h"
#include "kern/test/open_files.h"
#include "kern/test/processes.h"

/* Closing may take long, and then somebody wants the module to go. */
static int unload_meanwhile(file *fp)
{
    *static_cast<int *>(fp->f_data) = module_unload("aio");
    return 0;
}

KTEST(aio_stays_while_an_ending_process_has_requests)
{
    run_process([] {
        static constexpr fileops operations = {
            .fo_name = "slow",
            .fo_fcntl = fnullop_fcntl,
            .fo_close = unload_meanwhile,
        };
        proc *p = curproc();
        int answer = -1;
        const int fd = open_test_file(&answer, &operations);
        auto *aio = kmem_new<aioproc>();
        mutex_init(&aio->aio_mtx, MUTEX_DEFAULT, IPL_NONE);
        cv_init(&aio->done_cv, "aiodone");
        aio->curjob = pool_get(&aio_jobs_pool, PR_WAITOK | PR_ZERO);
        aio->curjob->fp = fd_getfile2(p, fd);
        p->p_aio = aio;

        KCHECK_EQ(close_fd(fd), 0);
        // The request's own reference keeps the file open past close_fd, so the handler has not
        // run yet.
        KCHECK_EQ(answer, -1);
        aio_exit(p, nullptr);
        KCHECK_EQ(answer, EBUSY);
        KCHECK(!p->p_aio);
    });
}
