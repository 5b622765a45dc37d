/* Asynchronous I/O as a module, its limits, and what the debugger shows of it. */
#include "kern/hook/module.h"
#include "abi/errno.h"
#include "io/aio/aio.h"
#include "io/aio/syscalls.h"
#include "kern/alloc/pool.h"
#include "kern/hook/hooks.h"
#include "kern/process/proc.h"
#include "kern/syscall/module_call.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"

// Each of the two limits is the other's bound, so that a list is never allowed to be longer than
// aio_max. From the defaults of 512 and 8192, a list limit of 10000 is possible only after aio_max
// has been raised.
static int sysctl_aio_listio_max(const sysctl_request *request, const sysctlnode *node)
{
    return sysctl_lookup_between(request, node, 1, aio_max);
}

static int sysctl_aio_max(const sysctl_request *request, const sysctlnode *node)
{
    constexpr int most = 1 << 20; /* there has to be memory for a list of them */
    return sysctl_lookup_between(request, node, aio_listio_max, most);
}

void sysctl_aio_init(sysctllog **)
{
    static constexpr sysctl_item items[] = {
        {.number = CTL_CREATE,
         .name = "posix_aio",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_IMMEDIATE,
         .value = 200112},
        sysctl_setting(CTL_CREATE, "aio_listio_max", &aio_listio_max, sysctl_aio_listio_max),
        sysctl_setting(CTL_CREATE, "aio_max", &aio_max, sysctl_aio_max),
    };
    sysctl_create_items(CTL_KERN, items);
}

static void print_job(const aio_job &job, void (*print)(const char *, ...))
{
    const aiocb &request = job.aiocbp;

    print(" opcode = %d, errno = %d, state = %d, aiocb_ptr = %p\n", job.aio_op, request._errno,
          request._state, job.aiocb_uptr.pointer());
    print("   fd = %d, offset = %u, buf = %p, nbytes = %u\n", request.aio_fildes,
          unsigned(request.aio_offset), user_ptr<void>(request.aio_buf).pointer(),
          request.aio_nbytes);
}

// Walks the current process's queue without taking aio_mtx, which is right only while nothing else
// runs, as the annotation demands.
void aio_print_jobs(void (*print)(const char *, ...)) SYSTEM_STANDS_STILL
{
    // There may be no current thread when the debugger is entered, and then there is no process to
    // ask.
    const proc *p = curlwp ? curproc() : nullptr;

    if (!p) {
        print("AIO: We are not in the processes right now.\n");
        return;
    }
    const aioproc *aio = p->p_aio;
    if (!aio) {
        print("AIO data is not initialized (PID = %d).\n", p->p_pid);
        return;
    }
    print("AIO: PID = %d\n", p->p_pid);
    print("AIO: Global count of the jobs = %u\n", aio_jobs_count);
    print("AIO: Count of the jobs = %u\n", aio->jobs_count);
    if (aio->curjob) {
        print("\nAIO current job:\n");
        print_job(*aio->curjob, print);
    }
    print("\nAIO queue:\n");
    for (const aio_job &job : aio->jobs_queue)
        print_job(job, print);
}

// The empty entry at the end closes the table, which is passed on without a length.
static constexpr syscall_patch aio_syscalls[] = {
    module_call<SYS_aio_cancel, sys_aio_cancel>,
    module_call<SYS_aio_error, sys_aio_error>,
    module_call<SYS_aio_fsync, sys_aio_fsync>,
    module_call<SYS_aio_read, sys_aio_read>,
    module_call<SYS_aio_return, sys_aio_return>,
    module_call<SYS_aio_write, sys_aio_write>,
    module_call<SYS_lio_listio, sys_lio_listio>,
    module_call<SYS___aio_suspend50, sys___aio_suspend50>,
    {},
};

static constinit hook_entry *aio_exit_hook = nullptr;
static constinit hook_entry *aio_exec_hook = nullptr;

// Undoes aio_init except for the calls, which must not be established any more. The hooks go
// before the pools because aio_exit gives requests and lists back to them.
static void aio_tear_down()
{
    exechook_disestablish(aio_exec_hook);
    exithook_disestablish(aio_exit_hook);
    pool_destroy(&aio_jobs_pool);
    pool_destroy(&aio_lio_pool);
}

static int aio_init() REQUIRES(kernconfig)
{
    pool_init(&aio_jobs_pool, {.name = "aio_jobs_pool", .allocator = &pool_allocator_nointr});
    pool_init(&aio_lio_pool, {.name = "aio_lio_pool", .allocator = &pool_allocator_nointr});
    aio_exit_hook = exithook_establish(aio_exit, nullptr);
    // A new program must not inherit the old one's requests, so exec runs the same function as
    // exit does.
    aio_exec_hook = exechook_establish(aio_exit, nullptr);

    // The calls come last: once they are there a request may arrive, and it needs the pools and
    // the exit hook.
    const int error = syscall_establish(nullptr, aio_syscalls);
    if (error)
        aio_tear_down();
    return error;
}

static int aio_fini() REQUIRES(kernconfig)
{
    // The calls go first, so that no process can set up its p_aio behind the search below. If they
    // cannot be taken out, everything is still in place.
    if (int error = syscall_disestablish(nullptr, aio_syscalls))
        return error;
    // A process with a p_aio may have a worker running this module's code, and needs aio_exit to
    // free what it holds. aio_exit clears the pointer only at its end, so a process in the middle
    // of its cleanup is counted as well.
    const int in_use = proclist_foreach_call(
        &allproc, [](proc *p, void *) { return int(p->p_aio != nullptr); }, nullptr);
    if (in_use) {
        // The module stays, so the calls are put back for the processes that use them.
        const int error [[maybe_unused]] = syscall_establish(nullptr, aio_syscalls);
        KASSERT(error == 0);
        return EBUSY;
    }
    // Queued requests belong to some process's p_aio and are uncounted before that goes, so none
    // can be left.
    KASSERT(aio_jobs_count == 0);
    aio_tear_down();
    return 0;
}

static int aio_modcmd(modcmd_t command, void *) REQUIRES(kernconfig)
{
    switch (command) {
    case MODULE_CMD_INIT:
        return aio_init();
    case MODULE_CMD_FINI:
        return aio_fini();
    default:
        return ENOTTY;
    }
}

constinit const modinfo aio_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_MISC,
    .mi_modcmd = aio_modcmd,
    .mi_name = "aio",
    .mi_required = nullptr,
};
