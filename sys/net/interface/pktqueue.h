/*
 * Queues of received packets, from the link layer to a protocol: `ip_pktq`, `arp_pktq`.
 *
 * Each CPU has a bounded queue, which anybody fills without a lock or waiting, and a soft interrupt
 * of the protocol's that empties it. A hash of the packet chooses the CPU, so that the packets of
 * one connection stay in order.
 */
#pragma once

#include "kern/sysctl/sysctl.h"
#include <cstdint>

struct mbuf;
struct percpu;
struct pktqueue;

using pktq_rps_hash_func = std::uint32_t(const mbuf *);

extern "C" {
/* `handler` runs as a soft interrupt and calls pktq_dequeue() until there is nothing left. */
pktqueue *pktq_create(unsigned maximum_length, void (*handler)(void *), void *argument);
void pktq_destroy(pktqueue *); /* must be empty */

/* Not to be preempted here. False: the queue is full, and the packet stays the caller's. */
bool pktq_enqueue(pktqueue *, mbuf *, unsigned hash);
mbuf *pktq_dequeue(pktqueue *);

/* These sleep. The first two return when the packets that were queued have been taken. */
void pktq_barrier(pktqueue *);
void pktq_ifdetach(); /* of all queues */
void pktq_flush(pktqueue *);
int pktq_set_maxlen(pktqueue *, unsigned length); /* EINVAL */

/* Which CPU gets a packet is a setting: a variable with one of these functions. */
extern pktq_rps_hash_func *const pktq_rps_hash_default;
std::uint32_t pktq_rps_hash(pktq_rps_hash_func *const *, const mbuf *);
sysctl_handler sysctl_pktq_rps_hash_handler; /* by name; the node's data is the variable */

/* Below `parent`, the node "ifq" with the queue's length, limit and drops. */
void pktq_sysctl_setup(pktqueue *, sysctllog **, const sysctlnode *parent, int number);
}
