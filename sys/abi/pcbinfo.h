/* Sockets of a protocol as its `pcblist` in the tree of settings lists them. */
#pragma once

#include "abi/socket.h"

/* Addresses in the kernel are hashed for who may not see them. */
struct pcbinfo {
    std::uint64_t pi_pcb;  /* the protocol's part of the socket */
    std::uint64_t pi_ppcb; /* what a protocol above that one has */
    std::uint64_t pi_socket;
    std::int32_t pi_family;
    std::int32_t pi_type;
    std::int32_t pi_protocol;
    std::int32_t pi_pflags;
    std::int32_t pi_sostate;
    std::int32_t pi_prstate;
    std::int32_t pi_tstate; /* TCP */
    std::int32_t pi_tflags;
    std::uint64_t pi_rcvq; /* bytes that wait */
    std::uint64_t pi_sndq;
    union {
        sockaddr pi_src;
        char pi_src_room[264];
    };
    union {
        sockaddr pi_dst;
        char pi_dst_room[264];
    };

    /* Local sockets only. */
    std::uint64_t pi_inode;
    std::uint64_t pi_vnode;
    std::uint64_t pi_conn;
    std::uint64_t pi_refs;
    std::uint64_t pi_nextref;
};
static_assert(sizeof(pcbinfo) == 640);
