/* From a trap into the debugger, and back. */
#include "ddb/entry.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/instruction.h"
#include "arch/mips/cpu/md_records.h"
#include "arch/mips/ddb/plant.h"
#include "arch/mips/ddb/registers.h"
#include "arch/mips/emul/emul.h"
#include "arch/mips/trap/copy.h"
#include "arch/mips/trap/trap.h"
#include "ddb/breakpoint.h"
#include "ddb/run.h"
#include "dev/switch/cons.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"

static constexpr unsigned KEYBOARD = ~0u; /* somebody asked for it at the console */

void cpu_Debugger()
{
    asm volatile(".word 0x0000000d"); /* break */
}

/* The debugger's own steps are nobody's news. */
static void announce_trap(unsigned type, const trapframe *tf)
{
    if (type == KEYBOARD)
        printf("kernel: kdbint trap\n");
    else if (type != T_BREAK || !db_is_step(tf->tf_regs[TF_PC]))
        printf("kernel: %s trap\n", trap_names[type & 31]);
}

/*
 * What the debugger was looking at when a function that it called ran into a breakpoint, and where
 * a fault in the stopped thread would go on: the debugger's own faults have nothing to do with
 * that.
 */
struct interrupted_state {
    int registers[DDB_REGISTERS];
    void *onfault;
};

static interrupted_state enter_debugger(const trapframe *tf)
{
    pcb *thread = uarea_pcb(curlwp->l_addr);
    interrupted_state before;

    memcpy(before.registers, ddb_regs, sizeof(ddb_regs));
    before.onfault = thread->pcb_onfault;
    thread->pcb_onfault = nullptr;
    memcpy(ddb_regs, tf->tf_regs, sizeof(ddb_regs));
    ddb_regs[0] = 0; /* nobody saves that one */
    return before;
}

static void leave_debugger(const interrupted_state &before, trapframe *tf)
{
    memcpy(tf->tf_regs, ddb_regs, sizeof(ddb_regs));
    memcpy(ddb_regs, before.registers, sizeof(ddb_regs));
    uarea_pcb(curlwp->l_addr)->pcb_onfault = before.onfault;
}

int kdb_trap(unsigned type, trapframe *tf)
{
    const std::uint32_t moment = mips3_cp0_count_read();

    db_lift_breakpoints();
    /*
     * The level is the thread's only before the first message: a lock leaves it higher for others.
     */
    spl_guard closed(IPL_HIGH);
    db_active++; /* from here on, messages wait for no lock */
    announce_trap(type, tf);
    if (type != KEYBOARD && type != T_BREAK && type != T_WATCH && db_recover) {
        db_active--;
        db_error("Faulted in DDB; continuing...\n"); /* the end of a command */
    }

    const interrupted_state before = enter_debugger(tf);
    cnpollc(1);
    if (!panicstr && !fatal_trap) /* somebody asked for the debugger */
        cn_attended = true;
    db_trap(int(type & ~T_USER));
    cnpollc(0);
    leave_debugger(before, tf);
    /* For the kernel no time has gone by: the clock would come faster than one steps through it. */
    mips3_cp0_count_write(moment);
    db_active--;
    return 1;
}

/*
 * Its own processor would report the store again. What a program does by `sc` it does again until
 * it succeeds, which it never would: then the watch is over.
 */
void kdb_watched_store(std::uint32_t cause, vaddr_t pc, trapframe *tf)
{
    std::uint32_t instruction;

    kdb_trap(T_WATCH + T_USER, tf);
    if (_ufetch_32(user_ptr<const std::uint32_t>(pc), &instruction) != 0 ||
        instruction >> 26 == OP_SC)
        return;
    mips_emul_branchdelayslot(instruction, tf, cause);
    db_set_watchpoints();
}
