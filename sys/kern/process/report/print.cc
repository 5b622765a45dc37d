/* What the debugger shows of processes and threads. It runs alone, so nothing is locked. */
#include "kern/cpu/info.h"
#include "kern/process/proc.h"
#include "kern/sched/runq.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"

void lwp_whatis(vaddr_t address, void (*print)(const char *, ...))
{
    for (const lwp &l : alllwp) {
        const auto stack = reinterpret_cast<vaddr_t>(l.l_addr);
        // The end is exclusive: the first byte after one stack does not belong to it. The search
        // does not stop at a match.
        if (stack <= address && address < stack + USPACE)
            print("%p is %p+%zu, LWP %p's stack\n", (void *)address, (void *)stack,
                  std::size_t(address - stack), (const void *)&l);
    }
}

static const char *lwp_queue_name(const lwp &l)
{
    // Told from the state of the thread alone; no queue is searched. A running thread has "-".
    return l.l_stat == LSRUN ? "RQ" : l.l_stat == LSSLEEP ? "SQ" : "-";
}

void sched_print_runqueue(void (*print)(const char *, ...)) SYSTEM_STANDS_STILL
{
    const cpu_info *ci = curcpu();
    const schedstate_percpu &spc = ci->ci_schedstate;
    const lwp *running = ci->ci_data.cpu_onproc;

    print("Run-queue (CPU = %u):\n", ci->ci_data.cpu_index);
    print(" pid.lid = %d.%d, r_count = %u, maxpri = %d, mlwp = %p\n", running->l_proc->p_pid,
          running->l_lid, spc.spc_count, spc.spc_maxpriority, (void *)spc.spc_migrating);
    // From the highest word down. ffs counts bits from 1 and gives 0 for an empty word: 0x8 is
    // shown as 4.
    for (int i = PRI_COUNT / 32 - 1; i >= 0; i--) {
        const std::uint32_t word = runq_bitmap(&spc, i);
        print(" bitmap[%d] => [ %d (0x%x) ]\n", i, __builtin_ffs(int(word)), word);
    }

    print("   %5s %4s %4s %10s %3s %18s %4s %4s %s\n", "LID", "PRI", "EPRI", "FL", "ST", "LWP",
          "CPU", "TCI", "LRTICKS");
    // The heading names one CPU, but this part lists the threads of all processes in the list,
    // whatever their CPU or state. A thread without a target CPU shows -1.
    for (proc &p : allproc) {
        // A marker is an entry that holds a place in the list and is not a process, so it has
        // nothing to print.
        if (p.p_flag & PK_MARKER)
            continue;
        print(" /- %d (%s)\n", p.p_pid, p.p_comm);
        for (lwp &l : p.p_lwps)
            print(" | %5d %4u %4u 0x%8.8x %3s %18p %4u %4d %u\n", l.l_lid, l.l_priority,
                  lwp_eprio(&l), l.l_flag, lwp_queue_name(l), (void *)&l,
                  l.l_cpu->ci_data.cpu_index,
                  l.l_target_cpu ? int(l.l_target_cpu->ci_data.cpu_index) : -1,
                  getticks() - l.l_rticks);
    }
}
