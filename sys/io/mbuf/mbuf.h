/*
 * Packet buffers. An mbuf holds a piece of a packet, of a socket's data or of an address: the
 * `m_len` bytes at `m_data`. Pieces of one packet are chained through `m_next`, packets of one
 * queue through `m_nextpkt`. The first mbuf of a packet has a header for all of it (M_PKTHDR).
 *
 * The bytes are either in the mbuf itself or in storage outside (M_EXT): a cluster, lent pages, or
 * any block that comes with a way to free it. Several mbufs may share storage outside. The first
 * one embeds its description, the others point to that one with `m_ext_ref`, and it stays
 * allocated until the last of them is freed. What is shared or was mapped for reading only is
 * never written to; M_DATA_READONLY() tells.
 *
 * A chain belongs to one holder at a time, so nothing here takes a lock. All of it works up to
 * IPL_VM; only who says M_MAYSLEEP must be a thread that holds nothing others need.
 */
#pragma once

#include "abi/types.h"
#include "kern/base/assert.h"

struct ifnet;
struct vm_page;
template <class T>
struct pool_cache_of;

inline constexpr int msize = 256;
inline constexpr int MLEN = 216;          /* bytes of data inside an mbuf */
inline constexpr int MHLEN = 176;         /* and in one with a packet header */
inline constexpr int MCLBYTES = 2048;     /* in a cluster */
inline constexpr int MBLOCKBYTES = 8192;  /* in a block for long streams */
inline constexpr int MLARGEBYTES = 32768; /* and in one for those with large buffers */
inline constexpr int MINCLSIZE = 393;     /* so much is worth a cluster */
inline constexpr int M_COPYALL = -1;      /* a length: up to the end */
inline constexpr int M_EXT_MAXPAGES = 17;

/* How to get memory. Both may fail. */
enum : int {
    M_MAYSLEEP = 0, /* but not at the limit of clusters */
    M_NOSLEEP = 1,
};

/* `m_type` */
enum : short {
    MT_FREE = 0,
    MT_DATA = 1,
    MT_HEADER = 2,
    MT_SONAME = 3, /* an address */
    MT_SOOPTS = 4, /* the value of an option */
    MT_FTABLE = 5,
    MT_CONTROL = 6,
    MT_OOBDATA = 7,
};

/* `m_flags` */
enum : int {
    M_EXT = 0x1,    /* the data is outside */
    M_PKTHDR = 0x2, /* begins a packet */
    M_EOR = 0x4,    /* ends a record */
    M_PROTO1 = 0x8,
    M_AUTHIPHDR = 0x10,
    M_DECRYPTED = 0x20,
    M_LOOP = 0x40, /* sent to oneself */
    M_NONE = 0x80,
    M_BCAST = 0x100, /* came or goes as a broadcast on the link */
    M_MCAST = 0x200,
    M_CANFASTFWD = 0x400,
    M_ANYCAST6 = 0x800,
    M_LINK0 = 0x1000, /* for the link layer, up to M_LINK7 */
    M_LINK1 = 0x2000,
    M_LINK2 = 0x4000,
    M_LINK3 = 0x8000,
    M_LINK4 = 0x10000,
    M_LINK5 = 0x20000,
    M_LINK6 = 0x40000,
    M_LINK7 = 0x80000,
    M_VLANTAG = 0x100000, /* `vlan_tag` has one */

    /* What the storage outside is. */
    M_EXT_CLUSTER = 0x01000000,
    M_EXT_PAGES = 0x02000000,
    M_EXT_ROMAP = 0x04000000, /* mapped for reading only */
    M_EXT_RW = 0x08000000,
    M_EXT_KINDS = static_cast<int>(0xff000000),

    /* What goes with a packet header, and what with storage outside. */
    M_HDRCOPY_FLAGS = M_PKTHDR | M_EOR | M_AUTHIPHDR | M_DECRYPTED | M_LOOP | M_BCAST | M_MCAST |
                      M_CANFASTFWD | M_ANYCAST6 | M_LINK0 | M_LINK1 | M_LINK2 | M_VLANTAG,
    M_EXTSHARE_FLAGS = M_EXT | M_EXT_KINDS,
};
inline constexpr char M_BITS[] =
    "\20\1EXT\2PKTHDR\3EOR\4PROTO1\5AUTHIPHDR\6DECRYPTED\7LOOP\10NONE\11BCAST\12MCAST\13CANFASTFWD"
    "\14ANYCAST6\15LINK0\16LINK1\17LINK2\20LINK3\21LINK4\22LINK5\23LINK6\24LINK7\25VLANTAG"
    "\31EXT_CLUSTER\32EXT_PAGES\33EXT_ROMAP\34EXT_RW";
static_assert(M_HDRCOPY_FLAGS == 0x00107f76);

/* `csum_flags`: what an interface checked, or shall fill in. */
enum : int {
    M_CSUM_TCPv4 = 0x1,
    M_CSUM_UDPv4 = 0x2,
    M_CSUM_TCP_UDP_BAD = 0x4,
    M_CSUM_DATA = 0x8, /* the sum is in `csum_data` */
    M_CSUM_TCPv6 = 0x10,
    M_CSUM_UDPv6 = 0x20,
    M_CSUM_IPv4 = 0x40,
    M_CSUM_IPv4_BAD = 0x80,
    M_CSUM_TSOv4 = 0x100,
    M_CSUM_TSOv6 = 0x200,
    M_CSUM_NO_PSEUDOHDR = static_cast<int>(0x80000000),
};
inline constexpr char M_CSUM_BITS[] =
    "\20\1TCPv4\2UDPv4\3TCP_UDP_BAD\4DATA\5TCPv6\6UDPv6\7IPv4\10IPv4_BAD\11TSOv4\12TSOv6"
    "\40NO_PSEUDOHDR";

/* A note on a packet's header; `tag_len` bytes follow it. */
struct m_tag {
    m_tag *tag_link;
    std::uint16_t tag_type;
    std::uint16_t tag_len;
};

/* `tag_type` */
enum : int {
    PACKET_TAG_PASSED_ON = 11,    /* goes on from a packet to the error that it causes */
    PACKET_TAG_TUNNEL_DEPTH = 28, /* 32 bits: the tunnels that the packet went through */
    PACKET_TAG_SRCROUTE = 30,     /* the source route that it came by */
    PACKET_TAG_ETHERNET_SRC = 31, /* who sent the frame */
};

struct m_hdr {
    struct mbuf *m_next;
    struct mbuf *m_nextpkt;
    char *m_data;
    void *m_owner_rec; /* of a message with open files: the uidinfo of its sender */
    int m_len;
    int m_flags;
    std::uint64_t m_physaddr; /* of the mbuf itself */
    short m_type;
};

struct pkthdr {
    union {
        std::uint16_t index; /* 0: none */
        void *context;       /* for drivers */
    } rcvif;                 /* the interface that it came in through */
    m_tag *tags;
    int len; /* of all the data */
    int csum_flags;
    std::uint32_t csum_data;
    std::uint32_t segsz; /* of the segments that an interface shall make of it */
    std::uint16_t vlan_tag;
    std::uint16_t hdr_flags;
    int hdr_spare_int;
    void *hdr_spare_ptr0;
    void *hdr_spare_ptr1;
};

/* Frees the mbuf as well as its storage. */
using m_ext_free_t = void(struct mbuf *, void *buffer, std::size_t size, void *argument);

struct m_storage {
    volatile std::uint32_t ext_refcnt; /* the mbufs that use it */
    char *ext_buf;
    m_ext_free_t *ext_free; /* null: a cluster, or a block from kern_malloc() */
    void *ext_arg;
    std::uint32_t ext_size;
    vm_page *ext_pgs[M_EXT_MAXPAGES]; /* M_EXT_PAGES */
};

struct mbuf : m_hdr {
    union {
        char m_dat[MLEN];
        struct {
            pkthdr m_pkthdr;
            union {
                char m_pktdat[MHLEN];
                struct {
                    mbuf *m_ext_ref; /* who embeds the description; mostly the mbuf itself */
                    m_storage m_ext_storage; /* read it through m_ext() */
                };
            };
        };
    };

    m_storage &m_ext() const { return m_ext_ref->m_ext_storage; }
};
static_assert(sizeof(mbuf) == msize && offsetof(mbuf, m_pktdat) == msize - MHLEN);

/* The data as what it is: mtod<ip>(m)->ip_ttl. */
template <class T>
T *mtod(const mbuf *m)
{
    return reinterpret_cast<T *>(m->m_data);
}

template <class T>
T *m_tag_data(m_tag *tag)
{
    return reinterpret_cast<T *>(tag + 1);
}

inline bool MEXT_ISEMBEDDED(const mbuf *m)
{
    return m->m_ext_ref == m;
}

inline bool M_DATA_READONLY(const mbuf *m)
{
    return m->m_flags & M_EXT &&
           ((m->m_flags & (M_EXT_RW | M_EXT_ROMAP)) != M_EXT_RW || m->m_ext().ext_refcnt > 1);
}

/* The place for data, wherever it is. */
inline const char *M_BUFFER(const mbuf *m)
{
    return m->m_flags & M_EXT ? m->m_ext().ext_buf : m->m_flags & M_PKTHDR ? m->m_pktdat : m->m_dat;
}
inline int M_BUFFER_SIZE(const mbuf *m)
{
    return m->m_flags & M_EXT ? int(m->m_ext().ext_size) : m->m_flags & M_PKTHDR ? MHLEN : MLEN;
}

/* Room in front of the data and behind it that may be written to. */
inline int M_LEADINGSPACE(const mbuf *m)
{
    return M_DATA_READONLY(m) ? 0 : int(m->m_data - M_BUFFER(m));
}
inline int M_TRAILINGSPACE(const mbuf *m)
{
    return M_DATA_READONLY(m) ? 0 : int(M_BUFFER(m) + M_BUFFER_SIZE(m) - (m->m_data + m->m_len));
}

/* Storage for m_extadd(). */
struct m_outside {
    void *buffer;
    std::uint32_t size;
    int kind = M_EXT_RW;
    m_ext_free_t *free = nullptr; /* null: the block is from kern_malloc() */
    void *argument = nullptr;
};

extern "C" {
extern pool_cache_of<mbuf> *mb_cache;
extern int nmbclusters;  /* the limit of clusters */
extern int max_linkhdr;  /* the longest header of any link, */
extern int max_protohdr; /* of any protocol, */
extern int max_hdr;      /* and both together: room to leave in front of data */
extern int max_datalen;  /* what then fits into an mbuf with a packet header */
extern const char *const mbuftypes[8];

void mbinit();

mbuf *m_get(int how, int type);
mbuf *m_gethdr(int how, int type);           /* with an empty packet header */
mbuf *m_getcl(int how, int type, int flags); /* with a cluster; M_PKTHDR or 0 */
bool m_clget(mbuf *, int how);               /* add a cluster; M_EXT tells whether, too */
/* For the first of so many bytes: with a cluster if they are worth one and there is one. */
mbuf *m_getfor(int length, int how, int type);
void m_extadd(mbuf *, const m_outside &);              /* add storage */
bool m_extmalloc(mbuf *, std::uint32_t size, int how); /* add a block of that size */
bool m_extblock(mbuf *);                               /* add MBLOCKBYTES; never waits */
bool m_extlarge(mbuf *);                               /* add MLARGEBYTES; never waits */
mbuf *m_free(mbuf *);                                  /* gives the next one */
mbuf *m_freem(mbuf *);                                 /* a whole chain, or nothing. Gives null */
mbuf *m_add(mbuf *, mbuf *behind);                     /* one chain behind the other */
void mbstat_type_add(int type, int difference);

mbuf *m_last(mbuf *);
int m_length(const mbuf *);         /* of the whole chain, with a header or without */
void m_share(mbuf *to, mbuf *from); /* the storage that `from` has outside */

void m_move_pkthdr(mbuf *to, mbuf *from);
void m_copy_pkthdr(mbuf *to, const mbuf *from);
void m_remove_pkthdr(mbuf *);
void m_verify_packet(const mbuf *); /* panics, and says what is wrong */

m_tag *m_tag_get(int type, int length, int how);
void m_tag_free(m_tag *);
void m_tag_prepend(mbuf *, m_tag *);
void m_tag_unlink(mbuf *, m_tag *);
void m_tag_delete(mbuf *, m_tag *);
void m_tag_delete_chain(mbuf *);
m_tag *m_tag_find(const mbuf *, int type);
m_tag *m_tag_copy(const m_tag *);
int m_tag_copy_chain(mbuf *to, const mbuf *from); /* 1, or 0 and no tags */

/*
 * Chains. An offset counts from the start of the data. Lengths may be M_COPYALL in the first two,
 * in m_copyback() and in m_makewritable().
 *
 * Copies share storage outside, but for those of m_dup(). Null when there is no memory.
 */
mbuf *m_copym(mbuf *, int offset, int length, int how);
mbuf *m_dup(mbuf *, int offset, int length, int how);
mbuf *m_copypacket(mbuf *, int how);

void m_copydata(const mbuf *, int offset, int length, void *to);
/* Into the chain, which grows where it is too short. Nothing tells whether there was memory. */
void m_copyback(mbuf *, int offset, int length, const void *from);

/* Into a chain that may be shared. The new head, or null with the chain freed. */
mbuf *m_copyback_cow(mbuf *, int offset, int length, const void *from, int how);
int m_makewritable(mbuf **, int offset, int length, int how); /* ENOBUFS */

/*
 * So many bytes in one piece: at the head (m_pullup), at the head of a new mbuf with room in front
 * (m_copyup), or anywhere, in the mbuf that is returned, at `*at` or else at its start. Null with
 * the chain freed if that fails.
 */
mbuf *m_pullup(mbuf *, int length);
mbuf *m_copyup(mbuf *, int length, int room);
mbuf *m_pulldown(mbuf *, int offset, int length, int *at);
bool m_ensure_contig(mbuf **, int length); /* as m_pullup(), but the chain stays */

/* Cut behind `length` bytes. The rest, or null with the chain as it was. */
mbuf *m_split(mbuf *, int length, int how);
void m_adj(mbuf *, int length); /* take off the front, or, if negative, the end */
void m_cat(mbuf *, mbuf *behind);

/*
 * A new mbuf of up to MHLEN bytes in front; null with the chain freed. `m_pkthdr.len` is the
 * caller's to raise.
 */
mbuf *m_prepend(mbuf *, int length, int how);
void m_align(mbuf *, int length); /* an empty one: the data will end where the place ends */

int m_apply(mbuf *, int offset, int length, int (*)(void *argument, void *piece, unsigned length),
            void *argument);
mbuf *m_getptr(mbuf *, int offset, int *at);
mbuf *m_devget(char *buffer, int length, int trailer, ifnet *);
mbuf *m_defrag(mbuf *, int how); /* in few pieces; null with the packet as it was */
}

/*
 * Room for a header in front of a packet: in its first mbuf, or else in a new one, and aligned for
 * its widest field. Null with the packet freed: there is no memory.
 */
inline mbuf *m_add_header(mbuf *m, int length, unsigned alignment = 4)
{
    const auto start = reinterpret_cast<std::uintptr_t>(m->m_data - length);

    if (M_LEADINGSPACE(m) >= length && start % alignment == 0) {
        m->m_data -= length;
        m->m_len += length;
    } else if (!(m = m_prepend(m, length, M_NOSLEEP))) {
        return nullptr;
    }
    m->m_pkthdr.len += length;
    return m;
}
