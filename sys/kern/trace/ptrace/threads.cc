/* The threads of a traced process: which there are, what they do, and their registers. */
#include "abi/errno.h"
#include "abi/lwpstatus.h"
#include "kern/process/report/inspect.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/trace/ptrace/ptrace.h"
#include "machine/copy.h"
#include "machine/registers.h"

/* After the thread with that number, or the first one for 0. None left: null. ESRCH. */
static int next_thread(proc *p, lwpid_t after, lwp **next) REQUIRES(p->p_lock)
{
    using threads = list<lwp, lwp_link::sibling>;
    lwp *l = p->p_lwps.first();

    // A debugger walks the threads by number, one request at a time. If the thread that it names
    // has ended since, there is no place to go on from, hence ESRCH.
    if (after) {
        if (!(l = lwp_find(p, after)))
            return ESRCH;
        l = threads::next(l);
    }
    // Passes over threads that do not run the program and those of the system, so neither kind is
    // reported.
    while (l && (!lwp_runs_program(l) || (l->l_flag & LW_SYSTEM)))
        l = threads::next(l);
    *next = l;
    return 0;
}

static int event_of(const proc *p, const lwp *l) REQUIRES(p->p_lock)
{
    const sigctx &report = p->p_sigctx;

    if (l->l_flag & LW_WSUSPEND)
        return PL_EVENT_SUSPENDED;
    // A signal without a thread of its own belongs to the whole process: with ps_lwp 0 and _signo
    // 5, each thread that is not suspended reports PL_EVENT_SIGNAL.
    const bool for_all = report.ps_lwp == 0 && report.ps_info._signo != 0;
    return l->l_lid == report.ps_lwp || for_all ? PL_EVENT_SIGNAL : PL_EVENT_NONE;
}

static int describe_next(proc *p, ptrace_lwpinfo *info)
{
    lwp *l;

    mutex_guard guard(*p->p_lock);
    if (int error = next_thread(p, info->pl_lwpid, &l))
        return error;
    *info = {};
    // next_thread has read the old number by now, so the record could be cleared. After the last
    // thread it stays zero, and the 0 in pl_lwpid ends the debugger's walk.
    if (l)
        *info = {l->l_lid, event_of(p, l)};
    return 0;
}

int ptrace_lwp_info(ptrace_request &r)
{
    const user_ptr<ptrace_lwpinfo> record(r.address);
    ptrace_lwpinfo info;

    if (r.data != sizeof(info))
        return EINVAL;
    if (int error = copyin(record, &info))
        return error;
    if (int error = describe_next(r.target, &info))
        return error;
    return copyout(info, record);
}

/* Older programs know only the first fields of the record. */
static int read_number(const ptrace_request &r, lwpid_t *id)
{
    // The lower bound makes sure that the record holds a whole number. The upper one keeps the
    // copyout of r.data bytes within `status`.
    if (r.data < int(sizeof(*id)) || r.data > int(sizeof(ptrace_lwpstatus)))
        return EINVAL;
    return copyin(user_ptr<lwpid_t>(r.address), id);
}

int ptrace_lwp_status(ptrace_request &r)
{
    ptrace_lwpstatus status;
    lwpid_t id;

    if (int error = read_number(r, &id))
        return error;
    if (int error = ptrace_update_lwp(r, id))
        return error;
    process_read_lwpstatus(r.thread, &status);
    return copyout(&status, user_ptr<void>(r.address), r.data);
}

int ptrace_lwp_next_status(ptrace_request &r)
{
    // Zero from the start, because with no thread left this is what the debugger gets, as the sign
    // of the end.
    ptrace_lwpstatus status = {};
    lwpid_t id;

    if (int error = read_number(r, &id))
        return error;
    {
        // The thread found here has no reference, so p_lock is held until its status has been
        // taken. The copyout comes after, since it may sleep on a page fault.
        mutex_guard guard(*r.target->p_lock);
        lwp *l;
        if (int error = next_thread(r.target, id, &l))
            return error;
        if (l)
            process_read_lwpstatus(l, &status);
    }
    return copyout(&status, user_ptr<void>(r.address), r.data);
}

/* Another thread of the debugger may have let the process go on since the request began: EBUSY. */
template <class Change>
static int change_stopped(const ptrace_request &r, Change change)
{
    mutex_guard guard(*r.target->p_lock);
    // p_lock stays held from this test to the end of the change, so the process cannot go on in
    // between.
    return r.target->p_stat == SSTOP ? change(r.thread) : EBUSY;
}

static int ptrace_suspend_thread(ptrace_request &r, bool suspended)
{
    // The data of the request is the number of the thread; with 0 it stays the one that
    // begin_request chose.
    if (int error = ptrace_update_lwp(r, r.data))
        return error;
    return change_stopped(r, [suspended](lwp *l) {
        lwp_lock(l);
        if (suspended)
            l->l_flag |= LW_DBGSUSPEND;
        else
            l->l_flag &= ~LW_DBGSUSPEND;
        lwp_unlock(l);
        return 0;
    });
}

int ptrace_suspend(ptrace_request &r)
{
    return ptrace_suspend_thread(r, true);
}

int ptrace_resume(ptrace_request &r)
{
    return ptrace_suspend_thread(r, false);
}

template <class Registers, class Read, class Write>
static int move_registers(const ptrace_request &r, bool writes, Read read, Write write)
{
    const user_ptr<Registers> record(r.address);
    Registers registers;

    if (writes) {
        // Copied in before change_stopped takes p_lock, since it may sleep. A bad address is
        // therefore reported even when the process is running.
        if (int error = copyin(record, &registers))
            return error;
        return change_stopped(r, [&](lwp *l) { return write(l, &registers); });
    }
    if (int error = read(r.thread, &registers))
        return error;
    return copyout(registers, record);
}

int ptrace_registers(ptrace_request &r)
{
    const bool writes = r.number == PT_SET_REGS || r.number == PT_SET_FPREGS;

    // Comes first, because everything below works on r.thread.
    if (int error = ptrace_update_lwp(r, r.data))
        return error;
    if (r.number == PT_GET_REGS || r.number == PT_SET_REGS)
        return move_registers<reg>(r, writes, process_read_regs, process_write_regs);
    return move_registers<fpreg>(
        r, writes,
        [](lwp *l, fpreg *registers) {
            // process_read_fpregs wants the size through a pointer, which process_read_regs does
            // not. The two lambdas give the fpreg functions the form in which move_registers calls
            // them.
            std::size_t size = sizeof(*registers);
            return process_read_fpregs(l, registers, &size);
        },
        [](lwp *l, const fpreg *registers) {
            return process_write_fpregs(l, registers, sizeof(*registers));
        });
}
