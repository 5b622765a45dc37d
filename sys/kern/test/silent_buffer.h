/*
 * A program whose buffer is a file of a server that does not answer: whatever it asks for,
 * everybody else goes on. For tests in a process of their own, see run_process().
 */
#pragma once

#include "kern/sched/switch.h"
#include "kern/test/model_file.h"
#include "kern/test/processes.h"
#include "uvm/map/map.h"
#include <utility>

inline constexpr vaddr_t SILENT_BUFFER = 4 * PAGE_SIZE;

/*
 * The call returns an error number, or EJUSTRETURN for a new program that can begin. The other
 * function is asked while the call waits for the buffer.
 */
inline void check_silent_buffer(int (*call)(), bool (*others_go_on)())
{
    model_file file(1);
    std::pair what(call, file.reference());

    file.silent = true;
    const pid_t pid = start_process(
        [](void *argument) {
            const auto [call, object] = *static_cast<decltype(what) *>(argument);
            constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
            vaddr_t address = SILENT_BUFFER;
            KREQUIRE(uvm_map(&curproc()->p_vmspace->vm_map_, &address, PAGE_SIZE, object, 0, 0,
                             UVM_MAPFLAG(rw, rw, UVM_INHERIT_SHARE, UVM_ADVICE_NORMAL,
                                         UVM_FLAG_FIXED)) == 0);
            const int error = call();
            if (error == EJUSTRETURN)
                return;
            KCHECK_EQ(error, 0);
            end_process(0);
        },
        &what);
    while (file.gets == 0)
        kpause("test", false, 1, nullptr);
    KCHECK(others_go_on());
    file.silent = false;
    KCHECK_EQ(wait_for(P_PID, pid).status, 0);
}
