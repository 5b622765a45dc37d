#include "ddb/entry.h"
#include "arch/mips/cpu/primitives.h"
#include "arch/mips/ddb/registers.h"
#include "arch/mips/trap/trap.h"
#include "ddb/access.h"
#include "ddb/command/command.h"
#include "ddb/run.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "machine/thread.h"

constinit int db_active = 0;
constinit int db_trap_type = 0;
constinit db_trap_observer *db_trap_callback = nullptr;

void db_error(const char *message)
{
    if (message)
        db_printf("%s", message);
    db_flush_lex();
    longjmp(db_recover);
}

static void report_stop(bool is_breakpoint)
{
    const proc *p = curlwp->l_proc;
    const std::uint32_t pc = ddb_regs[TF_PC];

    if (db_inst_count != 0)
        db_printf("After %d instructions (%d loads, %d stores),\n", db_inst_count, db_load_count,
                  db_store_count);
    db_printf(is_breakpoint ? "Breakpoint" : "Stopped");
    db_printf(" in pid %d.%d (%s) at\t", p->p_pid, curlwp->l_lid, p->p_comm);
    db_dot = db_value(pc);
    db_print_loc_and_inst(pc);
}

void db_trap(int type)
{
    bool is_breakpoint = type == T_BREAK;

    db_trap_type = type;
    if (db_trap_callback)
        db_trap_callback(1);
    if (db_stop_at_pc(&is_breakpoint)) {
        report_stop(is_breakpoint);
        db_command_loop();
    }
    db_restart_at_pc();
    if (db_trap_callback)
        db_trap_callback(0);
}

void print_callers()
{
    stacktrace();
}

void db_panic()
{
    static constinit bool in_traceback = false;

    if (db_dumpstack > 0) {
        if (in_traceback) {
            printf("Faulted in mid-traceback; aborting...\n");
        } else {
            in_traceback = true;
            printf("cpu%u: Begin traceback...\n", 0u);
            stacktrace();
            printf("cpu%u: End traceback...\n", 0u);
            in_traceback = false;
        }
    }
    if (db_onpanic > 0)
        cpu_Debugger();
}
