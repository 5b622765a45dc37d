/*
 * Raw sockets whose messages go to every socket of a protocol, as those about routes do. Each has
 * a control block, which begins the protocol's own, on a list of the protocol.
 *
 * All of it is used with `softnet_lock` held, which is the lock of these sockets.
 */
#pragma once

#include "kern/base/annotations.h"
#include "lib/libkern/list.h"
#include <cstdint>

struct lwp;
struct mbuf;
struct rawcb;
struct sockaddr;
struct socket;

struct sockproto {
    std::uint16_t sp_family;
    std::uint16_t sp_protocol; /* 0: all of them */
};

struct rawcb {
    list_link<rawcb> rcb_list;
    socket *rcb_socket;
    const sockaddr *rcb_faddr; /* hears only from there; null: from everywhere */
    const sockaddr *rcb_laddr; /* hears only what goes there; null: everything */
    sockproto rcb_proto;
    int (*rcb_filter)(mbuf *, const sockproto *, rawcb *); /* 0: deliver. Or null */
    std::size_t rcb_size;                                  /* of the whole block */
};

using rawcb_list = list<rawcb, &rawcb::rcb_list>;

extern "C" {
/* The protocol has allocated the block and given it to the socket. */
int raw_attach(socket *, int protocol, rawcb_list *) ASSERTS_HELD(softnet_lock);
/* Frees the block, and the socket if nobody else has it. */
void raw_detach(socket *) LETS_GO(softnet_lock);
void raw_disconnect(rawcb *) LETS_GO(softnet_lock);

/* To all sockets that want it. */
void raw_input(mbuf *, const sockproto *, const sockaddr *source, const sockaddr *destination,
               const rawcb_list *) REQUIRES(softnet_lock);
/* Checks what a program sends, and hands it to the protocol's function. */
int raw_send(socket *, mbuf *, const sockaddr *, mbuf *control, lwp *,
             int (*output)(mbuf *, socket *)) LETS_GO(softnet_lock);

void raw_setsockaddr(const rawcb *, sockaddr *);
void raw_setpeeraddr(const rawcb *, sockaddr *);
void *raw_ctlinput(int, const sockaddr *, void *);
}
