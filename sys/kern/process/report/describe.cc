/* A process as programs see it in a listing. */
#include "kern/process/report/describe.h"
#include "abi/procinfo.h"
#include "kern/auth/cred.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/life/emul.h"
#include "kern/process/limits/pstats.h"
#include "kern/process/proc.h"
#include "kern/sched/sched.h"
#include "kern/signal/sigset.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timespec.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/map/map.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uio.h"

// The process must be in a session, since group and session are followed without a test. Both
// parts are needed: the flag belongs to the process, the terminal to the session that it shares
// with others.
bool has_controlling_terminal(const proc *p)
{
    return (p->p_lflag & PL_CONTROLT) && p->p_pgrp->pg_session->s_ttyp;
}

int session_flags(const proc *p)
{
    const session *s = p->p_pgrp->pg_session;
    // EPROC_CTTY goes by s_ttyvp, not by s_ttyp as has_controlling_terminal() does. So a session
    // that still has s_ttyp but no s_ttyvp has a terminal there and no EPROC_CTTY here.
    return (s->s_ttyvp ? EPROC_CTTY : 0) | (s->s_leader == p ? EPROC_SLEADER : 0);
}

namespace
{

// Fills one record step by step. The steps are not independent: threads() adds to values that
// state() has set, and job() replaces a default of state(). It owns neither the process nor the
// record.
class description
{
public:
    description(proc *p, kproc2 *to, bool expose) : p_(p), to_(to), expose_(expose) {}

    void identity() REQUIRES(p_->p_lock);
    void state() REQUIRES(p_->p_lock);
    void memory() REQUIRES(p_->p_lock);
    void threads() REQUIRES(p_->p_lock);
    void job() REQUIRES(p_->p_lock);
    void usage() REQUIRES(p_->p_lock);

private:
    // The field is named by a pointer to member, so one call covers both the choice of the field
    // and the decision to show or hide. A null pointer goes the same way as any other.
    void address(std::uint64_t kproc2::*to, const void *pointer)
    {
        describe_address(&(to_->*to), pointer, expose_);
    }

    proc *p_;
    kproc2 *to_;
    bool expose_;
};

void description::identity()
{
    const kauth_cred *cred = p_->p_cred;

    address(&kproc2::kp_paddr, p_);
    address(&kproc2::kp_fd, p_->p_fd);
    address(&kproc2::kp_cwdi, p_->p_cwdi);
    address(&kproc2::kp_stats, p_->p_stats);
    address(&kproc2::kp_limit, p_->p_limit);
    address(&kproc2::kp_vmspace, p_->p_vmspace);
    address(&kproc2::kp_sigacts, p_->p_sigacts);
    address(&kproc2::kp_sess, p_->p_pgrp ? p_->p_pgrp->pg_session : nullptr);
    // p_ru is the first member of pstats, so the address of the whole is also the address of the
    // usage record.
    address(&kproc2::kp_ru, p_->p_stats);
    address(&kproc2::kp_tracep, p_->p_tracep);

    to_->kp_pid = p_->p_pid;
    to_->kp_ppid = p_->p_ppid;
    to_->kp_uid = kauth_cred_geteuid(cred);
    to_->kp_ruid = kauth_cred_getuid(cred);
    to_->kp_svuid = kauth_cred_getsvuid(cred);
    to_->kp_gid = kauth_cred_getegid(cred);
    to_->kp_rgid = kauth_cred_getgid(cred);
    to_->kp_svgid = kauth_cred_getsvgid(cred);
    to_->kp_ngroups = kauth_cred_ngroups(cred);
    // At most as many groups are copied as the record has room for. kp_ngroups above keeps the
    // full number and can therefore be larger than the number of entries filled in.
    kauth_cred_getgroups(cred, to_->kp_groups,
                         min(kauth_cred_ngroups(cred), unsigned(std::size(to_->kp_groups))),
                         UIO_SYSSPACE);
    strlcpy(to_->kp_comm, p_->p_comm, sizeof(to_->kp_comm));
    // Without an emulation the name stays as the caller left it, which is empty in a zeroed
    // record.
    if (p_->p_emul)
        strlcpy(to_->kp_ename, p_->p_emul->e_name, sizeof(to_->kp_ename));
}

void description::state()
{
    /* These have the same value in the kernel and in the record. */
    to_->kp_flag =
        KP_INMEM |
        (p_->p_flag & (PK_ADVLOCK | PK_EXEC | PK_NOCLDWAIT | PK_32 | PK_CLDSIGIGN | PK_SUGID)) |
        (p_->p_sflag & (PS_NOCLDSTOP | PS_WEXIT | PS_STOPFORK | PS_STOPEXEC | PS_STOPEXIT)) |
        (p_->p_slflag & (PSL_TRACED | PSL_CHTRACED | PSL_SYSCALL)) |
        (p_->p_lflag & (PL_CONTROLT | PL_PPWAIT)) | (p_->p_stflag & PST_PROFIL);
    // Taken before threads() adds flags of a thread to kp_flag, so this copy keeps those of the
    // process alone.
    to_->kp_realflag = to_->kp_flag;
    to_->kp_exitsig = p_->p_exitsig;
    to_->kp_uticks = p_->p_uticks;
    to_->kp_sticks = p_->p_sticks;
    to_->kp_iticks = p_->p_iticks;
    to_->kp_traceflag = p_->p_traceflag;
    to_->kp_siglist = p_->p_sigpend.sp_set;
    to_->kp_sigignore = p_->p_sigctx.ps_sigignore;
    to_->kp_sigcatch = p_->p_sigctx.ps_sigcatch;
    to_->kp_pctcpu = p_->p_pctcpu;
    // For a process with threads to look at, threads() replaces this by the state of one thread.
    // kp_realstat keeps the state of the process.
    to_->kp_stat = p_->p_stat;
    to_->kp_realstat = p_->p_stat;
    to_->kp_nice = p_->p_nice;
    // The layout of a wait status: the exit code in the second byte, the signal below it, 0x80 for
    // a core dump. Exit code 3 gives 0x300; signal 11 with a core dump gives 0x8b.
    to_->kp_xstat = p_->p_xexit << 8 | p_->p_xsig | (p_->p_sflag & PS_COREDUMP ? 0x80 : 0);
    to_->kp_acflag = p_->p_acflag;
    to_->kp_nlwps = p_->p_nlwps;
    // No foreground group. job() overwrites this if there is a controlling terminal, so state()
    // has to run first.
    to_->kp_tpgid = -1;
}

void description::memory()
{
    const vmspace *vm = p_->p_vmspace;
    // The map counts in bytes and the record in pages. The size is read without the lock of the
    // map, so it is a snapshot that may be out of date at once.
    const std::int64_t size = read_unlocked(vm->vm_map_.size) / PAGE_SIZE;

    to_->kp_vm_rssize = pmap_resident_count(vm->vm_map_.pmap);
    to_->kp_vm_tsize = vm->vm_textpages;
    to_->kp_vm_dsize = vm->vm_datapages;
    to_->kp_vm_ssize = vm->vm_stackpages;
    to_->kp_vm_vsize = size;
    // The size with vm_istackpages replaced by vm_stackpages: 1000 pages in all, with 512 and 8 of
    // these, give 496.
    to_->kp_vm_msize = size - vm->vm_istackpages + vm->vm_stackpages;
}

/* One of them stands for all in what cannot be added up. */
void description::threads()
{
    lwp *l = proc_active_lwp(p_);
    // The caller leaves out processes that are ending, zombies or still being made, so a thread
    // must be found here.
    KASSERT_TEXT(l, "l != NULL");

    lwp_lock(l);
    to_->kp_nrlwps = p_->p_nrlwps;
    address(&kproc2::kp_addr, l->l_addr);
    to_->kp_stat = l->l_stat;
    to_->kp_flag |= l->l_flag & (LW_SINTR | LW_SYSTEM);
    to_->kp_swtime = l->l_swtime;
    to_->kp_slptime = l->l_slptime;
    // The flags of a CPU say something about this thread only while it is running there. For
    // others the field stays zero.
    if (l->l_stat == LSONPROC)
        to_->kp_schedflags = l->l_cpu->ci_schedstate.spc_flags;
    to_->kp_priority = lwp_eprio(l);
    to_->kp_usrpri = l->l_priority;
    if (l->l_wchan)
        strncpy(to_->kp_wmesg, l->l_wmesg, sizeof(to_->kp_wmesg)); /* or a part of it */
    address(&kproc2::kp_wchan, l->l_wchan);
    to_->kp_cpuid = l->l_cpu->ci_data.cpu_index;
    lwp_unlock(l);

    // These sums start from what the record already holds. kp_siglist and kp_pctcpu have the share
    // of the process from state(); the others start from the zeroes of the caller. Running this
    // twice on one record would count the threads twice.
    for (const lwp &each : p_->p_lwps) {
        sigplusset(&each.l_sigpend.sp_set, &to_->kp_siglist);
        sigplusset(&each.l_sigmask, &to_->kp_sigmask);
        to_->kp_cpticks += each.l_cpticks;
        to_->kp_pctcpu += each.l_pctcpu;
        to_->kp_estcpu += each.l_estcpu;
    }
}

void description::job()
{
    const pgrp *group = p_->p_pgrp;
    if (!group || !group->pg_session)
        return;
    const session *s = group->pg_session;

    to_->kp_sid = s->s_sid;
    to_->kp_pgid = group->pg_id;
    to_->kp_jobc = group->pg_jobc;
    to_->kp_eflag = session_flags(p_);
    strlcpy(to_->kp_login, s->s_login, sizeof(s->s_login) + 1);
    // Without a terminal kp_tpgid keeps the -1 from state(), and kp_tsess is left alone instead of
    // getting a hidden null.
    if (!has_controlling_terminal(p_)) {
        to_->kp_tdev = std::uint32_t(NODEV);
        return;
    }
    const terminal_facts terminal = session_terminal.describe(s->s_ttyp);
    to_->kp_tdev = terminal.device;
    to_->kp_tpgid = terminal.foreground;
    address(&kproc2::kp_tsess, terminal.controls);
}

void description::usage()
{
    const pstats *stats = p_->p_stats;
    const timeval start = start_time(p_);
    timeval user, system, total;

    ruspace(p_);
    calcru(p_, &user, &system, nullptr, &total);
    // Tells the reader that the times and counts below are filled in. It stays zero where
    // fill_kproc2() skips this step.
    to_->kp_uvalid = 1;
    to_->kp_ustart_sec = start.tv_sec;
    to_->kp_ustart_usec = start.tv_usec;
    to_->kp_rtime_sec = total.tv_sec;
    to_->kp_rtime_usec = total.tv_usec;
    to_->kp_uutime_sec = user.tv_sec;
    to_->kp_uutime_usec = user.tv_usec;
    to_->kp_ustime_sec = system.tv_sec;
    to_->kp_ustime_usec = system.tv_usec;

    // A copy, so that adding the threads does not change the totals of the process itself, which
    // would grow with each listing.
    rusage sum = stats->p_ru;
    for (const lwp &l : p_->p_lwps) {
        ruadd(&sum, &l.l_ru);
        // l_ncsw counts all switches, so the voluntary ones are what is left without the
        // involuntary: 10 with 3 involuntary give 7.
        to_->kp_uru_nvcsw += l.l_ncsw - l.l_nivcsw;
        to_->kp_uru_nivcsw += l.l_nivcsw;
    }
    // The order is that of kp_uru, which is filled by index. Both kinds of context switches are
    // absent because the loop above has summed them into fields of their own.
    const std::int32_t counts[] = {
        sum.ru_maxrss,  sum.ru_ixrss,  sum.ru_idrss,  sum.ru_isrss,
        sum.ru_minflt,  sum.ru_majflt, sum.ru_nswap,  sum.ru_inblock,
        sum.ru_oublock, sum.ru_msgsnd, sum.ru_msgrcv, sum.ru_nsignals,
    };
    for (unsigned i = 0; i < std::size(counts); i++)
        to_->kp_uru[i] = std::int64_t{counts[i]};

    // The record has one time for the children, so user and system time are joined.
    const timeval of_children = stats->p_cru.ru_utime + stats->p_cru.ru_stime;
    to_->kp_uctime_sec = of_children.tv_sec;
    to_->kp_uctime_usec = of_children.tv_usec;
}

} // namespace

// The order matters: state() assigns what threads() and job() then extend or replace. A zombie or
// an ending process gets identity, state and job, but nothing that needs its memory, threads or
// usage. One in SIDL lacks memory and threads, yet has its usage filled in.
void fill_kproc2(proc *p, kproc2 *to, bool ending, bool expose)
{
    description of(p, to, expose);

    KASSERT(mutex_owned(&proc_lock));
    KASSERT(mutex_owned(p->p_lock));
    of.identity();
    of.state();
    if (!ending && !P_ZOMBIE(p) && p->p_stat != SIDL) {
        of.memory();
        of.threads();
    }
    of.job();
    if (!ending && !P_ZOMBIE(p))
        of.usage();
}
