/*
 * Packet capture, behind the interfaces' taps.
 *
 * A `bpf_if` is a place where packets can be captured: an interface has one for each kind of
 * link-level header, mostly one. A `bpf_desc` is an open capture device; it is attached to one tap
 * or to none. An interface's `if_bpf` is null while nobody is attached.
 *
 * A descriptor has two buffers in three roles. Packets go into the store buffer. Once that is full
 * it becomes the hold buffer, which the next reader gets, and the free one takes its place. While a
 * reader copies from the hold buffer, it is his.
 *
 * Locks, in this order: `bpf_mtx` (the lists, and who is attached where), a descriptor's `bd_mtx`
 * (its settings and timer), its `bd_buf_mtx` (the buffers, a spin mutex). Packets are delivered in
 * read sections, without the first two. Nobody holds a lock while he copies from or to a program.
 *
 * Timers wait for `bd_mtx`, and who configures an interface may wait for timers. So an interface is
 * made promiscuous, or not any more, with `bpf_mtx` alone. With that, `bd_bif` stays as it is.
 */
#pragma once

#include "abi/bpf.h"
#include "io/descriptor/select.h"
#include "io/descriptor/sleepers.h"
#include "kern/base/annotations.h"
#include "kern/sync/pslist.h"
#include "kern/time/timer/callout.h"
#include "net/capture/tap.h"
#include "net/interface/packet_queue.h"

struct percpu;
struct uio;

/* Whoever wants to know when descriptors come and go. */
struct bpf_tracker {
    list_link<bpf_tracker> bpf_link;
    void (*bpf_callback)(bpf_if *, ifnet *, int dlt, int event);
};

enum : int {
    BPF_TRACK_EVENT_ATTACH = 1,
    BPF_TRACK_EVENT_DETACH = 2,
};

struct bpf_filter_rec {
    bpf_insn *bf_insn; /* null: everything passes */
    std::uint32_t bf_count;
};

enum bpf_state : std::uint8_t {
    BPF_IDLE = 0,
    BPF_WAITING = 1,   /* somebody polls, and the time-out runs */
    BPF_TIMED_OUT = 2, /* the next reader gets what there is */
};

extern kmutex bpf_mtx;

struct bpf_desc {
    char *bd_sbuf WRITES_GUARDED_BY(bd_buf_mtx);
    char *bd_hbuf WRITES_GUARDED_BY(bd_buf_mtx); /* null: nothing to be read */
    char *bd_fbuf WRITES_GUARDED_BY(bd_buf_mtx); /* null: the hold buffer is in use */
    std::uint32_t bd_slen WRITES_GUARDED_BY(bd_buf_mtx);
    std::uint32_t bd_hlen WRITES_GUARDED_BY(bd_buf_mtx);
    std::uint32_t bd_bufsize WRITES_GUARDED_BY(bd_buf_mtx);
    bool bd_reading GUARDED_BY(bd_buf_mtx); /* a reader copies from the hold buffer */
    /* To write it takes both locks, to read it either. */
    bpf_if *bd_bif WRITES_GUARDED_BY(bpf_mtx) WRITES_GUARDED_BY(bd_mtx);
    int bd_rtout; /* in ticks; 0: readers wait for ever */
    volatile unsigned bd_rcount;
    volatile unsigned bd_dcount;
    volatile unsigned bd_ccount;
    bool bd_promisc WRITES_GUARDED_BY(bpf_mtx);
    bool bd_immediate;
    bool bd_hdrcmplt;
    bool bd_feedback;
    bool bd_async WRITES_GUARDED_BY(bd_mtx);
    bool bd_locked;
    bool bd_signal; /* the owner is to be told */
    bpf_state bd_state WRITES_GUARDED_BY(bd_mtx);
    unsigned bd_direction;
    pid_t bd_pgid;
    pid_t bd_pid; /* who used it last */
    timespec bd_atime;
    timespec bd_mtime;
    timespec bd_btime;
    bpf_filter_rec *bd_rfilter; /* null: everything passes */
    bpf_filter_rec *bd_wfilter;
    selinfo bd_sel GUARDED_BY(bd_buf_mtx);
    callout bd_callout;
    kcondvar bd_cv;
    file_sleepers bd_sleepers GUARDED_BY(bd_buf_mtx);
    kmutex bd_mtx;
    kmutex bd_buf_mtx;
    pslist_link<bpf_desc> bd_bif_dlist_entry;
    pslist_link<bpf_desc> bd_bpf_dlist_entry;
};

struct bpf_if {
    bpf_if **bif_driverp; /* where the interface looks */
    std::uint32_t bif_dlt;
    std::uint32_t bif_hdrlen;
    ifnet *bif_ifp;
    void *bif_si;
    packet_queue bif_received; /* in interrupts, at IPL_VM */
    pslist_link<bpf_if> bif_iflist_entry;
    pslist<bpf_desc, &bpf_desc::bd_bif_dlist_entry> bif_dlist WRITES_GUARDED_BY(bpf_mtx);
    psref_target bif_psref;
    list<bpf_tracker, &bpf_tracker::bpf_link> bif_trackers GUARDED_BY(bpf_mtx);
};

extern pslist<bpf_if, &bpf_if::bif_iflist_entry> bpf_iflist WRITES_GUARDED_BY(bpf_mtx);
extern pslist<bpf_desc, &bpf_desc::bd_bpf_dlist_entry> bpf_dlist WRITES_GUARDED_BY(bpf_mtx);
extern pserialize *bpf_psz;
extern psref_class *bpf_psref_class;
extern percpu *bpf_gstats_percpu; /* a bpf_stat for each CPU */
extern void *bpf_signal_si;       /* runs bpf_signal_owners() */
extern int bpf_maxbufsize;
extern const struct bpf_ops bpf_ops_kernel;

extern "C" {
void bpf_attachd(bpf_desc *d, bpf_if *) REQUIRES(bpf_mtx) EXCLUDES(d->bd_mtx);
void bpf_detachd(bpf_desc *d) REQUIRES(bpf_mtx) EXCLUDES(d->bd_mtx);

/* To all descriptors of the tap. `buflen`: bytes at `pkt`; 0: it is the first m_hdr of a chain. */
void bpf_deliver(bpf_if *, const void *pkt, std::uint32_t pktlen, std::uint32_t buflen,
                 unsigned direction);
void bpf_mcpy(void *to, const m_hdr *, std::uint32_t length);

/* Before there is packet capture, taps are only noted down; then all of them are handed over. */
void bpf_ops_handover_enter(const struct bpf_ops *);
void bpf_ops_handover_exit();
}

/* The store buffer is to be read, and the free one takes its place. */
void bpf_rotate(bpf_desc *d) REQUIRES(d->bd_buf_mtx);
void bpf_wakeup(bpf_desc *d) REQUIRES(d->bd_buf_mtx);
/* In a soft interrupt: interfaces show packets where nobody may wait for the locks of processes. */
void bpf_signal_owners(void *);
/* Forget all packets that no reader has in hand, and the counts. */
void bpf_flush(bpf_desc *);

/* What the open device can do. */
int bpf_read(file *, off_t *, uio *, kauth_cred *, int flags);
int bpf_write(file *, off_t *, uio *, kauth_cred *, int flags);
int bpf_ioctl(file *, unsigned long command, void *data);
int bpf_poll(file *, int events);
int bpf_kqfilter(file *, knote *);

/* The descriptor of a file, whose user is noted. */
bpf_desc *bpf_used(const file *);
/* Ends the time-out of whoever polls. True: it was over. */
bool bpf_stop_timer(bpf_desc *d) REQUIRES(d->bd_mtx);
void bpf_free_filter(bpf_filter_rec *); /* null is allowed */

extern const struct cdevsw bpf_cdevsw;
extern const struct modinfo bpf_modinfo;
