/*
 * Works out, from the saved registers and the instruction words, what a single step does and where
 * it leads. Instructions that change the interrupt bit are carried out on the saved status. For
 * others, db_begin_step() notes the instruction and masks interrupts, and db_end_step() undoes
 * that after the step; the two share interrupts_wait and stepped. The remaining functions tell
 * where a branch, the end of an exception or a switched-out thread goes on.
 */
#include "arch/mips/ddb/step.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/ddb/instructions.h"
#include "arch/mips/ddb/plant.h"
#include "arch/mips/ddb/registers.h"
#include "arch/mips/trap/branch.h"
#include "arch/mips/trap/trap.h"
#include "arch/mips/trap/userret.h"
#include "arch/mips/trap/vectors.h"
#include "ddb/access.h"
#include "ddb/symbol.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/thread.h"

extern "C" const std::uint32_t softint_cleanup[];

static constexpr int SR_IE = 1, SR_EXL = 2;

/* Without the general register that they name. */
static constexpr std::uint32_t MFC0_STATUS = 0x40006000, MTC0_STATUS = 0x40806000, DI = 0x41606000,
                               EI = 0x41606020;

// Set when db_begin_step() took SR_IE away, so that db_end_step() does not open interrupts for a
// thread that had them closed.
static constinit bool interrupts_wait = false;
static constinit std::uint32_t stepped[2] = {}; /* and what stands in the delay slot, or 0 */

template <class Place>
static std::uint32_t address_of(Place &place)
{
    return reinterpret_cast<std::uint32_t>(&place);
}

static std::uint32_t instruction_at(std::uint32_t pc)
{
    return db_read(reinterpret_cast<const std::uint32_t *>(pc));
}

static std::uint32_t without_register(std::uint32_t word)
{
    // Clears bits 16 to 20: 0x40086000 becomes MFC0_STATUS, and register_of() finds 8 in those
    // bits, which is t0.
    return word & 0xffe0ffff;
}

static int &register_of(std::uint32_t word)
{
    return ddb_regs[word >> 16 & 31];
}

/* False: it is another instruction. */
static bool change_status(std::uint32_t word)
{
    int &status = ddb_regs[TF_SR];
    const int before = status & ~SR_EXL;

    switch (without_register(word)) {
    case MTC0_STATUS:
        status = register_of(word) | SR_EXL; /* which is off when the thread goes on */
        return true;
    case DI:
        status &= ~SR_IE;
        break;
    case EI:
        status |= SR_IE;
        break;
    default:
        return false;
    }
    // di and ei hand back the status from before the change, without SR_EXL, which the running
    // thread would not have seen.
    register_of(word) = before;
    // If the instruction names register 0, the old status has just gone into its slot, which must
    // read as 0.
    ddb_regs[0] = 0;
    return true;
}

bool db_step_interrupts()
{
    if (!change_status(instruction_at(ddb_regs[TF_PC])))
        return false;
    ddb_regs[TF_PC] += 4;
    return true;
}

void db_begin_step()
{
    stepped[0] = instruction_at(ddb_regs[TF_PC]);
    // A branch and its delay slot run in one step, so either may be the one that reads the status.
    stepped[1] = has_delay_slot(stepped[0]) ? instruction_at(ddb_regs[TF_PC] + 4) : 0;

    /* The idle thread waits for interrupts, and expects that soft ones have come before. */
    const bool idles = (stepped[0] & 0xfe00003f) == 0x42000020 /* wait */ ||
                       std::uint32_t(ddb_regs[TF_PC]) == address_of(cpu_idle);
    interrupts_wait = (ddb_regs[TF_SR] & SR_IE) && !idles;
    if (interrupts_wait)
        ddb_regs[TF_SR] &= ~SR_IE;
}

void db_end_step()
{
    if (!interrupts_wait)
        return;
    interrupts_wait = false;
    ddb_regs[TF_SR] |= SR_IE;
    // An mfc0 within the step read the status while SR_IE was masked. The thread gets the bit that
    // it would have seen otherwise.
    for (std::uint32_t word : stepped)
        if (without_register(word) == MFC0_STATUS)
            register_of(word) |= SR_IE;
}

std::uint32_t branch_taken(std::uint32_t pc)
{
    trapframe frame = {};
    const auto *pcb_ = uarea_pcb(curlwp->l_addr);

    memcpy(frame.tf_regs, ddb_regs, sizeof(ddb_regs));
    return mips_branch_target(&frame, pc, instruction_at(pc), pcb_->pcb_fpregs[32]);
}

std::uint32_t stack_behind_branch(std::uint32_t pc)
{
    const std::uint32_t slot = instruction_at(pc + 4);
    // With 0x27bd0020 in the slot, 32 is added to the stack pointer.
    const bool gives_back = slot >> 16 == 0x27bd; /* addiu sp,sp,n */
    return ddb_regs[TF_SP] + (gives_back ? std::int16_t(slot) : 0);
}

/*
 * Entries and ends of exceptions: while they have no place for the registers of another one, a
 * breakpoint is the end of everything. The handlers of system calls among them are code like any
 * other.
 */
static bool is_exception_code(std::uint32_t address)
{
    return (address >= address_of(kernel_exception) && address < address_of(syscall)) ||
           (address >= address_of(user_return) && address < address_of(exception_code_end));
}

bool db_is_way_in(std::uint32_t address)
{
    std::uint32_t offset;

    if (is_exception_code(address))
        return true;
    // The symbol stands for its whole function, so it does not matter how far inside the address
    // is.
    const std::uint32_t function = db_search_symbol(address, DB_STGY_XTRN, &offset);
    return function == address_of(db_lift_breakpoints) ||
           function == address_of(db_write_breakpoints);
}

std::uint32_t db_after_exception(std::uint32_t address)
{
    if (address < MIPS_KSEG0_START)
        return 0;
    if (!is_exception_code(address))
        return address;
    if (address >= address_of(user_exception))
        return 0;
    // The branch at the pc may move the stack pointer in its delay slot, and the trap frame is
    // found from the value after that.
    const std::uint32_t frame = stack_behind_branch(ddb_regs[TF_PC]);
    const auto *tf = reinterpret_cast<const trapframe *>(frame + KERNFRAME_CALL);
    return db_read(&tf->tf_regs[TF_PC]);
}

std::uint32_t db_comes_back_to(const lwp *l)
{
    const std::uint32_t place = uarea_pcb(l->l_addr)->pcb_context.val[L_RA];

    return place == address_of(softint_cleanup) ? 0 : place;
}
