/*
 * The status line that ^T asks for: how busy the system is, and what the program in the
 * foreground is doing.
 */
#include "kern/cpu/info.h"
#include "abi/signal.h"
#include "io/tty/impl.h"
#include "kern/base/printf.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/sched/usage.h"
#include "kern/signal/sigacts.h"
#include "kern/thread/life.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/thread.h"
#include "uvm/map/map.h"
#include "uvm/pmap/pmap.h"
#include <cstdarg>
#include <utility>

namespace
{

// Appends formatted pieces to a buffer that belongs to the caller. A piece is cut after 99
// characters and the whole at size_ - 1, always with a terminating null. The size must be at least
// 1, as the constructor writes the first byte.
class bounded_text
{
public:
    bounded_text(char *text, std::size_t size) : text_(text), size_(size) { text[0] = '\0'; }

    void add(const char *format, ...) __attribute__((format(printf, 2, 3)))
    {
        char piece[100];
        va_list args;

        va_start(args, format);
        vsnprintf(piece, sizeof(piece), format, args);
        va_end(args);
        strlcat(text_, piece, size_);
    }

private:
    char *text_;
    std::size_t size_;
};

/* Two processes may share their lock. */
class SCOPED_GUARD two_processes
{
public:
    two_processes(proc *a, proc *b) ACQUIRES(a->p_lock, b->p_lock)
        : first_(a->p_lock), second_(b->p_lock)
    {
        // The lower address is locked first, whichever way round the pair is given; two threads
        // with the same pair could otherwise wait for each other.
        if (first_ > second_)
            std::swap(first_, second_);
        mutex_enter(first_);
        if (second_ != first_)
            mutex_enter(second_);
    }
    ~two_processes() RELEASES()
    {
        // The same test as on entry, so that a shared lock is released just once.
        if (second_ != first_)
            mutex_exit(second_);
        mutex_exit(first_);
    }
    two_processes(const two_processes &) = delete;
    two_processes &operator=(const two_processes &) = delete;

private:
    kmutex *first_, *second_;
};

} // namespace

static void add_load(bounded_text &text)
{
    // The load is a fixed-point number with FSHIFT bits of fraction; half a unit is added to
    // round. A load of one and a half becomes 150 and is printed as 1.50. The product is made in
    // 64 bits so that it cannot overflow.
    const int average = int((std::uint64_t{averunnable.ldavg[0]} * 100 + FSCALE / 2) >> FSHIFT);
    text.add("load: %d.%02d ", average / 100, average % 100);
}

static lwp *first_thread(proc *p) REQUIRES(p->p_lock)
{
    return p->p_lwps.empty() ? nullptr : proc_active_lwp(p);
}

// Keeps the winner of each comparison and goes on with it. The group must have a member. The locks
// of a pair are dropped after its comparison, so the result is returned unlocked and may have
// become a zombie by the time the caller locks it.
static proc *most_interesting(const pgrp *group) REQUIRES(proc_lock)
{
    proc *pick = group->pg_members.first();

    for (proc &p : group->pg_members) {
        if (&p == pick)
            continue;
        two_processes locked(pick, &p);
        if (proc_compare(pick, first_thread(pick), &p, first_thread(&p)))
            pick = &p;
    }
    return pick;
}

/* Where it is, or what it waits for. */
static void add_thread(bounded_text &text, lwp *l)
{
    // Keeps the state and the fields that belong to it, such as l_cpu or l_wchan, in step while
    // they are printed.
    lwp_lock(l);
    switch (l->l_stat) {
    case LSRUN:
        text.add("%#x", unsigned(cpu_lwp_pc(l)));
        break;
    case LSONPROC:
        text.add("%#x/%d", unsigned(cpu_lwp_pc(l)), int(l->l_cpu->ci_data.cpu_index));
        break;
    default:
        text.add("%s", l->l_wchan ? l->l_wmesg : "iowait");
        break;
    }
    lwp_unlock(l);
}

// The output cuts off after two places, so half a hundredth is added first. 1.996 seconds become
// 2.001 and are shown as 2.00; without the carry it would be 1.100.
static void round_to_hundredths(timeval *time)
{
    time->tv_usec += 5000;
    if (time->tv_usec >= 1000000) {
        time->tv_sec++;
        time->tv_usec -= 1000000;
    }
}

/* In KiB. */
static long resident_size(const proc *p)
{
    if (p->p_stat == SIDL || P_ZOMBIE(p) || !p->p_vmspace)
        return 0;
    return long(pmap_resident_count(p->p_vmspace->vm_map_.pmap)) * (PAGE_SIZE / 1024);
}

static void add_process(bounded_text &text, proc *p) REQUIRES(p->p_lock)
{
    unsigned used = p->p_pctcpu;
    timeval user, system;

    text.add(" cmd: %s %d [", p->p_comm, p->p_pid);
    const char *between = "";
    for (lwp &l : p->p_lwps) {
        // Added before the test below, so threads that are left out of the list still count
        // towards the percentage.
        used += l.l_pctcpu;
        if (!lwp_runs_program(&l))
            continue;
        text.add("%s", between);
        add_thread(text, &l);
        between = " ";
    }
    text.add("] ");
    calcru(p, &user, &system, nullptr, nullptr);
    round_to_hundredths(&user);
    round_to_hundredths(&system);
    // The share is scaled to hundredths of a percent, rounded, and then cut to whole percents: a
    // `used` of FSCALE / 2 gives 5000 and prints 50%.
    text.add("%ld.%02ldu %ld.%02lds %d%% %ldk", long(user.tv_sec), long(user.tv_usec / 10000),
             long(system.tv_sec), long(system.tv_usec / 10000),
             int((std::uint64_t{used} * 10000 + FSCALE / 2) >> FSHIFT) / 100, resident_size(p));
}

/* The program's handler wants the signal without the line. */
static bool wants_no_line(const proc *p)
{
    return p->p_sigacts->sa_sigdesc[SIGINFO].sd_sigact.sa_flags & SA_NOKERNINFO;
}

void ttygetinfo(tty *tp, bool from_signal, char *buffer, std::size_t size)
{
    bounded_text text(buffer, size);
    proc *pick;

    KASSERT(mutex_owned(&proc_lock));
    // A pick may turn out to be a zombie, since most_interesting() returns it unlocked. Two picks
    // are tried; the third round ends with a message.
    for (int tries = 0;; tries++) {
        const char *why = !tp->t_session                    ? "not a controlling terminal\n"
                          : !tp->t_pgrp                     ? "no foreground process group\n"
                          : !tp->t_pgrp->pg_members.first() ? "empty foreground process group\n"
                          : tries == 2                      ? "found only zombie processes\n"
                                                            : nullptr;
        if (why) {
            add_load(text);
            text.add("%s", why);
            return;
        }
        pick = most_interesting(tp->t_pgrp);
        mutex_enter(pick->p_lock);
        // Leaves the loop with p_lock still held, as add_process() requires; it is released at the
        // end.
        if (!P_ZOMBIE(pick))
            break;
        mutex_exit(pick->p_lock);
    }

    // If the line is not wanted the buffer keeps the empty string that bounded_text put there.
    if (!from_signal || !wants_no_line(pick)) {
        add_load(text);
        add_process(text, pick);
    }
    mutex_exit(pick->p_lock);
}

void ttyputinfo(tty *tp, const char *text)
{
    KASSERT(mutex_owned(&tty_lock));
    if (!ttycheckoutq_wlock(tp, 0))
        return;
    ttyprintf_nolock(tp, "%s", text); /* which may have a line end of its own */
    ttyprintf_nolock(tp, "\n");
    // What was typed no longer stands on the cursor's line. With a count of 0 the next erase under
    // ECHOE makes rub_out() show the line again instead of rubbing out this text.
    tp->t_echocount = 0;
}
