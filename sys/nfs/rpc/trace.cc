/* The last round trips, for who looks for the reason of a slow server with the debugger. */
#include "kern/time/clock/timecounter.h"
#include "nfs/rpc/transport.h"

struct round_trip {
    int procedure;
    int ticks; /* or `untimed` */
    int timeout;
    int inflight;
    int window;
    int average;
    int deviation;
    fsid_t mount;
    std::int32_t seconds;
    std::int32_t microseconds;
};

// Stands in `ticks` for a request without RQ_TIMED. count_datagram() takes that flag from one that
// is sent again, as its reply may answer either copy.
static constexpr int untimed = 1000000;

static constexpr int round_trips_kept = 128;

struct round_trips {
    int next;
    round_trip last[round_trips_kept];
};

constinit int nfsrtton = 0;
static constinit round_trips nfsrtt = {};

// A ring: `next` is the slot to fill, so the newest entry is the one before it, and with `next` at
// 0 that is 127.
void nfs_trace(const nfsrpcreq *req)
{
    const nfsmnt *nmp = req->r_nmp;
    const int rtt_class = nfs_proct[req->r_proc];
    timeval now;

    microtime(&now);
    // `average` is recorded as it is kept, at 8 times the ticks, and `deviation` at 4 times. Class
    // 0 has no slot in either array.
    nfsrtt.last[nfsrtt.next] = {
        .procedure = req->r_proc,
        .ticks = req->r_state & RQ_TIMED ? req->r_ticks : untimed,
        .timeout = nfs_timeout_of(nmp, req->r_proc),
        .inflight = nmp->nm_inflight,
        .window = nmp->nm_window,
        .average = rtt_class ? nmp->nm_rttavg[rtt_class - 1] : 0,
        .deviation = rtt_class ? nmp->nm_rttdev[rtt_class - 1] : 0,
        .mount = nmp->nm_vfsmount->mnt_stat.f_fsidx,
        .seconds = std::int32_t(now.tv_sec),
        .microseconds = std::int32_t(now.tv_usec),
    };
    nfsrtt.next = (nfsrtt.next + 1) % round_trips_kept;
}
