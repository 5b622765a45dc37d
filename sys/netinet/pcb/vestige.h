/*
 * What is left of a TCP connection that only waits for its last segments to die out. It has no
 * control block any more, but its addresses and ports are still taken. TCP keeps these remains and
 * lends the table of control blocks the means to look for them.
 */
#pragma once

#include "abi/in.h"

struct vtw_entry;

/* One of them, as an answer. */
struct vestige_rec {
    in_addr faddr;
    in_addr laddr;
    aligned_be16 fport;
    aligned_be16 lport;
    bool valid; /* false: there is none */
    bool reuse_addr;
    bool reuse_port;
    std::uint32_t uid; /* the owner's */
    std::uint32_t rcv_nxt;
    std::uint32_t snd_nxt;
    bool timestamps; /* both sides send them: */
    std::uint32_t ts_recent;
    std::uint32_t ts_timebase;
    vtw_entry *entry;
};

struct vestige_ops {
    /* All that have a local port, one after the other. */
    void *(*init_ports)(in_addr laddr, std::uint16_t lport, bool wild);
    bool (*next_port)(void *iterator, vestige_rec *);

    bool (*lookup)(in_addr faddr, std::uint16_t fport, in_addr laddr, std::uint16_t lport,
                   vestige_rec *);
};
