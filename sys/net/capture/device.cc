/* The capture device: opening, reading and waiting. */
#include "abi/errno.h"
#include "abi/stat.h"
#include "dev/switch/devsw.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/hook/module.h"
#include "kern/process/proc.h"
#include "kern/sched/softint.h"
#include "kern/sync/percpu.h"
#include "kern/time/clock/timecounter.h"
#include "net/capture/capture.h"
#include "uvm/uio.h"
#include <utility>

static constexpr std::uint32_t BPF_BUFSIZE = 32768;
static constexpr int BPF_MAJOR = 11;

// Also notes the process that used the descriptor last, which bpf_stat_file reports as the minor
// number.
bpf_desc *bpf_used(const file *fp)
{
    auto *d = static_cast<bpf_desc *>(fp->f_data);

    d->bd_pid = curproc()->p_pid;
    return d;
}

// Runs when the time that bpf_poll started is over. Takes bd_mtx before bd_buf_mtx, the order used
// wherever both are held.
static void bpf_timed_out(void *argument)
{
    auto d = static_cast<bpf_desc *>(argument);
    const mutex_guard settings(d->bd_mtx);

    // bpf_stop_timer may have come first while this waited for the mutex.
    if (d->bd_state != BPF_WAITING)
        return;
    d->bd_state = BPF_TIMED_OUT;
    const mutex_spin_guard buffers(d->bd_buf_mtx);
    // With nothing stored nobody is woken yet. The state stays BPF_TIMED_OUT, and store_packet
    // wakes the waiters with the next packet.
    if (d->bd_slen != 0)
        bpf_wakeup(d);
}

// Called with bd_mtx held. callout_halt gets that mutex because it may have to let it go while
// bpf_timed_out, which needs it too, finishes. True if the time was over before anybody stopped
// it.
bool bpf_stop_timer(bpf_desc *d)
{
    if (d->bd_state != BPF_IDLE)
        callout_halt(&d->bd_callout, &d->bd_mtx);
    return std::exchange(d->bd_state, BPF_IDLE) == BPF_TIMED_OUT;
}

void bpf_flush(bpf_desc *d)
{
    const mutex_spin_guard guard(d->bd_buf_mtx);

    // A reader that is copying keeps its hold buffer, and bpf_read gives it back afterwards.
    // Otherwise the held packets are thrown away with the stored ones.
    if (d->bd_hbuf && !d->bd_reading) {
        d->bd_fbuf = std::exchange(d->bd_hbuf, nullptr);
        d->bd_hlen = 0;
    }
    d->bd_slen = 0;
    d->bd_rcount = 0;
    d->bd_dcount = 0;
    d->bd_ccount = 0;
}

void bpf_free_filter(bpf_filter_rec *filter)
{
    if (!filter)
        return;
    if (filter->bf_insn)
        kmem_free_array(filter->bf_insn, filter->bf_count);
    kmem_delete(filter);
}

/* Until the hold buffer is the caller's. EWOULDBLOCK: there is nothing, or the time is over. */
static int take_packets(bpf_desc *d, bool wait, bool timed_out) LETS_GO(d->bd_buf_mtx)
{
    int error = 0;

    // A hold buffer that another reader is copying does not count: this one waits until it has
    // been given back.
    while (!d->bd_hbuf || d->bd_reading) {
        const bool more = !d->bd_hbuf && d->bd_slen > 0;
        // With no hold buffer there is a free one, so the rotation is allowed, and the loop then
        // ends. A sleep that ran out of time gets one more round, in which packets that came in
        // the meantime are still taken; only if there are none does EWOULDBLOCK go to the caller.
        if (more && (!wait || d->bd_immediate || timed_out || error == EWOULDBLOCK))
            bpf_rotate(d);
        else if (!wait || error == EWOULDBLOCK)
            return EWOULDBLOCK;
        else if ((error = d->bd_sleepers.sleep(&d->bd_cv, &d->bd_buf_mtx, d->bd_rtout)) != 0 &&
                 error != EWOULDBLOCK)
            return error;
    }
    // From here the hold buffer belongs to this reader even without the mutex: bpf_flush and other
    // readers leave it alone while this is set.
    d->bd_reading = true;
    return 0;
}

int bpf_read(file *fp, off_t *, uio *uio, kauth_cred *, int)
{
    bpf_desc *d = bpf_used(fp);
    const bool wait = !(fp->f_flag & FNONBLOCK);

    getnanotime(&d->bd_atime);
    // A read must ask for exactly one buffer, so that whatever is held fits and no packet is cut
    // in two.
    if (uio->uio_resid != d->bd_bufsize)
        return EINVAL;
    mutex_enter(&d->bd_mtx);
    // Whether the time was over has to be known before the state is reset, as take_packets then
    // hands out a buffer that is only partly full.
    const bool timed_out = bpf_stop_timer(d);
    mutex_exit(&d->bd_mtx);

    mutex_spin_enter(&d->bd_buf_mtx);
    int error = take_packets(d, wait, timed_out);
    mutex_spin_exit(&d->bd_buf_mtx);
    // A blocking read whose time is over succeeds with no bytes; only a non-blocking one sees
    // EWOULDBLOCK.
    if (error)
        return wait && error == EWOULDBLOCK ? 0 : error;

    // Done without the spin mutex, because touching the caller's memory may fault and sleep.
    // bd_reading protects the buffer instead.
    error = uiomove(d->bd_hbuf, d->bd_hlen, uio);
    const mutex_spin_guard guard(d->bd_buf_mtx);
    // The buffer becomes free even if the copy failed, and its packets are gone then.
    d->bd_fbuf = std::exchange(d->bd_hbuf, nullptr);
    d->bd_hlen = 0;
    d->bd_reading = false;
    // Other readers may be waiting in take_packets for bd_reading to be cleared.
    cv_broadcast(&d->bd_cv);
    return error;
}

static bool is_readable(const bpf_desc *d)
{
    // A full buffer always counts. Bytes in the store buffer count only in immediate mode or once
    // the time is over.
    return d->bd_hlen != 0 ||
           ((d->bd_immediate || d->bd_state == BPF_TIMED_OUT) && d->bd_slen != 0);
}

int bpf_poll(file *fp, int events)
{
    constexpr int INPUT = POLLIN | POLLRDNORM;
    bpf_desc *d = bpf_used(fp);

    if (!(events & INPUT))
        return events & POLLOUT;
    const mutex_guard settings(d->bd_mtx);
    {
        const mutex_spin_guard buffers(d->bd_buf_mtx);
        // Looking and recording happen under one hold of bd_buf_mtx. store_packet wakes with the
        // same mutex held, so no packet can slip in between and leave the caller asleep.
        if (is_readable(d))
            return events & (INPUT | POLLOUT);
        selrecord(curlwp, &d->bd_sel);
    }
    // A timer that already runs is left alone, so polling again does not put off its end. A read
    // or an ioctl sets the state back to idle.
    if (d->bd_rtout > 0 && d->bd_state == BPF_IDLE) {
        callout_reset(&d->bd_callout, d->bd_rtout, bpf_timed_out, d);
        d->bd_state = BPF_WAITING;
    }
    return events & POLLOUT;
}

static void filt_bpfrdetach(knote *kn)
{
    auto d = static_cast<bpf_desc *>(kn->kn_hook);
    const mutex_spin_guard guard(d->bd_buf_mtx);

    selremove_knote(&d->bd_sel, kn);
}

/* Each length is right by itself, with the lock or without. */
static int filt_bpfread(knote *kn, long)
{
    auto d = static_cast<const bpf_desc *>(kn->kn_hook);

    // With 400 bytes held and 100 stored this is 500 in immediate mode, and 400 otherwise.
    kn->kn_kevent.data = d->bd_hlen + (d->bd_immediate ? d->bd_slen : 0);
    return kn->kn_kevent.data > 0;
}

static constexpr filterops bpfread_filtops = {
    .f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
    .f_detach = filt_bpfrdetach,
    .f_event = filt_bpfread,
};

int bpf_kqfilter(file *fp, knote *kn)
{
    bpf_desc *d = bpf_used(fp);

    if (kn->kn_kevent.filter != EVFILT_READ)
        return EINVAL;
    const mutex_spin_guard guard(d->bd_buf_mtx);
    kn->kn_fop = &bpfread_filtops;
    kn->kn_hook = d;
    return selrecord_knote(&d->bd_sel, kn);
}

static int bpf_stat_file(file *fp, struct stat *st)
{
    auto d = static_cast<bpf_desc *>(fp->f_data);
    const mutex_guard guard(d->bd_mtx);

    *st = {
        .st_dev = makedev(BPF_MAJOR, d->bd_pid),
        .st_mode = S_IFCHR,
        .st_uid = kauth_cred_geteuid(fp->f_cred),
        .st_gid = kauth_cred_getegid(fp->f_cred),
        .st_atim = d->bd_atime,
        .st_mtim = d->bd_mtime,
        .st_ctim = d->bd_btime,
        .st_birthtim = d->bd_btime,
    };
    return 0;
}

static void bpf_restart(file *fp)
{
    auto d = static_cast<bpf_desc *>(fp->f_data);
    const mutex_spin_guard guard(d->bd_buf_mtx);

    if (d->bd_sleepers.send_off())
        cv_broadcast(&d->bd_cv);
}

static int bpf_close(file *fp)
{
    auto d = static_cast<bpf_desc *>(std::exchange(fp->f_data, nullptr));

    /* Whatever the state says: several may have stopped and started the timer at once. */
    callout_halt(&d->bd_callout, nullptr);
    {
        const mutex_guard lists(bpf_mtx);
        // First off the tap, then off the list of all descriptors. After pserialize_perform
        // neither bpf_deliver nor next_to_signal can still be looking at this one, and only then
        // may its memory go.
        if (d->bd_bif)
            bpf_detachd(d);
        bpf_dlist.remove(d);
        pserialize_perform(bpf_psz);
    }
    // At most two of the three are set, and none if no interface was ever chosen. bd_bufsize is
    // still the size they were allocated with, as set_buffer_size refuses to change it once they
    // exist.
    for (char *buffer : {d->bd_sbuf, d->bd_hbuf, d->bd_fbuf})
        if (buffer)
            kmem_free(buffer, d->bd_bufsize);
    bpf_free_filter(d->bd_rfilter);
    bpf_free_filter(d->bd_wfilter);
    callout_destroy(&d->bd_callout);
    seldestroy(&d->bd_sel);
    cv_destroy(&d->bd_cv);
    mutex_destroy(&d->bd_buf_mtx);
    mutex_destroy(&d->bd_mtx);
    kmem_delete(d);
    return 0;
}

static constexpr fileops bpf_fileops = {
    .fo_name = "bpf",
    .fo_read = bpf_read,
    .fo_write = bpf_write,
    .fo_ioctl = bpf_ioctl,
    .fo_fcntl = fnullop_fcntl,
    .fo_poll = bpf_poll,
    .fo_stat = bpf_stat_file,
    .fo_close = bpf_close,
    .fo_kqfilter = bpf_kqfilter,
    .fo_restart = bpf_restart,
};

static int bpfopen(dev_t, int flags, int, lwp *) HAS_IT_ALONE
{
    file *fp;
    int fd;
    if (int error = fd_allocfile(&fp, &fd))
        return error;

    // No buffers yet: set_interface allocates them, so that their size can be chosen until then.
    auto *d = kmem_new<bpf_desc>();
    d->bd_bufsize = BPF_BUFSIZE;
    d->bd_direction = BPF_DIRECTION_BOTH;
    d->bd_pid = curproc()->p_pid;
    getnanotime(&d->bd_btime);
    d->bd_atime = d->bd_mtime = d->bd_btime;
    callout_init(&d->bd_callout, CALLOUT_MPSAFE);
    selinit(&d->bd_sel);
    cv_init(&d->bd_cv, "bpf");
    mutex_init(&d->bd_mtx, MUTEX_DEFAULT, IPL_SOFTNET);
    // IPL_VM makes this one a spin mutex, which the delivery of packets can take. bd_mtx above is
    // one that may sleep.
    mutex_init(&d->bd_buf_mtx, MUTEX_DEFAULT, IPL_VM);
    {
        // The descriptor joins the list only when its locks and queues are ready, because others
        // can find it from here on.
        const mutex_guard guard(bpf_mtx);
        bpf_dlist.push_front(d);
    }
    return fd_clone(fp, fd, flags, &bpf_fileops, d);
}

constinit const cdevsw bpf_cdevsw = cloning_cdevsw(bpfopen, D_MPSAFE);

static int bpf_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        mutex_init(&bpf_mtx, MUTEX_DEFAULT, IPL_NONE);
        bpf_psz = pserialize_create();
        bpf_psref_class = psref_class_create("bpf", IPL_SOFTNET);
        bpf_gstats_percpu = percpu_alloc(sizeof(bpf_stat));
        bpf_signal_si = softint_establish(SOFTINT_NET | SOFTINT_MPSAFE, bpf_signal_owners, nullptr);
        bpf_ops_handover_enter(&bpf_ops_kernel);
        // Published last and with release order: whoever sees the new operations also sees the
        // mutex, the counters and the soft interrupt set up above.
        __atomic_store_n(&bpf_ops, &bpf_ops_kernel, __ATOMIC_RELEASE);
        bpf_ops_handover_exit();
        return 0;
    case MODULE_CMD_FINI:
        return EOPNOTSUPP;
    default:
        return ENOTTY;
    }
}

constinit const modinfo bpf_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_DRIVER,
    .mi_modcmd = bpf_modcmd,
    .mi_name = "bpf",
    .mi_required = "bpf_filter",
};
