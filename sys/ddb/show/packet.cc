/*
 * Prints mbufs for the debugger, both as records in memory and as the packets they carry.
 * m_print() shows the fields of one mbuf or of a chain and can then pass the first one to
 * m_examine(), which wraps it in a packet_view at offset 0 and picks the parser for the address
 * family. The parsers fetch their headers through the view's read() and peek(), which join bytes
 * across mbuf borders, and leave what they don't decode to dump(). Flag names are built in one
 * static buffer, which holds one result at a time.
 */
#include "ddb/show/packet.h"
#include "abi/socket.h"
#include "ddb/show/packet_view.h"
#include "io/mbuf/mbuf.h"
#include "kern/base/vm_param.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/snprintb.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"

/* The system stands still meanwhile. */
static constinit char text[512];

// The result lies in the shared buffer and lasts until the next call, so one print() may take only
// one such string. print_mbuf() keeps to that by printing its two flag words in separate calls.
static const char *names_of(const char *description, int flags)
{
    snprintb(text, sizeof(text), description, unsigned(flags));
    return text;
}

static void print_bytes(const mbuf *m, void (*print)(const char *, ...))
{
    print("  data:");
    // A new row starts at 0, 16, 32 and so on. The cast to an unsigned byte makes 0xff print as
    // ff; a negative char would be widened to ffffffff.
    for (int i = 0; i < m->m_len; i++)
        print(i % 16 == 0 ? "\n %02x" : " %02x", std::uint8_t(m->m_data[i]));
    print("\n");
}

static void print_storage(const mbuf *m, void (*print)(const char *, ...))
{
    const m_storage &ext = m->m_ext();
    print("  ext_refcnt=%u, ext_buf=%p, ext_size=%zd, ext_free=%p, ext_arg=%p\n", ext.ext_refcnt,
          ext.ext_buf, std::size_t{ext.ext_size}, ext.ext_free, ext.ext_arg);
    if (!(m->m_flags & M_EXT_PAGES))
        return;
    const auto start = reinterpret_cast<vaddr_t>(ext.ext_buf);
    // Counts the pages that the buffer touches, not its size in pages. With pages of 4096 bytes, a
    // start of 0x1f00 and a size of 0x200 end at 0x2100, rounded up to 0x3000: 3 - 1 = 2 pages.
    const unsigned pages = round_page(start + ext.ext_size) / PAGE_SIZE - start / PAGE_SIZE;
    print("  pages:");
    // The limit keeps the loop inside ext_pgs even if a damaged ext_size gives a huge count.
    for (unsigned i = 0; i < min(pages, unsigned{M_EXT_MAXPAGES}); i++)
        print(" %p", ext.ext_pgs[i]);
    print("\n");
}

static void print_mbuf(const mbuf *m, int number, bool with_data, void (*print)(const char *, ...))
{
    print("MBUF(%d) %p\n", number, m);
    print("  data=%p, len=%d, type=%d, flags=%s\n", m->m_data, m->m_len, m->m_type,
          names_of(M_BITS, m->m_flags));
    if (with_data)
        print_bytes(m, print);
    print("  owner=%p, next=%p, nextpkt=%p\n", m->m_owner_rec, m->m_next, m->m_nextpkt);
    print("  leadingspace=%u, trailingspace=%u, readonly=%u\n", M_LEADINGSPACE(m),
          M_TRAILINGSPACE(m), M_DATA_READONLY(m));
    if (m->m_flags & M_PKTHDR)
        print("  pktlen=%d, rcvif=%p, csum_flags=%s, csum_data=0x%x, segsz=%u\n", m->m_pkthdr.len,
              if_byindex(m->m_pkthdr.rcvif.index), names_of(M_CSUM_BITS, m->m_pkthdr.csum_flags),
              m->m_pkthdr.csum_data, m->m_pkthdr.segsz);
    if (m->m_flags & M_EXT)
        print_storage(m, print);
}

void m_print(const mbuf *first, const char *modifier, void (*print)(const char *, ...))
{
    const bool chain = strchr(modifier, 'c');
    int number = 0;
    // Without c the second condition fails as soon as m has moved on, so just the first mbuf is
    // shown. A null first prints nothing.
    for (const mbuf *m = first; m && (chain || m == first); m = m->m_next)
        print_mbuf(m, number++, strchr(modifier, 'd'), print);
    // The same modifier goes on, but there c has the other sense: "cv" lists the whole chain, yet
    // decodes only what the first mbuf holds.
    if (strchr(modifier, 'v'))
        m_examine(first, AF_ETHER, modifier, print);
}

// Negative once the offset is past the end: 20 bytes and an offset of 34 give -14. read() then
// reports the packet as too short, and dump() prints nothing.
int packet_view::left() const
{
    return (first_only ? packet->m_len : m_length(packet)) - offset;
}

// Copies length bytes from position at, counted from the start of the packet. With mbufs of 14 and
// 40 bytes, position 20 is byte 6 of the second one. On false, part of the target may already be
// written. It doesn't look at first_only; read() and dump() ask left() before they call it.
bool packet_view::peek(int at, int length, void *to) const
{
    const mbuf *m = packet;
    for (; m && at >= m->m_len; m = m->m_next)
        at -= m->m_len;
    // Only the first mbuf is entered in its middle; at is 0 for those that follow. An empty mbuf
    // adds a count of 0 and is passed over.
    for (auto *bytes = static_cast<char *>(to); length > 0; m = m->m_next, at = 0) {
        if (!m || at < 0)
            return false;
        const int count = min(length, m->m_len - at);
        memcpy(bytes, m->m_data + at, count);
        bytes += count;
        length -= count;
    }
    return true;
}

// The format in too_short gets the caller's name, the bytes left and the bytes needed, in this
// order, so a parser's own text must take these three. On failure the bytes are already dumped and
// the parser just returns.
bool packet_view::read(const char *caller, void *header, int length, const char *too_short) const
{
    if (left() < length)
        print(too_short, caller, left(), length);
    else if (!peek(offset, length, header))
        print("%s: cannot read header\n", caller);
    else
        return true;
    dump();
    return false;
}

void packet_view::dump() const
{
    constexpr int MOST = 128, IN_LINE = 4;
    const int length = min(left(), MOST);
    for (int i = 0; i < length; i++) {
        std::uint8_t byte;
        if (!peek(offset + i, 1, &byte))
            break;
        // The offset shown counts from the start of the packet, not of this view: a view at 14
        // begins its rows with 0014, 0018, 0022.
        if (i % IN_LINE == 0)
            print(i ? "\noffset %04d: " : "offset %04d: ", offset + i);
        print(i % IN_LINE ? " %02x" : "%02x", byte);
    }
    if (length > 0)
        print("\n");
}

void m_examine(const mbuf *m, int family, const char *modifier, void (*print)(const char *, ...))
{
    if (!m || !print)
        return;
    const packet_view packet = {m, 0, strchr(modifier, 'c') != nullptr, print};
    switch (family) {
    case AF_INET:
        return m_examine_ip(packet);
    case AF_INET6:
        return m_examine_ip6(packet);
    case AF_ARP:
        return m_examine_arp(packet);
    case AF_ETHER:
        return m_examine_ether(packet);
    default:
        print("No parser for AF %d\n", family);
        [[fallthrough]];
    // An unknown family lands here after its message, so its bytes are still shown.
    case AF_UNSPEC:
        packet.dump();
    }
}
