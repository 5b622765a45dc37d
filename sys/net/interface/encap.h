/*
 * Packets inside packets: tunnels tell here which of them they want, either those between two
 * addresses, or those for which a function of theirs answers with the highest number. What nobody
 * wants goes to raw sockets.
 *
 * Lookups take no lock. Whoever changes the table holds the encapsulation lock, which may be held
 * while sleeping.
 */
#pragma once

#include "kern/base/annotations.h"

struct encaptab;
struct mbuf;
struct sockaddr;

struct encapsw {
    void (*en_input)(mbuf *, int offset, int protocol, void *argument); /* takes the packet */
};

/* How much the packet is wanted; not at all: 0 or less. An exact pair of addresses counts 32. */
using encap_priority_t = int(mbuf *, int offset, int protocol, void *argument);

LOCK_KIND(encap_table); /* in rules, the encapsulation lock */

extern "C" {
void encapinit();
void encap_init(); /* the same for each protocol that has encap4_input() */

int encap_lock_enter() TRY_ACQUIRES(0, encap_table); /* EINTR, ERESTART */
void encap_lock_exit() RELEASES(encap_table);
bool encap_lock_held() ASSERTS_HELD(encap_table);

/* A protocol below 0 stands for all. Null: no such family. */
encaptab *encap_attach_func(int family, int protocol, encap_priority_t *, const encapsw *,
                            void *argument) REQUIRES(encap_table);
encaptab *encap_attach_addr(int family, int protocol, const sockaddr *local, const sockaddr *remote,
                            encap_priority_t *, const encapsw *, void *argument)
    REQUIRES(encap_table);
/* Waits for packets that are on their way. ENOENT. */
int encap_detach(encaptab *) REQUIRES(encap_table);

void encap4_input(mbuf *, int offset, int protocol) REQUIRES(softnet_lock);
}
