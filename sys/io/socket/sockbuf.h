/*
 * Socket buffers: what a socket has received and nobody has read, and what it still has to send.
 *
 * A buffer is a queue of records, linked by `m_nextpkt` of their first packet buffers. Where
 * messages count, each is a record: the sender's address if the protocol tells it (MT_SONAME),
 * control messages (MT_CONTROL), then the data. A stream is one record that grows at its end.
 * After a packet buffer with M_EOR a new record begins.
 *
 * The lock of the socket guards all of it. It is not held while data is copied from or to a
 * program: then SB_LOCK keeps other readers (or writers) of the socket out. Protocols append to a
 * receive buffer at any time.
 *
 * A buffer is full by its bytes or by the memory that they take. The first limit is what the
 * buffer's user was charged for.
 */
#pragma once

#include "io/descriptor/select.h"
#include "io/mbuf/memory.h"
#include "kern/sync/condvar.h"

struct mbuf;
struct sockaddr;
struct socket;
struct uio;

enum : int {
    SB_LOCK = 0x1,       /* a thread reads or writes: see sblock() */
    SB_WAITING = 0x4,    /* a thread sleeps or polls. The next wake-up clears it */
    SB_SIGIO = 0x10,     /* the socket's owner wants signals */
    SB_CALLBACK = 0x20,  /* call `so_callback` */
    SB_UNINTR = 0x40,    /* signals do not end a sleep */
    SB_EVENTS = 0x100,   /* event queues watch */
    SB_AUTOGROW = 0x800, /* the protocol may make the buffer larger */

    SB_NOTIFYMASK = SB_WAITING | SB_SIGIO | SB_CALLBACK | SB_EVENTS,
};

extern "C" kmutex *softnet_lock; /* of most protocols, and all their sockets */

/*
 * In rules, the lock of a socket, and of a buffer's socket. All of them are one for the tool, since
 * sockets that know each other share theirs.
 */
struct sockbuf_contents;
kmutex *lock_of(const socket *) RETURNS_LOCK(softnet_lock);
kmutex *lock_of(const sockbuf_contents *) RETURNS_LOCK(softnet_lock);

/* What sorflush() takes out of a buffer in one piece. */
struct sockbuf_contents {
    unsigned long sb_cc GUARDED_BY(lock_of(this)); /* bytes, with addresses and control messages */
    unsigned long sb_highwater GUARDED_BY(lock_of(this));
    unsigned long sb_storage GUARDED_BY(lock_of(this)); /* memory */
    unsigned long sb_storagemax GUARDED_BY(lock_of(this));
    /* So many bytes satisfy a reader, so much room a writer. */
    unsigned long sb_lowwater GUARDED_BY(lock_of(this));
    mbuf *sb_mb GUARDED_BY(lock_of(this));     /* the first record */
    mbuf *sb_mbtail GUARDED_BY(lock_of(this)); /* the last packet buffer of the last record */
    mbuf *sb_lastrecord GUARDED_BY(lock_of(this));
    int sb_flags GUARDED_BY(lock_of(this));
    int sb_waitticks GUARDED_BY(lock_of(this));  /* how long to sleep; 0: for ever */
    unsigned sb_drops GUARDED_BY(lock_of(this)); /* records that found no room */
};

struct sockbuf : sockbuf_contents {
    selinfo sb_selrec GUARDED_BY(lock_of(this));
    socket *sb_so;
    kcondvar sb_cv; /* for data, or for room */
    /*
     * Of a sender whose data goes straight to its peer: the buffer that it waits in. It takes
     * room here, too. Null: the data waits here. The two sockets share a lock.
     */
    const sockbuf *sb_peer GUARDED_BY(lock_of(this));
    /* And what a thread that waits for room has still to send, in its program's memory. */
    uio *sb_unsent GUARDED_BY(lock_of(this));
};

extern "C" {
extern unsigned long sb_max;     /* of `sb_storagemax` */
extern unsigned long sb_max_adj; /* of `sb_highwater`: the bytes that fit in there */
int sb_max_set(unsigned long);   /* EINVAL */

/* Hand data over, which the buffer owns then: to the last record, unless that has ended. */
void sbappend(sockbuf *sb, mbuf *) REQUIRES(lock_of(sb));
/* The same for a stream, whose only record never ends. */
void sbappendstream(sockbuf *sb, mbuf *) REQUIRES(lock_of(sb));
void sbappendrecord(sockbuf *sb, mbuf *) REQUIRES(lock_of(sb));
/* A record as it is, control messages and all. */
void sbappendwhole(sockbuf *sb, mbuf *) REQUIRES(lock_of(sb));
/* Before all records but other urgent ones. */
void sbinsertoob(sockbuf *sb, mbuf *) REQUIRES(lock_of(sb));
void sbcompress(sockbuf *sb, mbuf *, mbuf *after) REQUIRES(lock_of(sb));

/*
 * Records with an address or control messages, either of which may need memory. 0: there is no
 * room, and all of it still is the caller's.
 */
int sbappendaddr(sockbuf *sb, const sockaddr *, mbuf *packet, mbuf *control) REQUIRES(lock_of(sb));
int sbappendcontrol(sockbuf *sb, mbuf *data, mbuf *control) REQUIRES(lock_of(sb));
/* Many packets from one address. Asks for no room. 1, or ENOBUFS: they are the caller's. */
int sbappendaddrchain(sockbuf *sb, const sockaddr *, mbuf *packets, int priority)
    REQUIRES(lock_of(sb));

void sbdrop(sockbuf *sb, int length) REQUIRES(lock_of(sb)); /* from the front */
void sbdroprecord(sockbuf *sb) REQUIRES(lock_of(sb));
void sbflush(sockbuf *sb) REQUIRES(lock_of(sb));

/* Limits. What the owner may have in all buffers has one, too. */
int sbreserve(sockbuf *sb, unsigned long size, socket *) REQUIRES(lock_of(sb)); /* 0: refused */
void sbrelease(sockbuf *sb, socket *) REQUIRES(lock_of(sb));
/* ENOBUFS. */
int soreserve(socket *so, unsigned long send, unsigned long receive) REQUIRES(lock_of(so));
/* The usual sizes, or the most that there may be now; nothing for a socket that has buffers. */
int soreserve_initial(socket *so, unsigned long send, unsigned long receive) REQUIRES(lock_of(so));

/* Control messages to receivers. Null: no memory. */
mbuf *sbcreatecontrol(const void *data, int size, int type, int level);
mbuf *sbcreatecontrol1(void **data, int size, int type, int level, int how); /* to be filled */
/* The time, if the options ask for it. Returns where the next message goes. */
mbuf **sbsavetimestamp(int so_options, mbuf **);

/*
 * Sleep until somebody calls sowakeup(). EWOULDBLOCK, EINTR, ERESTART. The socket may have got
 * another lock meanwhile, which is held then.
 */
int sbwait(sockbuf *sb) LETS_GO(lock_of(sb));
int sblock_contended(sockbuf *sb, int how) LETS_GO(lock_of(sb)); /* see sblock() */

/*
 * Something changed: wake threads, tell event queues, the owner and the callback. The code is
 * POLL_IN, POLL_OUT or POLL_HUP.
 */
void sowakeup(socket *so, sockbuf *, int code) REQUIRES(lock_of(so));
void soroverflow(socket *so) REQUIRES(lock_of(so)); /* a record found no room */
}

inline bool sbwantsnotify(const sockbuf *sb) REQUIRES(lock_of(sb))
{
    return (sb->sb_flags & SB_NOTIFYMASK) != 0;
}

/* Where the data waits, and whose user is charged for it. */
inline const sockbuf *sbholder(const sockbuf *sb) REQUIRES(lock_of(sb))
{
    return sb->sb_peer ? sb->sb_peer : sb;
}

/* Room for data. */
inline long sbfreespace(const sockbuf *sb) REQUIRES(lock_of(sb))
{
    const sockbuf *holder = sbholder(sb);

    if (holder->sb_cc >= sb->sb_highwater || holder->sb_storage >= sb->sb_storagemax)
        return 0;
    const unsigned long bytes = sb->sb_highwater - holder->sb_cc;
    const unsigned long memory = sb->sb_storagemax - holder->sb_storage;
    return bytes < memory ? bytes : memory;
}

extern "C" {
/* The socket's user has too much in buffers: see `limits.cc`. */
bool so_takes_too_much(const socket *);
long sbroom_of_little(const sockbuf *sb) REQUIRES(lock_of(sb));
}

/* Room for what a program writes: little, while the user who has it then takes too much. */
inline long sbroom(const sockbuf *sb) REQUIRES(lock_of(sb))
{
    return m_have_much() && so_takes_too_much(sbholder(sb)->sb_so) ? sbroom_of_little(sb)
                                                                   : sbfreespace(sb);
}

/* A whole record may need more than the little. There is that, until packets have all they may. */
inline bool sbtakes_record(const sockbuf *sb, long length) REQUIRES(lock_of(sb))
{
    const long room = sbroom(sb);
    return length <= room || (room > 0 && length <= sbfreespace(sb) && m_left() > 0);
}
