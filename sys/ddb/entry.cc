#include "ddb/entry.h"
#include "arch/mips/cpu/primitives.h"
#include "arch/mips/ddb/machine.h"
#include "arch/mips/ddb/registers.h"
#include "arch/mips/trap/trap.h"
#include "ddb/access.h"
#include "ddb/command/command.h"
#include "ddb/run.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "machine/thread.h"
#include <climits>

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

/* A part of the debugger outside the commands. False: a fault or the user has ended it. */
template <class Part>
[[gnu::noinline]] static bool attempt(Part part)
{
    label_t here, *volatile outer = db_recover;
    volatile bool done = false;

    db_recover = &here;
    if (setjmp(&here) == 0) {
        part();
        done = true;
    }
    db_recover = outer;
    return done;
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
    bool stops = true;

    db_trap_type = type;
    if (db_trap_callback)
        db_trap_callback(1);
    attempt([&] { stops = db_stop_at_pc(type, &is_breakpoint); });
    for (bool goes_on = false, known = true; !goes_on;) {
        if (stops && known)
            attempt([&] { report_stop(is_breakpoint); });
        if (stops)
            db_command_loop();
        stops = true; /* the prompt comes back where the thread cannot go on */
        known = attempt([&] { goes_on = db_restart_at_pc(type == T_WATCH, &is_breakpoint); });
    }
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
            stacktrace_frames = db_panicstackframes;
            stacktrace();
            printf("cpu%u: End traceback...\n", 0u);
            in_traceback = false;
        }
    }
    stacktrace_frames = INT_MAX;
    if (db_onpanic > 0)
        cpu_Debugger();
}
