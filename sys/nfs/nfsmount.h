/*
 * A mounted directory of an NFS server.
 *
 * `nm_lock` guards the queue of buffers, the counters of waiting threads and all changes of
 * `nm_state`; `nfs_reqq_lock` guards what is known of the server's speed. Who writes or commits
 * data reads `nm_verflock`; who clears what was known of the server's memory writes it. Lock order:
 * `nm_verflock`, a node's `n_commitlock`, the lock of its pages.
 */
#pragma once

#include "abi/nfs.h"
#include "kern/base/annotations.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "kern/sync/rwlock.h"
#include "kern/time/timer/ratecheck.h"
#include "uvm/pager/buf.h"
#include "vfs/mount/mount.h"

struct io_stats;
struct mbuf;
struct socket;

/* `nm_state` */
enum : int {
    NMS_HAVEVERF = 0x1,   /* `nm_verifier` is one */
    NMS_FSINFODONE = 0x4, /* the server was asked for its limits */
    NMS_UNMOUNTING = 0x20,
    NMS_SENDLOCK = 0x100,
    NMS_RECVLOCK = 0x400,
    NMS_SWAPCOOKIE = 0x4000, /* the halves of its directory cookies are exchanged */
    NMS_STALEVERF = 0x8000,  /* it restarted, and may have lost data */
    NMS_WCCOFF = 0x10000,    /* it tells nonsense of changes */
    NMS_FORCEGONE = 0x20000, /* unmounted by force: nobody waits for long */
    NMS_GIVENUP = 0x40000,   /* and the server was silent for so long: calls fail at once */
    NMS_SUSPENDED = 0x80000, /* until it resumes, nothing else can be suspended, or unmounted */
    NMS_PUTOFF = 0x100000,   /* others wait, and the server is silent: calls end until it resumes */
};

/* Procedures take different times; see nfs_proct. */
inline constexpr int NFS_RTT_CLASSES = 4;

struct nfsmnt {
    kmutex nm_lock;
    kcondvar nm_recvwait;
    kcondvar nm_sendwait;
    int nm_flag; /* NFSMNT_ ones */
    mount *nm_vfsmount;
    int nm_maxgroups; /* of a caller that the server is told */
    vnode *nm_rootvp;

    /* The connection, see nfs/rpc/transport.h. */
    socket *nm_sock;
    int nm_socktype;
    int nm_sockproto;
    int nm_protoflags; /* PR_ ones */
    mbuf *nm_srvaddr;
    unsigned nm_settings; /* another number: what a socket is made for has changed */
    time_t nm_connected;  /* when it was the last time; 0: not yet */
    time_t nm_heard;      /* since when the server is silent, if it is */
    message_limit nm_complaints;

    /* Times are in runs of the retransmit timer, windows in 256ths of a request. */
    int nm_timeout;
    int nm_maxtries;
    int nm_rttavg[NFS_RTT_CLASSES]; /* 8 times the round trip, */
    int nm_rttdev[NFS_RTT_CLASSES]; /* 4 times how much it varies */
    int nm_inflight;
    int nm_window;
    int nm_backoff; /* time-outs in a row */
    int nm_deadafter;

    int nm_readsize;
    int nm_writesize;
    int nm_dirsize;
    int nm_rablocks;
    krwlock nm_verflock;
    std::uint8_t nm_verifier[8] GUARDED_BY(nm_lock); /* another one: the server restarted */
    /* After each it may have lost data. */
    unsigned nm_restarts WRITES_GUARDED_BY(nm_verflock);

    tailq<buf, &buf::b_freelink> nm_bufq GUARDED_BY(nm_lock);
    int nm_bufqlen GUARDED_BY(nm_lock);
    kcondvar nm_queuewait;
    int nm_bufqiods GUARDED_BY(nm_lock); /* threads that serve the queue */

    std::uint64_t nm_maxfilesize;
    int nm_state;
    int nm_rcvwaiters GUARDED_BY(nm_lock); /* threads in the socket */
    kcondvar nm_discwait;
    std::uint32_t nm_wccofftime;
    io_stats *nm_iostat;

    bool version3() const { return nm_flag & NFSMNT_VERS3; }
    const char *from_name() const { return nm_vfsmount->mnt_stat.f_mntfromname; }
};

inline nfsmnt *VFSTONFS(const mount *mp)
{
    return static_cast<nfsmnt *>(mp->mnt_data);
}
