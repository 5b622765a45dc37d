/*
 * Packet buffers. An mbuf holds a piece of a packet, of a socket's data or of an address: the
 * `m_len` bytes at `m_data`. Pieces of one packet are chained through `m_next`, packets of one
 * queue through `m_nextpkt`. The first mbuf of a packet has a header for all of it.
 */
#pragma once

#include <cstddef>
#include <cstdint>

struct m_tag;

inline constexpr std::size_t msize = 256;
inline constexpr std::size_t MLEN = 216;  /* bytes of data inside an mbuf */
inline constexpr std::size_t MHLEN = 176; /* and in one with a packet header */

struct m_hdr {
    struct mbuf *m_next;
    struct mbuf *m_nextpkt;
    char *m_data;
    void *m_owner_rec;
    int m_len;
    int m_flags;
    std::uint64_t m_physaddr; /* of the mbuf itself */
    short m_type;
};

struct pkthdr {
    union {
        std::uint16_t index; /* 0: none */
        void *context;
    } rcvif; /* the interface that it came in through */
    m_tag *tags;
    int len; /* of all the data */
    int csum_flags;
    std::uint32_t csum_data;
    std::uint32_t segsz;
    std::uint16_t vlan_tag;
    std::uint16_t hdr_flags;
    int hdr_spare_int;
    void *hdr_spare_ptr0;
    void *hdr_spare_ptr1;
};

struct mbuf : m_hdr {
    union {
        char m_dat[MLEN];
        struct {
            pkthdr m_pkthdr;
            char m_pktdat[MHLEN];
        };
    };
};
static_assert(sizeof(mbuf) == msize);

/* `m_flags` */
enum : int {
    M_EXT = 0x1,    /* the data is not in the mbuf itself */
    M_PKTHDR = 0x2, /* begins a packet */
};

extern "C" {
void m_copydata(mbuf *, int offset, int length, void *to);
void m_copyback(mbuf *, int offset, int length, const void *from);
}
