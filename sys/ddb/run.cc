#include "ddb/run.h"
#include "arch/mips/ddb/instructions.h"
#include "arch/mips/ddb/machine.h"
#include "arch/mips/ddb/plant.h"
#include "arch/mips/ddb/registers.h"
#include "arch/mips/ddb/step.h"
#include "arch/mips/trap/trap.h"
#include "ddb/access.h"
#include "ddb/breakpoint.h"
#include "ddb/command/command.h"
#include "kern/base/printf.h"
#include "kern/thread/lwp.h"

enum run_mode : int {
    RUN_NONE = 0,      /* it has stopped */
    RUN_ONCE = 1,      /* for some instructions */
    RUN_RETURN = 2,    /* up to the end of this function */
    RUN_CALLT = 3,     /* up to the next call or return */
    RUN_CONTINUE = 4,  /* until something happens */
    RUN_INVISIBLE = 5, /* the same, once it is past the breakpoint it stands on */
    RUN_COUNT = 6,     /* until something happens, with every instruction counted */
};

static constinit run_mode db_run_mode = RUN_NONE;
static constinit int db_loop_count = 0; /* steps that are left */
static constinit int db_call_depth = 0; /* of what `next` prints on its way */
static constinit db_return_place db_end_of_run = {};
static constinit const lwp *db_runner = nullptr; /* whose function that is */
static constinit bool db_sstep_print = false;

constinit int db_inst_count = 0;
constinit int db_load_count = 0;
constinit int db_store_count = 0;

/* Where a single step can end. */
static constinit db_bkpt db_taken_bkpt = {};
static constinit db_bkpt db_not_taken_bkpt = {};

static std::uint32_t instruction_at(std::uint32_t pc)
{
    return std::uint32_t(db_get_value(pc, sizeof(std::uint32_t), false));
}

/* The instruction that stopped the thread: the pc is the branch's if it stands behind one. */
static std::uint32_t stopped_at()
{
    const bool in_delay_slot = std::uint32_t(ddb_regs[TF_CAUSE]) >> 31;
    return std::uint32_t(ddb_regs[TF_PC]) + (in_delay_slot ? 4 : 0);
}

/* Single steps. */

bool db_is_step(std::uint32_t pc)
{
    return pc != 0 && (pc == db_taken_bkpt.address || pc == db_not_taken_bkpt.address);
}

static void db_clear_single_step()
{
    db_taken_bkpt.address = 0;
    db_not_taken_bkpt.address = 0;
    db_end_step();
}

static void plant_step(db_bkpt *step, std::uint32_t address)
{
    address = db_after_exception(address);
    if (address == 0) /* a program's turn */
        return;
    step->address = address;
    step->init_count = step->count = 1;
    db_plant(step);
}

/*
 * A branch and its delay slot are one step: they cannot be told apart without harm. So is the way
 * out of an exception. False: nobody knows where the step ends.
 */
static bool db_set_single_step()
{
    db_begin_step();
    std::uint32_t pc = ddb_regs[TF_PC];
    const std::uint32_t word = instruction_at(pc);
    std::uint32_t target = 0;

    if (has_delay_slot(word)) {
        target = branch_taken(pc);
        if (target != pc)
            plant_step(&db_taken_bkpt, target);
        pc += 4;
    }
    pc += 4;
    if (!inst_unconditional_flow_transfer(word) && pc != target)
        plant_step(&db_not_taken_bkpt, pc);
    if (db_taken_bkpt.address != 0 || db_not_taken_bkpt.address != 0)
        return true;
    db_end_step();
    return false;
}

/* Is this entry the end of the run? */

static bool step_ends(std::uint32_t pc)
{
    if (--db_loop_count <= 0)
        return true;
    if (db_sstep_print) {
        db_printf("\t\t");
        db_print_loc_and_inst(pc);
        db_printf("\n");
    }
    return false;
}

/* Whichever register the function returns by. */
static bool returns_to(std::uint32_t pc, const db_return_place &place)
{
    const std::uint32_t word = instruction_at(pc);
    const bool jumps = word >> 26 == 0 && (word & 63) == 8;

    return jumps && branch_taken(pc) == place.pc && stack_behind_branch(pc) == place.sp;
}

/* Who changes threads comes back by another one's call. */
static bool is_at(const db_return_place &place)
{
    return std::uint32_t(ddb_regs[TF_PC]) == place.pc && std::uint32_t(ddb_regs[TF_SP]) == place.sp;
}

static bool thread_has_ended()
{
    if (db_runner->l_stat != LSZOMB)
        return false;
    db_printf("the thread has ended\n");
    return true;
}

static bool function_ends(std::uint32_t pc)
{
    const std::uint32_t word = instruction_at(pc);

    if (curlwp != db_runner && db_comes_back_to(db_runner) != 0)
        return thread_has_ended();
    if (returns_to(pc, db_end_of_run) || is_at(db_end_of_run))
        return true;
    db_call_depth -= inst_return(word);
    if (db_sstep_print && (inst_call(word) || inst_return(word))) {
        db_printf("[after %6d]     ", db_inst_count);
        for (int depth = db_call_depth; depth > 1; depth--)
            db_printf("  ");
        db_print_loc_and_inst(pc);
        db_printf("\n");
    }
    if (inst_call(word))
        db_call_depth++;
    return false;
}

static bool run_ends(std::uint32_t pc)
{
    switch (db_run_mode) {
    case RUN_INVISIBLE:
        db_run_mode = RUN_CONTINUE;
        return false;
    case RUN_COUNT:
        return false;
    case RUN_ONCE:
        return step_ends(pc);
    case RUN_RETURN:
        return function_ends(pc);
    case RUN_CALLT: {
        const std::uint32_t word = instruction_at(pc);
        return inst_call(word) || inst_return(word);
    }
    default:
        return true;
    }
}

static bool stop_in_debugger()
{
    db_run_mode = RUN_NONE;
    return true;
}

/* Where a step has led, or the run: is it the end? */
static bool ends_at(std::uint32_t pc, bool is_step, bool *is_breakpoint)
{
    db_bkpt *bkpt = db_find_breakpoint_here(stopped_at());

    *is_breakpoint = bkpt;
    if (!bkpt)
        return is_step && run_ends(pc) && stop_in_debugger();
    if (--bkpt->count > 0)
        return false;
    bkpt->count = bkpt->init_count;
    return stop_in_debugger();
}

bool db_stop_at_pc(int trap_type, bool *is_breakpoint)
{
    const std::uint32_t pc = ddb_regs[TF_PC];
    const bool is_step = db_is_step(pc);

    db_clear_single_step();
    db_clear_watchpoints();

    if (trap_type != T_BREAK)
        return stop_in_debugger();
    if (ends_at(pc, is_step, is_breakpoint))
        return true;
    if (is_step || *is_breakpoint)
        return false;
    /* Somebody's own way in, as cpu_Debugger() has it, also on the way: go on behind it. */
    if ((instruction_at(pc) & 0xfc00003f) == 0x0d)
        ddb_regs[TF_PC] += 4;
    return stop_in_debugger();
}

static void count_instruction(std::uint32_t word)
{
    db_inst_count++;
    db_load_count += inst_load(word);
    db_store_count += inst_store(word);
}

/* The next instruction, or the one in its delay slot, is a breakpoint. */
static bool stands_on_breakpoint(std::uint32_t pc)
{
    return db_find_breakpoint_here(pc) ||
           (db_find_breakpoint_here(pc + 4) && has_delay_slot(instruction_at(pc)));
}

static void count_step(std::uint32_t pc)
{
    if (db_run_mode != RUN_COUNT && db_run_mode != RUN_RETURN && db_run_mode != RUN_CALLT)
        return;
    const std::uint32_t word = instruction_at(pc);
    count_instruction(word);
    if (has_delay_slot(word))
        count_instruction(instruction_at(pc + 4));
}

/*
 * The thread whose function is to end has left its place to another one. Nobody steps through what
 * others do meanwhile: they may be programs, or idle.
 */
static bool wait_for_runner()
{
    if (db_run_mode != RUN_RETURN || curlwp == db_runner)
        return false;
    const std::uint32_t place = db_comes_back_to(db_runner);
    if (place == 0 || place == std::uint32_t(ddb_regs[TF_PC]))
        return false;
    plant_step(&db_taken_bkpt, place);
    db_set_breakpoints();
    return true;
}

bool db_restart_at_pc(bool from_watchpoint, bool *is_breakpoint)
{
    if (db_run_mode == RUN_CONTINUE && (from_watchpoint || stands_on_breakpoint(ddb_regs[TF_PC])))
        db_run_mode = RUN_INVISIBLE;
    while (db_run_mode != RUN_CONTINUE && !wait_for_runner()) {
        count_step(ddb_regs[TF_PC]);
        if (!db_step_interrupts()) {
            if (db_set_single_step())
                break;
            if (db_run_mode != RUN_COUNT && db_run_mode != RUN_INVISIBLE) {
                db_printf("from here on, a program runs\n");
                return !stop_in_debugger();
            }
            db_run_mode = RUN_CONTINUE;
            break;
        }
        if (ends_at(ddb_regs[TF_PC], true, is_breakpoint))
            return false;
    }
    if (db_run_mode == RUN_CONTINUE)
        db_set_breakpoints();
    if (!from_watchpoint) /* the access that it reported is still to come */
        db_set_watchpoints();
    return true;
}

/* The commands. */

static void run_system(run_mode mode, const char *modifier)
{
    db_run_mode = mode;
    db_sstep_print = modifier[0] == 'p';
    db_inst_count = 0;
    db_load_count = 0;
    db_store_count = 0;
    db_cmd_loop_done = true;
}

void db_single_step_cmd(std::uint32_t, bool, std::uint32_t count, const char *modifier)
{
    db_loop_count = count == UINT32_MAX ? 1 : int(count);
    run_system(RUN_ONCE, modifier);
}

void db_trace_until_call_cmd(std::uint32_t, bool, std::uint32_t, const char *modifier)
{
    run_system(RUN_CALLT, modifier);
}

void db_trace_until_matching_cmd(std::uint32_t, bool, std::uint32_t, const char *modifier)
{
    db_call_depth = 1;
    bool known = db_find_return(0, &db_end_of_run);
    if (known && returns_to(ddb_regs[TF_PC], db_end_of_run))
        known = db_find_return(1, &db_end_of_run);
    if (!known)
        db_error("this never returns, or nobody knows where to\n");
    db_runner = curlwp;
    run_system(RUN_RETURN, modifier);
}

void db_continue_cmd(std::uint32_t, bool, std::uint32_t, const char *modifier)
{
    run_system(modifier[0] == 'c' ? RUN_COUNT : RUN_CONTINUE, "");
}
