/*
 * Signals that somebody sends from the debugger. The kernel stands still, in an interrupt as a
 * rule, and whoever holds a lock will not give it back: so they are noted, and sent once it goes
 * on.
 */
#include "ddb/command/basic.h"
#include "ddb/lex.h"
#include "ddb/show/show.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/proc.h"
#include "kern/sched/softint.h"
#include "kern/signal/signal.h"
#include <array>
#include <utility>

namespace
{

struct noted_signal {
    int pid, signal; /* 0: none */
};

} // namespace

static constinit std::array<noted_signal, 16> noted = {};
static constinit void *sender = nullptr;

static void send_noted_signals(void *)
{
    const mutex_guard processes(proc_lock);

    for (noted_signal &entry : noted) {
        const noted_signal wanted = std::exchange(entry, {});
        proc *p = wanted.signal != 0 ? proc_find(wanted.pid) : nullptr;
        if (!p)
            continue;
        const mutex_guard guard(*p->p_lock);
        ksiginfo info = {};
        info.ksi_info._signo = wanted.signal;
        kpsignal2(p, &info);
    }
}

void db_kill_init()
{
    sender = softint_establish(SOFTINT_CLOCK, send_noted_signals, nullptr);
}

/* kill pid[,signal] */
void db_kill_proc(std::uint32_t, bool, std::uint32_t, const char *)
{
    const db_value pid = db_expression_or("pid?\n");
    db_value signal = SIGTERM;

    const db_token token = db_read_token();
    if (token == TK_COMMA)
        signal = db_expression_or("sig?\n");
    else
        db_unread_token(token);
    db_expect_eol();
    if (signal < 1 || signal >= NSIG)
        db_error("no such signal\n");
    if (!db_proc_find(int(pid)))
        db_error("no such proc\n");

    for (noted_signal &entry : noted)
        if (entry.signal == 0) {
            entry = {int(pid), int(signal)};
            softint_schedule(sender);
            return;
        }
    db_error("too many signals until the kernel goes on\n");
}
