/*
 * Keeps closed connections in TIME_WAIT as small records, so that their tcpcb need not stay.
 * vtw_add() copies what later answers need and closes the connection; from then on the hooks in
 * tcbtable find the record by its addresses and ports, and vtw_input() deals with segments for it.
 * An entry is either on the free list or in the queue of its class, where all wait equally long,
 * so vtw_tick() only has to look at the front. All this happens under `softnet_lock`, and
 * vtw_earlyinit() has to fill the free list first.
 */
#include "netinet/tcp/timewait/vtw.h"
#include "io/socket/socket.h"
#include "kern/process/identity/uidinfo.h"
#include "netinet/tcp/option_list.h"
#include "netinet/tcp/settings.h"
#include "netinet/tcp/timer.h"

enum vtw_class : unsigned {
    VTW_ANY = 0, /* when all segments live equally long */
    VTW_REMOTE = 1,
    VTW_LOCAL = 2,
    VTW_LOOPBACK = 3,
    VTW_CLASSES = 4,
};

struct vtw_entry {
    tailq_link<vtw_entry> link;
    // The queue that it is in, which vtw_del() needs to take it out again.
    vtw_class owner;
    unsigned expiry; /* the clock tick */
    vestige_rec what;
};

struct vtw_class_ctl {
    tailq<vtw_entry, &vtw_entry::link> entries; /* oldest first */
    unsigned count;
};

// 16 / 3 is 5, so three full classes take 15 entries and none can crowd out another. VTW_ANY may
// take all 16.
static constexpr unsigned MOST = 16, SHARE = MOST / 3;

constinit int tcp4_vtw_enable = 0;
constinit int tcp_vtw_entries = MOST;

static constinit std::array<vtw_entry, MOST> vtw_entries GUARDED_BY(softnet_lock) = {};
static constinit tailq<vtw_entry, &vtw_entry::link> vtw_free GUARDED_BY(softnet_lock);
static constinit std::array<vtw_class_ctl, VTW_CLASSES> vtw_tcpv4 GUARDED_BY(softnet_lock) = {};
static constinit callout vtw_cs = {};

// The lifetime is in slow ticks, two a second, and a setting of 0 stands for the default. With all
// at 0, 15 is still loopback, 30 local and 60 remote.
static vtw_class class_for(int msl)
{
    if (!tcp_msl_enable)
        return VTW_ANY;
    if (msl <= (tcp_msl_loop ? tcp_msl_loop : 15))
        return VTW_LOOPBACK;
    return msl <= (tcp_msl_local ? tcp_msl_local : 30) ? VTW_LOCAL : VTW_REMOTE;
}

/* Twice as many slow ticks as a segment lives are as many seconds. */
static unsigned seconds_of(vtw_class owner)
{
    if (owner == VTW_LOOPBACK)
        return unsigned(tcp_msl_loop ? tcp_msl_loop : 15);
    if (owner == VTW_LOCAL)
        return unsigned(tcp_msl_local ? tcp_msl_local : 30);
    // VTW_ANY waits this long, too.
    return unsigned(tcp_msl_remote ? tcp_msl_remote : 60);
}

static void vtw_del(vtw_entry *entry) REQUIRES(softnet_lock)
{
    vtw_class_ctl &ctl = vtw_tcpv4[entry->owner];

    ctl.entries.remove(entry);
    ctl.count--;
    // Lookups go through the whole array, free entries included, and this alone hides it from
    // them: the addresses stay.
    entry->what.valid = false;
    vtw_free.push_back(entry);
}

/* Begin a life, with all others of its class before it. */
static void start_wait(vtw_entry *entry) REQUIRES(softnet_lock)
{
    vtw_class_ctl &ctl = vtw_tcpv4[entry->owner];

    // At 100 ticks a second, 60 seconds are 6000 ticks. The sum may wrap, which vtw_tick() allows
    // for.
    entry->expiry = getticks() + seconds_of(entry->owner) * unsigned(hz);
    ctl.entries.push_back(entry);
    ctl.count++;
}

/* The caller picks those with its port. There is one visitor at a time. */
static constinit const vtw_entry *next_visited = nullptr;

static void *tcp_init_ports_v4(in_addr, std::uint16_t, bool) REQUIRES(softnet_lock)
{
    next_visited = vtw_entries.begin();
    // Only a token: tcp_next_port_v4() ignores it and uses the variable itself.
    return &next_visited;
}

static bool tcp_next_port_v4(void *, vestige_rec *found) REQUIRES(softnet_lock)
{
    while (next_visited != vtw_entries.end()) {
        *found = next_visited++->what;
        if (found->valid)
            return true;
    }
    found->valid = false;
    return false;
}

static bool tcp_lookup_v4(in_addr faddr, std::uint16_t fport, in_addr laddr, std::uint16_t lport,
                          vestige_rec *found) REQUIRES(softnet_lock)
{
    // The copy's `entry` still points into the array, so it is good only while the caller keeps
    // `softnet_lock`.
    for (const vtw_entry &entry : vtw_entries) {
        const vestige_rec &what = entry.what;
        if (what.valid && what.fport == fport && what.lport == lport && what.faddr == faddr &&
            what.laddr == laddr) {
            *found = what;
            return true;
        }
    }
    found->valid = false;
    return false;
}

static constinit const vestige_ops tcp_hooks = {
    .init_ports = tcp_init_ports_v4,
    .next_port = tcp_next_port_v4,
    .lookup = tcp_lookup_v4,
};

/* Those whose time is over go. As long as there are others, this comes again. */
static void vtw_tick(void *)
{
    const mutex_guard guard(*softnet_lock);
    unsigned left = 0;

    for (vtw_class_ctl &ctl : vtw_tcpv4) {
        while (vtw_entry *oldest = ctl.entries.first()) {
            // The signed difference survives a wrap of the clock: with expiry 5 and the clock at
            // 0xfffffffe it is 7, so there is time left.
            if (int(oldest->expiry - getticks()) > 0)
                break;
            vtw_del(oldest);
        }
        left += ctl.count;
    }
    // With none left, the hooks go and the callout rests until vtw_add() brings both back.
    if (left)
        callout_schedule(&vtw_cs, hz / 5);
    else
        tcbtable.inpt_vestige = nullptr;
}

void vtw_earlyinit() HAS_IT_ALONE
{
    callout_init(&vtw_cs, CALLOUT_MPSAFE);
    callout_setfunc(&vtw_cs, vtw_tick, nullptr);
    for (vtw_entry &entry : vtw_entries)
        vtw_free.push_back(&entry);
}

/* Null: all are taken by other classes. */
static vtw_entry *vtw_alloc(vtw_class owner) REQUIRES(softnet_lock)
{
    vtw_class_ctl &ctl = vtw_tcpv4[owner];

    // A full class gives up its own oldest entry, which had the least time left: a sixth local
    // connection replaces the first. Null can come about when tcp_msl_enable is switched on while
    // VTW_ANY still holds all 16.
    if (ctl.count == (owner == VTW_ANY ? MOST : SHARE))
        vtw_del(ctl.entries.first());
    vtw_entry *entry = vtw_free.pop_front();
    if (entry)
        entry->owner = owner;
    return entry;
}

bool vtw_add(tcpcb *tp)
{
    const inpcb *inp = tp->t_inpcb;
    const socket *so = inp->inp_socket;
    vtw_entry *entry = vtw_alloc(class_for(int(tp->t_msl)));

    // The connection is untouched and remains the caller's to deal with.
    if (!entry)
        return false;
    entry->what = {.faddr = inp->inp_foreign_addr(),
                   .laddr = inp->inp_local_addr(),
                   .fport = inp->inp_fport,
                   .lport = inp->inp_lport,
                   .valid = true,
                   .reuse_addr = (so->so_options & SO_REUSEADDR) != 0,
                   .reuse_port = (so->so_options & SO_SHAREPORT) != 0,
                   .uid = so->so_uinfo->ui_uid,
                   .rcv_nxt = tp->rcv_nxt.number,
                   .snd_nxt = tp->snd_nxt.number,
                   .timestamps = tcp_timestamps(tp),
                   .ts_recent = tp->ts_recent.number,
                   .ts_timebase = tp->ts_timebase,
                   .entry = entry};
    start_wait(entry);
    // No hooks means that the callout is not running either, so both start together.
    if (!tcbtable.inpt_vestige) {
        tcbtable.inpt_vestige = &tcp_hooks;
        callout_schedule(&vtw_cs, hz / 5);
    }
    // Only now, as the record was filled from it. The caller must not use `tp` after true is
    // returned.
    tcp_close(tp);
    return true;
}

/* The peer is still there, so what it sends may be, too. */
static void vtw_restart(vtw_entry *entry) REQUIRES(softnet_lock)
{
    vtw_class_ctl &ctl = vtw_tcpv4[entry->owner];

    // To the back of the queue with a full wait, which keeps the oldest in front. The record stays
    // valid throughout.
    ctl.entries.remove(entry);
    ctl.count--;
    start_wait(entry);
}

disposition vtw_input(tcp_segment *seg, vestige_rec *record)
{
    const tcp_seq rcv_nxt(record->rcv_nxt);

    if (seg->is(TH_RST)) {
        // Only a reset with exactly the expected number ends the wait; any other is dropped
        // without an answer.
        if (seg->seq == rcv_nxt)
            vtw_del(record->entry);
        return DROP;
    }
    if (tcp_begins_another(*seg, rcv_nxt, tcp_seq(record->ts_recent))) {
        // Has to go before the segment is looked at again, or the lookup would find this record
        // once more.
        vtw_del(record->entry);
        return AGAIN;
    }
    tcp_trim_front(rcv_nxt, seg); /* which objects to resets alone */
    // What is left after the trimming is new data, which no program is there to read.
    if (seg->length > 0) {
        tcp_statinc(TCP_STAT_AFTER_CLOSE);
        return RESET;
    }
    // A plain segment in its place needs no answer. Others, such as a FIN sent again because the
    // last ACK was lost, get that ACK once more and start the wait anew.
    if (!seg->duplicate && seg->seq == rcv_nxt && !seg->is(TH_SYN))
        return DROP;
    vtw_restart(record->entry);
    option_list options;
    // Counts from the connection's own base, so the peer sees its clock go on: tcp_now 5000 with
    // base 4000 gives 1000.
    if (record->timestamps)
        options.add_timestamp(tcp_now - record->ts_timebase, record->ts_recent);
    tcp_respond(seg->m, {.seq = tcp_seq(record->snd_nxt), .ack = rcv_nxt, .flags = TH_ACK},
                options);
    return CONSUMED;
}
