/* Requests that began while a process stood still, and that another thread has let go on since. */
#include "kern/test/processes.h"
#include "kern/thread/lwp.h"
#include "kern/trace/ptrace/ptrace.h"
#include "uvm/map/map.h"
#include <initializer_list>

// Runs as a process that names itself as the target and calls the handlers directly, past the
// checks of sys_ptrace, to show that a process not in SSTOP gets EBUSY and keeps its flags.
static void change_running_thread()
{
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vaddr_t page = 4 * PAGE_SIZE;

    // ptrace_registers copies the record in before it looks at the state; without this page it
    // would fail there and not give EBUSY.
    KREQUIRE(uvm_map(&curproc()->p_vmspace->vm_map_, &page, PAGE_SIZE, nullptr, 0, 0,
                     UVM_MAPFLAG(rw, rw, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL,
                                 UVM_FLAG_FIXED | UVM_FLAG_COW)) == 0);
    ptrace_request r = {.l = curlwp, .target = curproc(), .thread = curlwp, .address = page};
    KCHECK_EQ(ptrace_suspend(r), EBUSY);
    KCHECK_EQ(curlwp->l_flag & LW_DBGSUSPEND, 0u);
    for (const int number : {PT_SET_REGS, PT_SET_FPREGS}) {
        r.number = number;
        KCHECK_EQ(ptrace_registers(r), EBUSY);
    }
}

KTEST(a_running_thread_is_not_changed)
{
    run_process(change_running_thread);
}
