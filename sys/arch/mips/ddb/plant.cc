/*
 * Keeps a list of breakpoints and swaps their instructions in the kernel's code. db_plant() saves
 * the original word and links the breakpoint in, db_write_breakpoints() then puts break
 * instructions over the whole list, and db_lift_breakpoints() restores the words and empties the
 * list, so a breakpoint has to be planted again before the next write.
 */
#include "arch/mips/ddb/plant.h"
#include "arch/mips/trap/trap.h"
#include "ddb/access.h"
#include "ddb/breakpoint.h"

static constexpr std::uint32_t BREAK_INSTRUCTION = 0x0001000d;

static constinit db_bkpt *planted = nullptr;
// Whether the list stands in the code already. Lifting before that just empties the list.
static constinit bool written = false;

void db_plant(db_bkpt *bkpt)
{
    bkpt->bkpt_inst = std::uint32_t(db_get_value(bkpt->address, 4, false));
    bkpt->planted = planted;
    planted = bkpt;
}

// Inlined, so that this work stays inside the two functions that db_is_way_in() knows by their
// symbols.
[[gnu::always_inline]] static inline void write_instruction(std::uint32_t address,
                                                            std::uint32_t word)
{
    *reinterpret_cast<volatile std::uint32_t *>(address) = word;
    asm volatile("synci 0(%0)\n\tsync" : : "r"(address) : "memory");
}

/* What was written is executed from the next jump on. */
[[gnu::always_inline]] static inline void execute_what_was_written()
{
    asm volatile(".set push\n\t.set noat\n\t.set noreorder\n\t"
                 "lui $at, %%hi(1f)\n\taddiu $at, $at, %%lo(1f)\n\tjr.hb $at\n\tnop\n"
                 "1:\t.set pop"
                 :
                 :
                 : "$1", "memory");
}

void db_lift_breakpoints()
{
    for (; planted; planted = planted->planted)
        if (written)
            write_instruction(planted->address, planted->bkpt_inst);
    written = false;
    execute_what_was_written();
}

void db_write_breakpoints()
{
    if (written || !planted)
        return;
    for (const db_bkpt *bkpt = planted; bkpt; bkpt = bkpt->planted)
        write_instruction(bkpt->address, BREAK_INSTRUCTION);
    written = true;
    execute_what_was_written();
}
