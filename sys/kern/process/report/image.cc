/* A process as older programs see it in a listing. */
#include "abi/procinfo.h"
#include "kern/auth/cred.h"
#include "kern/process/identity/pgrp.h"
#include "kern/process/proc.h"
#include "kern/process/report/describe.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "uvm/map/map.h"
#include "uvm/pmap/pmap.h"

namespace
{

/* The fields that hold kernel addresses. */
class image_addresses
{
public:
    explicit image_addresses(bool expose) : expose_(expose) {}

    // For one word. The array version below is chosen when a field of two words is passed by
    // itself, and this one when its address is passed.
    void put(std::uint32_t *to, const void *pointer) const
    {
        describe_address(to, pointer, expose_);
    }

    /* A link or a condition: two words, hidden as one. */
    template <class T>
    void put(std::uint32_t (&to)[2], const T &words) const
    {
        // The sizes must agree exactly, because the source is copied as raw bytes whatever its
        // type is. With two words of 32 bits this makes any source 8 bytes long.
        static_assert(sizeof(words) == sizeof(to));
        // Hidden, the 8 bytes go into one hash. The result need not match what put() gives for
        // either pointer alone, so the words cannot be compared with other hidden fields.
        if (expose_)
            memcpy(to, &words, sizeof(to));
        else
            hash_value(to, sizeof(to), &words, sizeof(words));
    }

private:
    bool expose_;
};

} // namespace

static void copy_addresses(const proc *p, proc_image *to, const image_addresses &addresses)
    REQUIRES(proc_lock, p->p_lock)
{
    // Links and conditions are passed as arrays, single pointers by address. Together with the
    // types this selects the right version of put().
    addresses.put(to->p_list, p->p_list);
    addresses.put(&to->p_lock, p->p_lock);
    addresses.put(to->p_waitcv, p->p_waitcv);
    addresses.put(to->p_lwpcv, p->p_lwpcv);
    addresses.put(&to->p_cred, p->p_cred);
    addresses.put(&to->p_fd, p->p_fd);
    addresses.put(&to->p_cwdi, p->p_cwdi);
    addresses.put(&to->p_stats, p->p_stats);
    addresses.put(&to->p_limit, p->p_limit);
    addresses.put(&to->p_vmspace, p->p_vmspace);
    addresses.put(&to->p_sigacts, p->p_sigacts);
    addresses.put(&to->p_aio, p->p_aio);
    addresses.put(to->p_pglist, p->p_pglist);
    addresses.put(&to->p_pptr, p->p_pptr);
    addresses.put(to->p_sibling, p->p_sibling);
    // Of a list the record holds just the head, as one word.
    addresses.put(&to->p_children, p->p_children.first());
    addresses.put(&to->p_lwps, p->p_lwps.first());
    addresses.put(&to->p_raslist, p->p_raslist);
    addresses.put(&to->p_zomblwp, p->p_zomblwp);
    addresses.put(&to->p_vforklwp, p->p_vforklwp);
    addresses.put(&to->p_opptr, p->p_opptr);
    addresses.put(&to->p_timers, p->p_timers);
    addresses.put(&to->p_tracep, p->p_tracep);
    addresses.put(&to->p_textvp, p->p_textvp);
    addresses.put(&to->p_emul, p->p_emul);
    // There is nothing to report, but the null still goes through put(). With hidden addresses the
    // field is thus treated like its neighbours and not simply left zero.
    addresses.put(&to->p_emuldata, nullptr);
    addresses.put(&to->p_execsw, p->p_execsw);
    addresses.put(&to->p_klist, p->p_klist);
    addresses.put(&to->p_sigwaiters, p->p_sigwaiters.first());
    // The two ends of the queue are gathered into an array, so that they have the size of the
    // field and are hidden as one value.
    const void *const queue[] = {p->p_sigpend.sp_info_first, p->p_sigpend.sp_info_last};
    addresses.put(to->p_sigpend_queue, queue);
    addresses.put(&to->p_lwpctl, p->p_lwpctl);
    addresses.put(&to->p_path, p->p_path);
    addresses.put(&to->p_pgrp, p->p_pgrp);
    // Goes through the version for two words as well, so a change in the size of p_md stops the
    // build at the assertion there.
    addresses.put(to->p_md, p->p_md);
    addresses.put(&to->p_unused, nullptr);
}

void fill_proc_image(const proc *p, proc_image *to, bool expose)
{
    copy_addresses(p, to, image_addresses(expose));

    /* This one is in the program. It is hidden all the same, and as a longer word. */
    std::uint64_t strings = p->p_psstrp;
    // The plain value is stored first and stays if addresses are exposed. Otherwise the hash of
    // the 64-bit copy overwrites it; hashing the 32-bit field would feed in 4 bytes and not 8.
    to->p_psstrp = p->p_psstrp;
    if (!expose)
        hash_value(&to->p_psstrp, sizeof(to->p_psstrp), &strings, sizeof(strings));

    to->p_mqueue_cnt = p->p_mqueue_cnt;
    to->p_exitsig = p->p_exitsig;
    // The flag words are copied whole, while the newer record gets a chosen set of bits joined in
    // one word.
    to->p_flag = p->p_flag;
    to->p_sflag = p->p_sflag;
    to->p_slflag = p->p_slflag;
    to->p_lflag = p->p_lflag;
    to->p_stflag = p->p_stflag;
    // The state of the process itself. Unlike kp_stat in the newer record, it is not replaced by
    // that of a thread.
    to->p_stat = p->p_stat;
    to->p_trace_enabled = p->p_trace_enabled;
    to->p_pid = p->p_pid;
    to->p_nlwps = p->p_nlwps;
    to->p_nzlwps = p->p_nzlwps;
    to->p_nrlwps = p->p_nrlwps;
    to->p_nlwpwait = p->p_nlwpwait;
    to->p_ndlwps = p->p_ndlwps;
    to->p_nstopchild = p->p_nstopchild;
    to->p_waited = p->p_waited;
    to->p_estcpu_inherited = p->p_estcpu_inherited;
    to->p_forktime = p->p_forktime;
    // The share of the process alone; what its threads have in l_pctcpu is not added here.
    to->p_pctcpu = p->p_pctcpu;
    to->p_rtime_sec = p->p_rtime.sec;
    to->p_rtime_frac = p->p_rtime.frac;
    to->p_uticks = p->p_uticks;
    to->p_sticks = p->p_sticks;
    to->p_iticks = p->p_iticks;
    to->p_xutime = p->p_xutime;
    to->p_xstime = p->p_xstime;
    to->p_traceflag = p->p_traceflag;
    // Signals pending for the process. Those pending for single threads are not merged in.
    to->p_sigpend_set = p->p_sigpend.sp_set;
    to->p_ppid = p->p_ppid;
    to->p_oppid = p->p_oppid;
    to->p_sigpass = p->p_sigctx.ps_sigpass;
    to->p_sigignore = p->p_sigctx.ps_sigignore;
    to->p_sigcatch = p->p_sigctx.ps_sigcatch;
    to->p_nice = p->p_nice;
    strlcpy(to->p_comm, p->p_comm, sizeof(to->p_comm));
    to->p_pax = p->p_pax;
    to->p_xexit = p->p_xexit;
    to->p_xsig = p->p_xsig;
    to->p_acflag = p->p_acflag;
    to->p_stackbase = p->p_stackbase;
}

// Needs a process whose memory can still be looked at; fill_eproc() checks that.
static void describe_memory(const proc *p, eproc *to)
{
    const vmspace *vm = p->p_vmspace;

    // In bytes, while the newer record has pages: with pages of 4096 bytes, 1048576 here is 256
    // there.
    to->e_vm_size = read_unlocked(vm->vm_map_.size);
    to->e_vm_rssize = pmap_resident_count(vm->vm_map_.pmap);
    to->e_vm_tsize = vm->vm_textpages;
    to->e_vm_dsize = vm->vm_datapages;
    to->e_vm_ssize = vm->vm_stackpages;
}

static void describe_wait(proc *p, eproc *to) REQUIRES(p->p_lock)
{
    // One thread stands for the process. The result is used without a test, so the caller must
    // rule out processes that have no threads.
    lwp *l = proc_active_lwp(p);

    // Keeps the wait channel and its message together: without the lock the thread could wake up
    // between the test and the copy.
    lwp_lock(l);
    if (l->l_wchan)
        strncpy(to->e_wmesg, l->l_wmesg, sizeof(to->e_wmesg)); /* or a part of it */
    lwp_unlock(l);
}

static void describe_session(const proc *p, eproc *to, bool expose) REQUIRES(proc_lock)
{
    // Group and session are followed without a test. fill_eproc() calls this only if both are
    // there.
    const session *s = p->p_pgrp->pg_session;

    to->e_pgid = p->p_pgrp->pg_id;
    to->e_jobc = p->p_pgrp->pg_jobc;
    to->e_sid = s->s_sid;
    to->e_flag = session_flags(p);
    // Copies as many bytes as the field of the record has, so s_login must not be shorter than
    // e_login.
    memcpy(to->e_login, s->s_login, sizeof(to->e_login));
    // The default for a process without a terminal. e_tpgid and e_tsess then keep what the caller
    // put there; the newer record has -1 for the foreground group instead.
    to->e_tdev = std::uint32_t(NODEV);
    if (has_controlling_terminal(p)) {
        const terminal_facts terminal = session_terminal.describe(s->s_ttyp);
        to->e_tdev = terminal.device;
        to->e_tpgid = terminal.foreground;
        describe_address(&to->e_tsess, terminal.controls, expose);
    }
}

// The second half of the older record, after fill_proc_image(). Fields that do not apply are not
// written, so the caller has to clear the record first.
void fill_eproc(proc *p, eproc *to, bool ending, bool expose)
{
    // Worked out once, since both the session's address and describe_session() depend on it. The
    // address is written in either case, from a null if there is no session.
    const bool in_session = p->p_pgrp && p->p_pgrp->pg_session;

    KASSERT(mutex_owned(&proc_lock));
    KASSERT(mutex_owned(p->p_lock));
    describe_address(&to->e_paddr, p, expose);
    describe_address(&to->e_sess, in_session ? p->p_pgrp->pg_session : nullptr, expose);
    if (p->p_cred) {
        kauth_cred_topcred(p->p_cred, &to->e_pcred);
        kauth_cred_toucred(p->p_cred, &to->e_ucred);
    }
    // The same condition as in fill_kproc2(): the steps inside need an address space and at least
    // one thread.
    if (!ending && !P_ZOMBIE(p) && p->p_stat != SIDL) {
        describe_memory(p, to);
        describe_wait(p, to);
    }
    to->e_ppid = p->p_ppid;
    if (in_session)
        describe_session(p, to, expose);
}
