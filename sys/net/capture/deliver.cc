/* Packets on their way from a tap to the buffers of those who capture. */
#include "abi/signal.h"
#include "io/descriptor/file.h"
#include "kern/sched/softint.h"
#include "kern/sync/percpu.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "net/capture/capture.h"
#include "net/capture/filter.h"

namespace
{
// One packet as bpf_deliver offers it to each descriptor in turn. All of them share this record,
// so a time taken for the first that wants the packet is also the time the others report.
struct captured_packet {
    const void *data;
    std::uint32_t length;
    std::uint32_t buflen; /* 0: `data` is a chain */
    timespec time;        /* once somebody wants it */
};
} // namespace

// Walks the chain and copies from each buffer what it has, until `length` bytes are there. The
// chain must hold that many: if it ends sooner, the kernel panics.
void bpf_mcpy(void *to, const m_hdr *m, std::uint32_t length)
{
    for (auto at = static_cast<char *>(to); length > 0; m = m->m_next) {
        if (!m)
            panic("bpf_mcpy");
        const std::uint32_t piece = min(std::uint32_t(m->m_len), length);
        memcpy(at, m->m_data, piece);
        at += piece;
        length -= piece;
    }
}

static void copy_packet(void *to, const captured_packet &packet, std::uint32_t length)
{
    if (packet.buflen)
        memcpy(to, packet.data, length);
    else
        bpf_mcpy(to, static_cast<const m_hdr *>(packet.data), length);
}

// Swaps pointers, and copies nothing. A descriptor has two buffers for its three places, so either
// hold or free is empty. After a rotation the free place is empty, and there can be no other until
// a reader gives the hold buffer back. The caller holds bd_buf_mtx.
void bpf_rotate(bpf_desc *d)
{
    KASSERT(d->bd_hbuf == NULL && d->bd_fbuf != NULL);
    d->bd_hbuf = d->bd_sbuf;
    d->bd_hlen = d->bd_slen;
    d->bd_sbuf = d->bd_fbuf;
    d->bd_slen = 0;
    d->bd_fbuf = nullptr;
}

void bpf_wakeup(bpf_desc *d)
{
    cv_broadcast(&d->bd_cv);
    selnotify(&d->bd_sel, 0, NOTE_SUBMIT);
    // Callers hold the spin mutex bd_buf_mtx here, so the signal is left to bpf_signal_owners,
    // which runs as a soft interrupt.
    if (d->bd_async) {
        d->bd_signal = true;
        softint_schedule(bpf_signal_si);
    }
}

/* Whose descriptor asked for a signal. 0: nobody's any more. */
static pid_t next_to_signal()
{
    const pserialize_read_guard reading;

    for (bpf_desc &d : bpf_dlist)
        if (d.bd_signal) { /* only then: it may be set at any time */
            // Cleared before the owner is looked at, so that a descriptor without one is not found
            // again and the loop in bpf_signal_owners comes to an end.
            d.bd_signal = false;
            if (d.bd_pgid != 0)
                return d.bd_pgid;
        }
    return 0;
}

void bpf_signal_owners(void *)
{
    while (pid_t owner = next_to_signal())
        fownsignal(owner, SIGIO, 0, 0, nullptr);
}

/* So many bytes of the packet behind a header. False: there is no room. */
static bool store_packet(const bpf_if *bp, bpf_desc *d, const captured_packet &packet,
                         std::uint32_t wanted)
{
    /* What follows the link-level header is to stand at a multiple of 4. */
    const std::uint32_t hdrlen = BPF_WORDALIGN(bp->bif_hdrlen + BPF_HDR_SIZE) - bp->bif_hdrlen;
    const mutex_spin_guard guard(d->bd_buf_mtx);
    // Never more than a buffer, so the subtraction below cannot wrap, and an empty store buffer
    // always has room.
    const std::uint32_t total = min(hdrlen + wanted, d->bd_bufsize);
    std::uint32_t at = BPF_WORDALIGN(d->bd_slen);
    bool wake = d->bd_immediate || d->bd_state == BPF_TIMED_OUT;

    // With a buffer of 32768 and a total of 100, a packet may begin at 32668 at the latest; at
    // 32672 the buffers are rotated and it begins at 0. Without a free buffer the packet is
    // dropped.
    if (at > d->bd_bufsize - total) {
        if (!d->bd_fbuf)
            return false;
        bpf_rotate(d);
        at = 0;
        wake = true;
    }
    const std::uint32_t caplen = total > hdrlen ? total - hdrlen : 0;
    const bpf_hdr header = {
        .bh_tstamp_sec = std::uint32_t(packet.time.tv_sec),
        .bh_tstamp_usec = std::uint32_t(packet.time.tv_nsec / 1000),
        .bh_caplen = caplen,
        .bh_datalen = packet.length,
        .bh_hdrlen = std::uint16_t(hdrlen),
    };
    memcpy(d->bd_sbuf + at, &header, BPF_HDR_SIZE);
    copy_packet(d->bd_sbuf + at + hdrlen, packet, caplen);
    d->bd_slen = at + total;
    if (wake)
        bpf_wakeup(d);
    return true;
}

static std::uint32_t wanted_length(const bpf_desc *d, const captured_packet &packet)
{
    // The record cannot be freed while it runs: set_filter waits for the read section of
    // bpf_deliver to end first.
    const bpf_filter_rec *filter = __atomic_load_n(&d->bd_rfilter, __ATOMIC_RELAXED);

    if (!filter)
        return packet.length;
    // A program may ask for more than there is, and an empty one asks for the largest number.
    return min(bpf_filter(filter->bf_insn, packet.data, packet.length, packet.buflen),
               packet.length);
}

static void deliver_to(const bpf_if *bp, bpf_desc *d, captured_packet *packet, bpf_stat *stats)
{
    atomic_inc_uint(&d->bd_rcount);
    stats->bs_recv++;
    const std::uint32_t wanted = wanted_length(d, *packet);
    if (wanted == 0)
        return;
    if (packet->time.tv_sec == 0)
        nanotime(&packet->time);
    // Counted before the packet is stored, so bd_ccount includes those that bd_dcount then counts
    // as dropped.
    atomic_inc_uint(&d->bd_ccount);
    stats->bs_capt++;
    if (!store_packet(bp, d, *packet, wanted)) {
        atomic_inc_uint(&d->bd_dcount);
        stats->bs_drop++;
    }
}

void bpf_deliver(bpf_if *bp, const void *pkt, std::uint32_t pktlen, std::uint32_t buflen,
                 unsigned direction)
{
    captured_packet packet = {pkt, pktlen, buflen, {}};
    // Descriptors are left out if they want only the opposite direction. An incoming packet goes
    // to those with IN and those with BOTH.
    const unsigned other_direction = direction == BPF_D_IN ? BPF_DIRECTION_OUT : BPF_DIRECTION_IN;
    const pserialize_read_guard reading;
    auto stats = static_cast<bpf_stat *>(percpu_here(bpf_gstats_percpu));

    for (bpf_desc &d : bp->bif_dlist)
        if (d.bd_direction != other_direction)
            deliver_to(bp, &d, &packet, stats);
}
