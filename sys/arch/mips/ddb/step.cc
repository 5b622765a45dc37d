#include "arch/mips/ddb/step.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/ddb/instructions.h"
#include "arch/mips/ddb/registers.h"
#include "arch/mips/trap/branch.h"
#include "arch/mips/trap/vectors.h"
#include "ddb/access.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"

static constexpr int SR_IE = 1, SR_EXL = 2;

/* Without the general register that they name. */
static constexpr std::uint32_t MFC0_STATUS = 0x40006000, MTC0_STATUS = 0x40806000, DI = 0x41606000,
                               EI = 0x41606020;

static constinit bool interrupts_wait = false;
static constinit std::uint32_t stepped[2] = {}; /* and what stands in the delay slot, or 0 */

static std::uint32_t instruction_at(std::uint32_t pc)
{
    return db_read(reinterpret_cast<const std::uint32_t *>(pc));
}

static std::uint32_t without_register(std::uint32_t word)
{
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
    register_of(word) = before;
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
    stepped[1] = has_delay_slot(stepped[0]) ? instruction_at(ddb_regs[TF_PC] + 4) : 0;

    const bool sleeps = (stepped[0] & 0xfe00003f) == 0x42000020; /* wait: for an interrupt */
    interrupts_wait = (ddb_regs[TF_SR] & SR_IE) && !sleeps;
    if (interrupts_wait)
        ddb_regs[TF_SR] &= ~SR_IE;
}

void db_end_step()
{
    if (!interrupts_wait)
        return;
    interrupts_wait = false;
    ddb_regs[TF_SR] |= SR_IE;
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
    const bool gives_back = slot >> 16 == 0x27bd; /* addiu sp,sp,n */
    return ddb_regs[TF_SP] + (gives_back ? std::int16_t(slot) : 0);
}

std::uint32_t db_after_exception(std::uint32_t address)
{
    const auto is_behind = [address](const void *place) {
        return address >= reinterpret_cast<std::uint32_t>(place);
    };

    if (address < MIPS_KSEG0_START)
        return 0;
    if (!is_behind(reinterpret_cast<void *>(kernel_exception)) || is_behind(exception_code_end))
        return address;
    if (is_behind(reinterpret_cast<void *>(user_exception)))
        return 0;
    const std::uint32_t frame = stack_behind_branch(ddb_regs[TF_PC]);
    const auto *tf = reinterpret_cast<const trapframe *>(frame + KERNFRAME_CALL);
    return db_read(&tf->tf_regs[TF_PC]);
}
