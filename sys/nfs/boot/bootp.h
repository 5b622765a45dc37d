/*
 * The messages of BOOTP, RFC 951, with the options of RFC 1048. Requests and replies are alike.
 */
#pragma once

#include "abi/in.h"

struct mbuf;
struct nfs_bootinfo;

inline constexpr std::uint8_t BOOTP_MAGIC[4] = {99, 130, 83, 99};

enum : std::uint8_t {
    BOOTP_REQUEST = 1,
    BOOTP_REPLY = 2,

    /* Kinds of links */
    BOOTP_ETHERNET = 1,
    BOOTP_IEEE802 = 6,

    /* Options */
    BOOTP_PAD = 0,
    BOOTP_SUBNET_MASK = 1,
    BOOTP_ROUTERS = 3,
    BOOTP_HOST_NAME = 12,
    BOOTP_DOMAIN_NAME = 15,
    BOOTP_SWAP_SERVER = 16,
    BOOTP_ROOT_PATH = 17,
    BOOTP_INTERFACE_MTU = 26,
    BOOTP_END = 255,
};

struct bootp_message {
    std::uint8_t op;
    std::uint8_t htype;
    std::uint8_t hlen;
    std::uint8_t hops;
    be32 xid;
    be16 secs;
    be16 flags;
    in_addr ciaddr;
    in_addr yiaddr; /* the client's */
    in_addr siaddr; /* the next server's */
    in_addr giaddr;
    std::uint8_t chaddr[16];
    char sname[64];
    char file[128];
    std::uint8_t magic[4];
    std::uint8_t options[252];
};
static_assert(sizeof(bootp_message) == 492 && offsetof(bootp_message, options) == 240);

/* What a request waits for, and the reply. */
struct bootp_exchange {
    std::uint32_t xid;
    std::uint8_t link_address_length;
    const char *link_address;
    int length; /* of the reply */
    bootp_message reply;
};

extern "C" {
/* Keeps a datagram in the exchange if it is the reply, and makes sense: 0. */
int bootpcheck(mbuf **datagram, void *exchange);
}

/* What the reply says. False: it does not name a root directory, or by too long a name. */
bool bootp_take_reply(const bootp_exchange &, nfs_bootinfo *);
