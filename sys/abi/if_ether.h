/* Ethernet frames, and what programs ask of Ethernet interfaces. */
#pragma once

#include "abi/if.h"
#include "lib/libkern/byteorder.h"

inline constexpr int ETHER_ADDR_LEN = 6;
inline constexpr int ETHER_CRC_LEN = 4; /* the check sequence, which follows a frame on the wire */
inline constexpr int ETHERMTU = 1500;
inline constexpr int ETHERMTU_JUMBO = 9000;
inline constexpr int ETHERMIN = 46;
/* Up to here, the type is the length of the data. */
inline constexpr int ETHERTYPE_LAST_LENGTH = 1514;

enum : std::uint16_t {
    ETHERTYPE_IP = 0x0800,
    ETHERTYPE_ARP = 0x0806,
    ETHERTYPE_TRAIL = 0x1000, /* means IPv4 where ARP asks for it */
    ETHERTYPE_REVARP = 0x8035,
    ETHERTYPE_VLAN = 0x8100,
    ETHERTYPE_SLOWPROTOCOLS = 0x8809,
    ETHERTYPE_MPLS = 0x8847,
    ETHERTYPE_PPPOE = 0x8864,
    ETHERTYPE_QINQ = 0x88a8,
};

struct ether_header {
    std::uint8_t ether_dhost[ETHER_ADDR_LEN];
    std::uint8_t ether_shost[ETHER_ADDR_LEN];
    be16 ether_type;
};
static_assert(sizeof(ether_header) == 14);

struct ether_vlan_header {
    std::uint8_t evl_dhost[ETHER_ADDR_LEN];
    std::uint8_t evl_shost[ETHER_ADDR_LEN];
    be16 evl_encap_proto; /* ETHERTYPE_VLAN */
    be16 evl_tag;         /* the number of the VLAN in the low 12 bits, above it the priority */
    be16 evl_proto;
};
static_assert(sizeof(ether_vlan_header) == 18);

inline constexpr int ETHER_VLAN_ENCAP_LEN = sizeof(ether_vlan_header) - sizeof(ether_header);

/* IFIOC_GETETHERCAPS, IFIOC_SETETHERCAPS */
struct eccapreq {
    char eccr_name[IFNAMSIZ];
    std::int32_t eccr_capabilities;
    std::int32_t eccr_capenable;
};
static_assert(sizeof(eccapreq) == 24);

enum : int {
    ETHERCAP_VLAN_MTU = 0x1,       /* frames may be longer by the tag of a VLAN */
    ETHERCAP_VLAN_HWTAGGING = 0x2, /* the hardware puts tags in and takes them out */
    ETHERCAP_JUMBO_MTU = 0x4,
};

/* The setting net.ether.multicast.INDEX: an array of the ranges that an interface receives. */
struct ether_multi_sysctl {
    std::uint32_t enm_refcount;
    std::uint8_t enm_addrlo[ETHER_ADDR_LEN];
    std::uint8_t enm_addrhi[ETHER_ADDR_LEN];
};
static_assert(sizeof(ether_multi_sysctl) == 16);
