/*
 * Decides what becomes of an exception taken in kernel mode: repair the cause and repeat the
 * instruction, continue at a recovery address, hand over to the debugger, or report and panic.
 * While the debugger is active its own, stricter path is tried first, and what that declines takes
 * the normal one. Page faults and recovery share the current thread's pcb_onfault, which names the
 * place where the interrupted routine wants to continue after an error.
 */
#include "arch/mips/trap/trap.h"
#include "abi/errno.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/stubs.h"
#include "arch/mips/trap/copy.h"
#include "kern/base/assert.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/cpu/info.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "machine/ipl.h"
#include "uvm/fault/fault.h"
#include "uvm/map/map.h"
#include "uvm/page/pdaemon.h"

// Indexed by trap_code(), which masks to five bits, so all 32 entries must be there.
const char *const trap_names[32] = {
    "external interrupt",
    "TLB modification",
    "TLB miss (load or instr. fetch)",
    "TLB miss (store)",
    "address error (load or I-fetch)",
    "address error (store)",
    "bus error (I-fetch)",
    "bus error (load or store)",
    "system call",
    "breakpoint",
    "reserved instruction",
    "coprocessor unusable",
    "arithmetic overflow",
    "r4k trap/r3k reserved 13",
    "r4k virtual coherency instruction/r3k reserved 14",
    "r4k floating point/ r3k reserved 15",
    "mips NMI",
    "reserved 17",
    "mipsNN cp2 exception",
    "mipsNN TLBRI",
    "mipsNN TLBXI",
    "reserved 21",
    "mips64 MDMX",
    "r4k watch",
    "mipsNN machine check",
    "mipsNN thread",
    "DSP exception",
    "reserved 27",
    "reserved 28",
    "reserved 29",
    "mipsNN cache error",
    "r4000 virtual coherency data",
};

static pcb *curpcb()
{
    return uarea_pcb(curlwp->l_addr);
}

/* Adds to a text that is cut where the buffer ends. */
struct report {
    char text[256];
    std::size_t length;

    void add(const char *format, ...) PRINTF_LIKE(2, 3)
    {
        va_list args;
        va_start(args, format);
        length += vsnprintf(text + length, sizeof(text) - length, format, args);
        va_end(args);
        // vsnprintf returns the length that the whole text would have had. At 250 with 20 more
        // characters, length becomes 270 and is cut to 255, so the next call still has one byte
        // for its terminator and the size never wraps below zero.
        if (length >= sizeof(text))
            length = sizeof(text) - 1;
    }
};

void trap_fatal(std::uint32_t status, std::uint32_t cause, vaddr_t vaddr, vaddr_t pc, trapframe *tf)
{
    unsigned code = trap_code(cause);
    bool user = status & MIPS_SR_KSU_USER;
    const proc *p = curlwp->l_proc;
    report r;

    splhigh();
    fatal_trap = 1;
    // The report starts uninitialised, and add() appends at length, so this must come before the
    // first add().
    r.length = 0;
    r.add("pid %d(%s): ", p ? p->p_pid : 0, p ? p->p_comm : "");
    r.add("trap: cpu%d, %s in %s mode\n", 0, trap_names[code], user ? "user" : "kernel");
    r.add("status=%#x, cause=%#x, epc=%#x, vaddr=%#x\n", status, cause, pc, vaddr);
    if (user) {
        KASSERT_TEXT(tf == curlwp->l_md.md_utf, "tf == utf");
        r.add("frame=%p usp=%#x ra=%#x\n", static_cast<void *>(tf), tf->tf_regs[TF_SP],
              tf->tf_regs[TF_RA]);
    } else {
        r.add("tf=%p ksp=%p ra=%#x ppl=%#x\n", static_cast<void *>(tf), static_cast<void *>(tf + 1),
              tf->tf_regs[TF_RA], tf->tf_ppl);
    }
    printf("%s", r.text);

    // The board's handler gets its say on kernel bus errors before the debugger and the panic.
    if (!user && (code == T_BUS_ERR_IFETCH || code == T_BUS_ERR_LD_ST)) {
        auto bus_error = reinterpret_cast<void (*)(std::uint32_t, trapframe *)>(
            mips_locoresw[LOCORESW_BUS_ERROR]);
        bus_error(cause, tf);
    }
    // The result is ignored: even when the debugger returns, the panic follows.
    if (db_onpanic > 0) /* somebody is there */
        kdb_trap(user ? code + T_USER : code, tf);
    panic("trap");
}

/* Go on where the interrupted routine wants to learn of the error, if it does. */
static bool recover_from_fault(trapframe *tf, int error)
{
    // A registered handler goes first. For the copy loop one unsigned comparison tests both ends
    // of the range, since a PC below copy_rounds wraps to a huge difference.
    void *onfault = curpcb()->pcb_onfault;

    /* That loop says nothing in advance: it has a fault seldom, and much to copy. */
    if (!onfault && tf->tf_regs[TF_PC] - vaddr_t(copy_rounds) <
                        vaddr_t(copy_rounds_failed) - vaddr_t(copy_rounds))
        onfault = reinterpret_cast<void *>(copy_rounds_failed);
    if (!onfault)
        return false;
    // ONFAULT_NOW is a flag carried in the handler's address and must be cleared before jumping
    // there. The handler finds the error number in v0.
    tf->tf_regs[TF_PC] = vaddr_t(onfault) & ~ONFAULT_NOW;
    tf->tf_regs[TF_V0] = error;
    return true;
}

/* Code that expects no fault cannot go on without the page: it waits until others give one back. */
static int kernel_memory_fault(vaddr_t vaddr, vm_prot_t access, bool may_fail)
{
    for (;;) {
        const int error = uvm_fault_internal(kernel_map, trunc_page(vaddr), access, 0);
        if (error != ENOMEM || may_fail)
            return error;
        uvm_wait("kernelpg");
    }
}

/* A page that was not there, or not writable. The fault may sleep and copy on its own. */
static int kernel_page_fault(vaddr_t vaddr, vm_prot_t access)
{
    pcb *pcb = curpcb();
    void *onfault = pcb->pcb_onfault;
    int error;

    // A user address is only brought in for code that has registered a handler. A stray pointer
    // such as 0x10 gets EFAULT here and, unless the copy loop was interrupted, ends in
    // trap_fatal().
    if (vaddr < VM_MAXUSER_ADDRESS && !onfault)
        return EFAULT;
    // Such a handler wants the error at once, so the fault code, which may sleep, is not entered.
    if (vaddr_t(onfault) & ONFAULT_NOW)
        return EFAULT;
    // Cleared so that a fault nested in the work below does not jump to the interrupted routine's
    // handler.
    pcb->pcb_onfault = nullptr;
    if (vaddr < VM_MAXUSER_ADDRESS)
        error = user_page_fault(vaddr, access);
    else
        error = kernel_memory_fault(vaddr, access, onfault);
    // Put back on success and failure alike: recover_from_fault() reads it next, and the repeated
    // instruction may fault again.
    pcb->pcb_onfault = onfault;
    return error;
}

static bool report_assertion(trapframe *tf)
{
    // The trapping instruction is itself the first word of a record that holds the assertion's
    // text, file and line.
    const auto *failed = reinterpret_cast<const failed_assertion *>(tf->tf_regs[TF_PC]);

    if (failed->instruction != ASSERTION_INSTRUCTION)
        return false;
    kern_assert(KASSERT_FORMAT, "diagnostic ", failed->text, failed->file, failed->line);
    // If kern_assert() returns, go on behind the whole record; its remaining words are data, not
    // instructions.
    tf->tf_regs[TF_PC] += sizeof(*failed);
    return true;
}

/* True when the interrupted code can go on. */
static bool trap_from_kernel(unsigned code, vaddr_t vaddr, trapframe *tf)
{
    int error;

    switch (code) {
    case T_TLB_MOD:
        // The cheap case first: only a page-table entry that does not permit the store needs the
        // full fault.
        if (emulate_dirty_bit(vaddr, true))
            return true;
        error = kernel_page_fault(vaddr, VM_PROT_WRITE);
        return error == 0 || recover_from_fault(tf, error);
    case T_TLB_LD_MISS:
    case T_TLB_ST_MISS:
        error = kernel_page_fault(vaddr, code == T_TLB_ST_MISS ? VM_PROT_WRITE : VM_PROT_READ);
        return error == 0 || recover_from_fault(tf, error);
    case T_ADDR_ERR_LD:
    case T_ADDR_ERR_ST:
    case T_BUS_ERR_LD_ST:
        // No page brought in would cure these, so only a recovery address helps.
        return recover_from_fault(tf, EFAULT);
    case T_BREAK:
    case T_WATCH:
        return kdb_trap(code, tf) != 0;
    case T_TRAP:
        return report_assertion(tf);
    default:
        return false;
    }
}

/* The debugger waits for no page: what is not there ends its command. */
static bool trap_from_debugger(unsigned code, vaddr_t vaddr, trapframe *tf)
{
    if (code == T_BREAK || code == T_WATCH || code == T_TRAP)
        return trap_from_kernel(code, vaddr, tf);
    // Tried from left to right: a first store to a clean page is repaired, any other fault goes to
    // the recovery address, and the debugger is entered again only without one.
    return (code == T_TLB_MOD && emulate_dirty_bit(vaddr, true)) ||
           recover_from_fault(tf, EFAULT) || kdb_trap(code, tf) != 0;
}

void trap(std::uint32_t status, std::uint32_t cause, vaddr_t vaddr, vaddr_t pc, trapframe *tf)
{
    curcpu()->ci_data.cpu_ntrap++;
    if (db_active && trap_from_debugger(trap_code(cause), vaddr, tf))
        return;
    if (!trap_from_kernel(trap_code(cause), vaddr, tf))
        trap_fatal(status, cause, vaddr, pc, tf);
}
