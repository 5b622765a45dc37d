/* The settings of a capture descriptor. */
#include "abi/ioctl.h"
#include "abi/errno.h"
#include "abi/if.h"
#include "io/descriptor/file.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "net/capture/capture.h"
#include "net/capture/filter.h"
#include <climits>
#include <utility>

constinit int bpf_maxbufsize = 1048576;

static constexpr std::uint32_t BPF_MINBUFSIZE = 32;

/* What is still allowed once a descriptor is locked. */
static constexpr std::uint32_t allowed_when_locked[] = {
    BPFIOC_GETBUFLEN,  BPFIOC_FLUSH,    BPFIOC_GETDLT,    BPFIOC_GETIF,   BPFIOC_SETTIMEOUT,
    BPFIOC_GETTIMEOUT, BPFIOC_GETSTATS, BPFIOC_IMMEDIATE, BPFIOC_VERSION, BPFIOC_GETHDRCMPLT,
    BPFIOC_LISTDLT,    BPFIOC_LOCK,     FIONREAD,         TIOCGPGRP,
};

// BPFIOC_LOCK sets bd_locked, and no command takes it back. After that only the commands in the
// table get through.
static bool is_allowed(const bpf_desc *d, std::uint32_t command)
{
    if (!d->bd_locked)
        return true;
    for (std::uint32_t allowed : allowed_when_locked)
        if (command == allowed)
            return true;
    return false;
}

static int set_buffer_size(bpf_desc *d, std::uint32_t *wanted)
{
    const mutex_guard settings(d->bd_mtx);
    const mutex_spin_guard buffers(d->bd_buf_mtx);

    // The size is fixed once there are buffers: store_packet takes it as their limit, and
    // bpf_close frees them by it.
    if (d->bd_bif || d->bd_sbuf)
        return EINVAL;
    // A size out of range is no error. It is moved to the nearest limit, and the caller finds the
    // result in `wanted`: 10 becomes 32, and 2000000 becomes 1048576 unless bpf_maxbufsize was
    // changed.
    if (*wanted > std::uint32_t(bpf_maxbufsize))
        *wanted = bpf_maxbufsize;
    else if (*wanted < BPF_MINBUFSIZE)
        *wanted = BPF_MINBUFSIZE;
    d->bd_bufsize = *wanted;
    return 0;
}

// Makes a record of the kernel's own from the caller's program. Without instructions the record is
// still made, and bpf_filter then takes packets whole. On an error `filter` is not touched.
static int copy_filter(const bpf_program *from, bpf_filter_rec **filter)
{
    const std::uint32_t count = from->bf_len;

    // The limit comes before the allocation and the multiplication below, which a huge count could
    // upset.
    if (count > BPF_MAXINSNS || (!from->bf_insns && count != 0))
        return EINVAL;
    auto *copy = kmem_new<bpf_filter_rec>();
    if (count != 0) {
        copy->bf_insn = kmem_alloc_array<bpf_insn>(count);
        copy->bf_count = count;
        // The copy is checked, not the original, which the caller could still change after the
        // check.
        if (copyin(from->bf_insns, copy->bf_insn, count * sizeof(bpf_insn)) ||
            !bpf_validate(copy->bf_insn, count)) {
            bpf_free_filter(copy);
            return EINVAL;
        }
    }
    *filter = copy;
    return 0;
}

// Serves the read and the write filter alike; `which` says which member is replaced. The new
// program is copied and checked before any lock is taken, so that a bad one leaves the old filter
// in place.
static int set_filter(bpf_desc *d, bpf_filter_rec *bpf_desc::*which, const bpf_program *program)
{
    bpf_filter_rec *filter;

    if (int error = copy_filter(program, &filter))
        return error;
    {
        // Held across the exchange, so that two callers never get the same old record to free.
        const mutex_guard lists(bpf_mtx);
        bpf_filter_rec *const old = d->*which;
        // Release order makes the instructions visible before the pointer, as wanted_length reads
        // it without a lock.
        __atomic_store_n(&(d->*which), filter, __ATOMIC_RELEASE);
        filter = old;
        // Throws away what the previous filter picked, and starts the counters again.
        bpf_flush(d);
        pserialize_perform(bpf_psz); /* then nobody runs the old one */
    }
    bpf_free_filter(filter);
    return 0;
}

static int allocate_buffers(bpf_desc *d)
{
    const mutex_guard settings(d->bd_mtx);
    const std::uint32_t size = d->bd_bufsize;
    // KM_NOSLEEP, as bd_mtx is held: when memory is short this gives null instead of waiting.
    // Either both buffers are there in the end or neither.
    void *first = kmem_zalloc(size, KM_NOSLEEP);
    void *second = first ? kmem_zalloc(size, KM_NOSLEEP) : nullptr;

    if (!second) {
        if (first)
            kmem_free(first, size);
        return ENOBUFS;
    }
    const mutex_spin_guard guard(d->bd_buf_mtx);
    // One buffer to store into and one free, with none held, is the state from which bpf_rotate
    // can start.
    d->bd_fbuf = static_cast<char *>(first);
    d->bd_sbuf = static_cast<char *>(second);
    d->bd_slen = d->bd_hlen = 0;
    return 0;
}

/* A name without a number behind its first letter is filled up with zeros. */
static void complete_name(char (&name)[IFNAMSIZ])
{
    auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
    auto is_letter = [](char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; };

    // Whatever the caller sent, the name now ends inside the array, and the loops below leave this
    // byte alone.
    name[IFNAMSIZ - 1] = '\0';
    for (unsigned i = 1; name[0] && name[i]; i++)
        if (is_digit(name[i]))
            return;
    for (unsigned i = 0; i < IFNAMSIZ - 1; i++)
        if (!is_letter(name[i]))
            name[i] = '0';
}

static int set_interface(bpf_desc *d, char (&name)[IFNAMSIZ])
{
    complete_name(name);
    const mutex_guard lists(bpf_mtx);
    for (bpf_if &bp : bpf_iflist) {
        ifnet *ifp = bp.bif_ifp;
        // An interface may have several taps. Only the one its own if_bpf belongs to is chosen by
        // name; set_link_type reaches the others.
        if (!ifp || strcmp(ifp->if_name, name) != 0 || bp.bif_driverp != &ifp->if_bpf)
            continue;
        // Before the attachment, since packets may arrive as soon as the descriptor is on a tap,
        // and store_packet needs somewhere to put them.
        if (!d->bd_sbuf)
            if (int error = allocate_buffers(d))
                return error;
        // Choosing the same interface again keeps the attachment and only empties the buffers.
        if (d->bd_bif != &bp) {
            if (d->bd_bif)
                bpf_detachd(d);
            bpf_attachd(d, &bp);
        }
        bpf_flush(d);
        return 0;
    }
    return ENXIO;
}

static int get_interface(bpf_desc *d, char *name)
{
    const mutex_guard guard(d->bd_mtx);

    if (!d->bd_bif)
        return EINVAL;
    memcpy(name, d->bd_bif->bif_ifp->if_name, IFNAMSIZ);
    return 0;
}

static int set_promiscuous(bpf_desc *d)
{
    const mutex_guard lists(bpf_mtx);

    if (!d->bd_bif)
        return EINVAL;
    // Each descriptor asks the interface once at most, however often the command is repeated.
    if (d->bd_promisc)
        return 0;
    const int error = ifpromisc(d->bd_bif->bif_ifp, 1);
    d->bd_promisc = error == 0;
    return error;
}

static bpf_if *tap_with_type(const ifnet *ifp, std::uint32_t dlt) REQUIRES(bpf_mtx)
{
    for (bpf_if &bp : bpf_iflist)
        if (bp.bif_ifp == ifp && bp.bif_dlt == dlt)
            return &bp;
    return nullptr;
}

static int set_link_type(bpf_desc *d, std::uint32_t dlt)
{
    const mutex_guard lists(bpf_mtx);

    if (!d->bd_bif)
        return EINVAL;
    if (d->bd_bif->bif_dlt == dlt)
        return 0;
    ifnet *ifp = d->bd_bif->bif_ifp;
    // Looked up before anything is changed, so an unknown type leaves the descriptor on its
    // present tap.
    bpf_if *bp = tap_with_type(ifp, dlt);
    if (!bp)
        return EINVAL;
    // Noted before the detachment and asked for again once the new tap is attached. If that fails,
    // the change of type still succeeds, and bd_promisc says that the mode is off.
    const bool was_promiscuous = d->bd_promisc;
    bpf_detachd(d);
    bpf_attachd(d, bp);
    bpf_flush(d);
    if (was_promiscuous) {
        const int error = ifpromisc(ifp, 1);
        if (error)
            printf("%s: bpf_setdlt: ifpromisc failed (%d)\n", ifp->if_name, error);
        d->bd_promisc = error == 0;
    }
    return 0;
}

/* The types of the interface's taps, as many as fit. Gives how many there are. */
static std::uint32_t note_link_types(const ifnet *ifp, std::uint32_t *types, std::uint32_t room)
    REQUIRES(bpf_mtx)
{
    std::uint32_t count = 0;

    for (const bpf_if &bp : bpf_iflist) {
        if (bp.bif_ifp != ifp)
            continue;
        if (count < room)
            types[count] = bp.bif_dlt;
        // Goes on counting when the array is full, so that the caller learns how much room it
        // would need.
        count++;
    }
    return count;
}

static int list_link_types(bpf_desc *d, bpf_dltlist *list)
{
    constexpr std::uint32_t MAX_TYPES = 16; /* interfaces have one or two */
    std::uint32_t types[MAX_TYPES], count;
    // The types are gathered in an array on the stack, so that copyout, which may sleep, runs
    // after bpf_mtx has been let go.
    const std::uint32_t room = list->bfl_len < MAX_TYPES ? list->bfl_len : MAX_TYPES;
    {
        const mutex_guard lists(bpf_mtx);
        if (!d->bd_bif)
            return EINVAL;
        count = note_link_types(d->bd_bif->bif_ifp, types, room);
    }
    list->bfl_len = count;
    // Without a list the caller only wants to know how many there are.
    if (!list->bfl_list)
        return 0;
    const std::uint32_t told = count < room ? count : room;
    const int error = copyout(types, list->bfl_list, told * sizeof(*types));
    // With three taps and room for two, two types are copied, bfl_len says 3 and the result is
    // ENOMEM, which goes before any error of the copy.
    return count > room ? ENOMEM : error;
}

// Turns the time into clock ticks. With hz 100 and a tick of 10000 microseconds, 2 s and 500000 us
// give 250.
static int set_timeout(bpf_desc *d, std::int64_t seconds, std::int32_t microseconds)
{
    if (seconds < 0 || microseconds < 0 || microseconds >= 1000000)
        return EINVAL;
    int ticks = INT_MAX;
    // Keeps the multiplication within an int. Longer times become INT_MAX ticks.
    if (seconds < INT_MAX / hz) {
        ticks = int(seconds) * hz + microseconds / tick;
        // A time shorter than a tick is rounded up to one, as 0 would mean that bpf_poll starts no
        // timer.
        if (ticks == 0 && microseconds != 0)
            ticks = 1;
    }
    d->bd_rtout = ticks;
    return 0;
}

static int bytes_ready(bpf_desc *d)
{
    const mutex_spin_guard guard(d->bd_buf_mtx);

    // Counts stored bytes whatever the mode, so this can be above zero while bpf_poll still
    // reports nothing to read.
    return d->bd_slen + (d->bd_hbuf ? d->bd_hlen : 0);
}

/* Settings that say which packets come and go. */
static int set_capture(bpf_desc *d, std::uint32_t command, void *data)
{
    auto *number = static_cast<std::uint32_t *>(data);

    switch (command) {
    case BPFIOC_SETBUFLEN:
        return set_buffer_size(d, number);
    case BPFIOC_SETFILTER:
        return set_filter(d, &bpf_desc::bd_rfilter, static_cast<const bpf_program *>(data));
    case BPFIOC_SETWFILTER:
        return set_filter(d, &bpf_desc::bd_wfilter, static_cast<const bpf_program *>(data));
    case BPFIOC_FLUSH:
        bpf_flush(d);
        return 0;
    case BPFIOC_PROMISC:
        return set_promiscuous(d);
    case BPFIOC_SETIF_OLD:
    case BPFIOC_SETIF:
        return set_interface(d, static_cast<ifreq *>(data)->ifr_name);
    case BPFIOC_SETDLT:
        return set_link_type(d, *number);
    case BPFIOC_SETDIRECTION:
        // BPF_DIRECTION_OUT is the largest value that is accepted, and the present direction stays
        // if the number is above it.
        if (*number > BPF_DIRECTION_OUT)
            return EINVAL;
        d->bd_direction = *number;
        return 0;
    case BPFIOC_SETHDRCMPLT:
        d->bd_hdrcmplt = *number != 0;
        return 0;
    case BPFIOC_SETFEEDBACK:
        d->bd_feedback = *number != 0;
        return 0;
    case BPFIOC_LOCK:
        d->bd_locked = true;
        return 0;
    }
    // The end of the line for every command: bpf_ioctl passes what it does not know to
    // set_waiting, which passes it on to here.
    return EINVAL;
}

/* How readers wait, and who is told. */
static int set_waiting(bpf_desc *d, std::uint32_t command, void *data)
{
    switch (command) {
    case BPFIOC_SETTIMEOUT: {
        auto time = static_cast<const bpf_timeout *>(data);
        return set_timeout(d, time->tv_sec, time->tv_usec);
    }
    case BPFIOC_SETTIMEOUT_OLD: {
        auto time = static_cast<const bpf_timeout_old *>(data);
        return set_timeout(d, time->tv_sec, time->tv_usec);
    }
    case BPFIOC_IMMEDIATE:
        d->bd_immediate = std::uint8_t(*static_cast<std::uint32_t *>(data)) != 0;
        return 0;
    case FIONBIO:
        // Nothing to keep: bpf_read looks at FNONBLOCK in the file's flags on each call.
        return 0;
    case FIOASYNC: {
        const mutex_guard guard(d->bd_mtx);
        d->bd_async = *static_cast<int *>(data) != 0;
        return 0;
    }
    case FIOSETOWN:
    case TIOCSPGRP:
        return fsetown(&d->bd_pgid, command, data);
    }
    return set_capture(d, command, data);
}

static int get_link_type(bpf_desc *d, std::uint32_t *dlt)
{
    const mutex_guard guard(d->bd_mtx);

    if (!d->bd_bif)
        return EINVAL;
    *dlt = d->bd_bif->bif_dlt;
    return 0;
}

// Answers the questions itself and hands every other command to set_waiting. The lock is checked
// first, so a refused command changes nothing but the noted process.
int bpf_ioctl(file *fp, unsigned long command, void *data)
{
    bpf_desc *d = bpf_used(fp);
    auto *number = static_cast<std::uint32_t *>(data);

    if (!is_allowed(d, command))
        return EPERM;
    mutex_enter(&d->bd_mtx);
    // Any permitted command ends the wait that bpf_poll started and forgets that its time was
    // over. The next poll starts afresh.
    bpf_stop_timer(d);
    mutex_exit(&d->bd_mtx);

    switch (command) {
    case BPFIOC_GETBUFLEN:
        *number = d->bd_bufsize;
        return 0;
    case BPFIOC_GETDLT:
        return get_link_type(d, number);
    case BPFIOC_LISTDLT:
        return list_link_types(d, static_cast<bpf_dltlist *>(data));
    case BPFIOC_GETIF_OLD:
    case BPFIOC_GETIF:
        return get_interface(d, static_cast<char *>(data));
    // The reverse of set_timeout: with hz 100 and a tick of 10000, 250 ticks are 2 s and 50 *
    // 10000 = 500000 us. Rounding shows here, so a time of 1 us is read back as 10000.
    case BPFIOC_GETTIMEOUT:
        *static_cast<bpf_timeout *>(data) = {d->bd_rtout / hz, d->bd_rtout % hz * tick, 0};
        return 0;
    case BPFIOC_GETTIMEOUT_OLD:
        *static_cast<bpf_timeout_old *>(data) = {d->bd_rtout / hz, d->bd_rtout % hz * tick};
        return 0;
    case BPFIOC_GETSTATS:
        *static_cast<bpf_stat *>(data) = {d->bd_rcount, d->bd_dcount, d->bd_ccount, {}};
        return 0;
    case BPFIOC_GETSTATS_OLD:
        *static_cast<bpf_stat_old *>(data) = {d->bd_rcount, d->bd_dcount};
        return 0;
    case BPFIOC_VERSION:
        *static_cast<bpf_version *>(data) = {1, 1};
        return 0;
    case BPFIOC_GETHDRCMPLT:
        *number = d->bd_hdrcmplt;
        return 0;
    case BPFIOC_GETDIRECTION:
        *number = d->bd_direction;
        return 0;
    case BPFIOC_GETFEEDBACK:
        *number = d->bd_feedback;
        return 0;
    case FIONREAD:
        *static_cast<int *>(data) = bytes_ready(d);
        return 0;
    case FIOGETOWN:
    case TIOCGPGRP:
        return fgetown(d->bd_pgid, command, data);
    }
    return set_waiting(d, command, data);
}
