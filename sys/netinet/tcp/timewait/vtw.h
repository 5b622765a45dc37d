/*
 * Connections that are over, and whose programs have closed their sockets, only wait for their last
 * segments to die out. If `tcp4_vtw_enable` says so, a short record does that for them: it keeps
 * others from using the same ports, and answers a peer who has not heard the last word.
 *
 * Records live for twice as long as a segment may. There are few of them, so near connections,
 * which take a shorter time, do not crowd out far ones: each class has its share, and the oldest
 * makes room for a new one.
 */
#pragma once

#include "kern/base/annotations.h"
#include "netinet/tcp/input/segment.h"

extern "C" {
extern int tcp4_vtw_enable; /* bit 0 */
extern int tcp_vtw_entries;

void vtw_earlyinit();

/* In place of the connection, which is gone afterwards. False: it has to wait itself. */
bool vtw_add(tcpcb *) LETS_GO(softnet_lock);

/* A segment for one of these. */
disposition vtw_input(tcp_segment *, vestige_rec *) REQUIRES(softnet_lock);
}
