/* The threads that there are, for programs to see: kern.lwp. */
#include "abi/errno.h"
#include "abi/procinfo.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/hold.h"
#include "kern/process/life/pidtable.h"
#include "kern/process/report/describe.h"
#include "kern/sched/run_time.h"
#include "kern/sched/switch.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"

namespace
{

/* Records of the threads of one process. They are made at once, and copied out without any lock. */
class thread_records
{
public:
    thread_records() = default;
    // Resizing to nothing frees the array, so an early return from a listing does not leak it.
    ~thread_records() { resize(0); }
    // The object owns its array; a copy would free it a second time.
    thread_records(const thread_records &) = delete;
    thread_records &operator=(const thread_records &) = delete;

    unsigned room() const { return room_; }
    // The index is not checked and must be below room().
    kinfo_lwp &operator[](unsigned i) { return records_[i]; }

    /* False: there is no memory for so many, and none are left. */
    bool resize(unsigned room)
    {
        // The old array goes first and its contents are not carried over, so the records have to
        // be made again after each change of size.
        if (room_)
            kmem_free_array(records_, room_);
        // The allocation does not sleep and may fail. Then room() is 0 and the result false.
        // Asking for 0 succeeds without an allocation.
        records_ = room ? kmem_alloc_array<kinfo_lwp>(room, KM_NOSLEEP) : nullptr;
        room_ = records_ ? room : 0;
        return room_ == room;
    }

private:
    kinfo_lwp *records_ = nullptr;
    unsigned room_ = 0;
};

struct thread_listing {
    const sysctl_request *request;
    std::size_t element; /* what the caller wants for each: more than the record, or less */
    unsigned count;      /* records that the caller wants */
    bool expose;         /* kernel addresses */
    user_ptr<char> to;
    std::size_t room;
    std::size_t needed; /* for all that there are */
    thread_records records;
    unsigned since = getticks();
};

} // namespace

void fill_lwp(lwp *l, kinfo_lwp *to)
{
    // The caller holds the lock of the thread, so that state, CPU and wait channel belong
    // together.
    KASSERT(lwp_locked(l, NULL));
    const bintime time = lwp_run_time(l);
    const timeval run = bintime2timeval(&time);

    *to = {};
    to->l_laddr = reinterpret_cast<std::uintptr_t>(l);
    to->l_addr = reinterpret_cast<std::uintptr_t>(l->l_addr);
    to->l_wchan = reinterpret_cast<std::uintptr_t>(l->l_wchan);
    to->l_lid = l->l_lid;
    to->l_flag = KP_INMEM | (l->l_prflag & LPR_DETACHED) | (l->l_flag & (LW_SINTR | LW_SYSTEM));
    to->l_swtime = l->l_swtime;
    to->l_slptime = l->l_slptime;
    if (l->l_stat == LSONPROC)
        to->l_schedflags = l->l_cpu->ci_schedstate.spc_flags;
    to->l_priority = lwp_eprio(l);
    to->l_usrpri = l->l_priority;
    to->l_stat = l->l_stat;
    // A thread that waits for nothing keeps the empty message from the clearing above.
    if (l->l_wchan)
        strncpy(to->l_wmesg, l->l_wmesg, sizeof(to->l_wmesg)); /* or a part of it */
    to->l_cpuid = l->l_cpu->ci_data.cpu_index;
    to->l_rtime_sec = run.tv_sec;
    to->l_rtime_usec = run.tv_usec;
    to->l_cpticks = l->l_cpticks;
    to->l_pctcpu = l->l_pctcpu;
    to->l_pid = l->l_proc->p_pid;
    if (l->l_name)
        strlcpy(to->l_name, l->l_name, sizeof(to->l_name));
}

static void hide_addresses(kinfo_lwp *record)
{
    // Replaces the addresses in place. It must run once for each record, since a second run would
    // hash the hashes, and before the record is copied out.
    for (std::uint64_t *address : {&record->l_laddr, &record->l_addr, &record->l_wchan})
        describe_address(address, reinterpret_cast<const void *>(std::uintptr_t(*address)), false);
}

/* How many threads the process has, or 0 if the caller may not see it. */
static unsigned record_threads(thread_listing &ls, proc *p)
{
    unsigned count = 0;

    mutex_guard guard(*p->p_lock);
    if (kauth_authorize_process(cred_of(curlwp), KAUTH_PROCESS_SEE, p,
                                KAUTH_ARG(KAUTH_REQ_PROCESS_SEE_RECORD)) != 0)
        return 0;
    // The loop goes on counting when the array is full, so the caller learns how much room is
    // needed. Until then the records are incomplete and must not be used.
    for (lwp &l : p->p_lwps) {
        if (count < ls.records.room()) {
            lwp_lock(&l);
            fill_lwp(&l, &ls.records[count]);
            lwp_unlock(&l);
        }
        count++;
    }
    return count;
}

static int copy_records(thread_listing &ls, unsigned count)
{
    // All threads are counted, also those that find no room below. sysctl_kern_lwp() compares this
    // sum with what was copied.
    ls.needed += count * ls.element;
    // Stops at the first record that does not fit or exceeds the count. That is no error here.
    for (unsigned i = 0; i < count && ls.room >= ls.element && ls.count > 0; i++) {
        if (!ls.expose)
            hide_addresses(&ls.records[i]);
        if (int error = sysctl_copyout(ls.request->l, &ls.records[i], ls.to,
                                       min(ls.element, sizeof(kinfo_lwp))))
            return error;
        preempt_after_tick(&ls.since);
        ls.to += ls.element;
        ls.room -= ls.element;
        ls.count--;
    }
    return 0;
}

/* ESRCH: the process is ending. */
static int list_threads(thread_listing &ls, proc *p) LETS_GO(proc_lock)
{
    unsigned count;
    {
        // Keeps the process from going away while proc_lock is let go for the allocation. The
        // block ends before the copying, so a slow reader does not delay the end of the process.
        process_hold held;
        if (!held.take(p))
            return ESRCH;
        // Threads may be started while the lock is away, so the count is taken again after each
        // allocation. From an empty array: 5 threads are found, room for 5 is made, 7 are found,
        // room for 7 is made, and 6 now fit. The array is kept for the next process, which often
        // needs no new one.
        while ((count = record_threads(ls, p)) > ls.records.room()) {
            mutex_exit(&proc_lock);
            const bool resized = ls.records.resize(count);
            mutex_enter(&proc_lock);
            // proc_lock is held again at this point, as the caller expects on each return.
            if (!resized)
                return ENOMEM;
        }
    }
    // The records are complete copies by now, so neither lock is needed while user memory is
    // written.
    mutex_exit(&proc_lock);
    const int error = copy_records(ls, count);
    mutex_enter(&proc_lock);
    return error;
}

static int list_threads_of(thread_listing &ls, pid_t pid)
{
    if (pid == -1)
        return proclist_foreach_call(
            &allproc,
            [](proc *p, void *listing) LETS_GO(proc_lock) {
                const int error = list_threads(*static_cast<thread_listing *>(listing), p);
                // A process that is ending is skipped; its error would otherwise stop the walk
                // over the others. Asked for by its pid, such a process does give ESRCH.
                return error == ESRCH ? 0 : error;
            },
            &ls);
    // Finding the process and taking the hold on it happen under the same lock, so it cannot
    // vanish in between.
    mutex_guard guard(proc_lock);
    proc *p = proc_find(pid);
    return p ? list_threads(ls, p) : ESRCH;
}

int sysctl_kern_lwp(const sysctl_request *r, const sysctlnode *node)
{
    if (r->namelen == 1 && r->name[0] == CTL_QUERY)
        return sysctl_query(r, node);
    // The name is pid, element size and count, and nothing can be written. A pid of -1 means all
    // processes.
    if (r->newp || r->namelen != 3 || r->name[1] <= 0 || r->name[2] < 0)
        return EINVAL;

    const std::size_t size = r->oldp ? *r->oldlenp : 0;
    thread_listing ls = {
        .request = r,
        .element = std::size_t(r->name[1]),
        .count = unsigned(r->name[2]),
        .expose = get_expose_address(curproc()) != 0,
        .to = r->oldp,
        .room = size,
        .needed = 0,
        .records = {},
    };
    const tree_unlocked open;
    const int error = list_threads_of(ls, r->name[0]);
    if (error)
        return error;
    // Without a buffer the room was 0: the threads were counted but nothing was copied, and the
    // size is the answer.
    if (!r->oldp) {
        *r->oldlenp = ls.needed + 5 * sizeof(kinfo_lwp); /* some more may be started meanwhile */
        return 0;
    }
    *r->oldlenp = size - ls.room;
    // Records that fitted stay valid with ENOMEM. With elements of 100 bytes, 4 threads and a
    // count of 3, the length is 300 and the result ENOMEM, even if the buffer had room for more.
    return *r->oldlenp < ls.needed ? ENOMEM : 0;
}
