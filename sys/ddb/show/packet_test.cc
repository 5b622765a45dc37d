/*
 * Runs the debugger's packet printers over mbuf chains and compares what they print with the
 * expected text. The chains are cut into very small mbufs, so that headers and even single fields
 * cross from one mbuf to the next. The output is gathered in one static buffer, which has to be
 * emptied before each packet because the printer appends to it. One test uses fixed packets with
 * known text; the other uses random bytes, where it counts that the printers come to an end and
 * print something.
 */
#include "abi/socket.h"
#include "ddb/show/packet.h"
#include "io/mbuf/mbuf.h"
#include "kern/base/printf.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

static char shown[4000];

// Appends to the text so far, since the printers may call it many times for one packet. What does
// not fit is cut and the text still ends in a zero, so used is at most 3999 and the size handed on
// is at least 1.
static void show(const char *format, ...)
{
    const std::size_t used = strlen(shown);
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(shown + used, sizeof(shown) - used, format, arguments);
    va_end(arguments);
}

/* In mbufs of five bytes. */
static mbuf *scattered(const void *bytes, int length)
{
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
    m->m_pkthdr.len = length;
    mbuf *last = m;
    // A new mbuf is hung behind each one that is filled, so the chain ends with one that gets no
    // bytes. For 63 bytes there are twelve mbufs of five, one of three and that last one.
    for (int at = 0; at < length; at += 5, last = last->m_next) {
        last->m_len = at + 5 < length ? 5 : length - at;
        memcpy(last->m_data, static_cast<const char *>(bytes) + at, last->m_len);
        last->m_next = m_get(M_MAYSLEEP, MT_DATA);
    }
    return m;
}

// The headers take 14 + 20 + 28 = 62 bytes. The 28 comes from the 7 in 0x70, which counts words of
// four bytes: 20 fixed bytes and 8 of options. The last byte lies behind the 48 that the IP header
// counts, and is expected as a dump at offset 62.
static const std::uint8_t syn[] = {
    2,    0,    0,    0,    0, 1, 2,    0, 0,  0,    0,    2,    0x08, 0x00, /* Ethernet */
    0x45, 0x10, 0,    48,   0, 7, 0x40, 0, 64, 6,    0xab, 0xcd, 10,   0,
    0,    1,    10,   0,    0, 2, /* IPv4 */
    0x03, 0xe8, 0,    80,   0, 0, 0,    5, 0,  0,    0,    0,    0x70, 0x12,
    0x10, 0,    0x12, 0x34, 0, 0, 2,    4, 5,  0xb4, 1,    3,    3,    7, /* TCP */
    0xfe,
};
static const char shown_syn[] = "ETHER: DST = 02:00:00:00:00:01\n"
                                "ETHER: SRC = 02:00:00:00:00:02\n"
                                "ETHER: TYPE = 0x0800(IPv4)\n"
                                "IP: Version = 4\n"
                                "IP: Header Length = 20\n"
                                "IP: ToS = 0x10\n"
                                "IP: Packet Length = 48\n"
                                "IP: ID = 7\n"
                                "IP: Offset = 0\n"
                                "IP: Flag 0x4000 (don't fragment)\n"
                                "IP: TTL = 64\n"
                                "IP: protocol = 6(TCP)\n"
                                "IP: checksum = 0xabcd\n"
                                "IP: Src = 10.0.0.1\n"
                                "IP: Dst = 10.0.0.2\n"
                                "TCP: Src = 1000\n"
                                "TCP: Dst = 80\n"
                                "TCP: Seq. = 5\n"
                                "TCP: Ack. = 0\n"
                                "TCP: Header Length = 28\n"
                                "TCP: Flags 0x12 : SYN \n"
                                "TCP: Windows Size = 4096\n"
                                "TCP: checksum = 0x1234\n"
                                "TCP: Urgent Pointer = 0\n"
                                "TCP: OPTION: MSS = 1460\n"
                                "TCP: OPTION: NOP\n"
                                "TCP: OPTION: wscale = 7\n"
                                "offset 0062: fe\n";

// Ends behind the sender: 8 bytes of header, 6 and 4 of addresses. The target's addresses are
// missing, which gives the last line of the expected text.
static const std::uint8_t strange_arp[] = {0, 1, 8, 0, 6, 4, 0, 5, 1, 2, 3, 4, 5, 6, 10, 0, 0, 1};
static const char shown_arp[] = "ARP: AddressType = 1(ETHER)\n"
                                "ARP: Protocol Address Format = 2048\n"
                                "ARP: Protocol Address Length = 4\n"
                                "ARP: H/W Address Length = 6\n"
                                "ARP: Operation = 5(unknown)\n"
                                "ARP: Ether Src = 01:02:03:04:05:06\n"
                                "ARP: IP Src = 10.0.0.1\n"
                                "Cannot read payload\n";

// For the first 10 bytes of syn, fewer than an Ethernet header has. The dump puts four bytes in a
// row, so two are left for the third.
static const char shown_short[] = "m_examine_ether: too short mbuf chain (10 < 14)\n"
                                  "offset 0000: 02 00 00 00\n"
                                  "offset 0004: 00 01 02 00\n"
                                  "offset 0008: 00 00\n";

KTEST(packets_are_shown_layer_by_layer)
{
    static constexpr struct {
        const void *bytes;
        int length;
        int family;
        const char *text;
    } cases[] = {
        {syn, sizeof(syn), AF_ETHER, shown_syn},
        {strange_arp, sizeof(strange_arp), AF_ARP, shown_arp},
        {syn, 10, AF_ETHER, shown_short},
    };
    for (const auto &c : cases) {
        mbuf *m = scattered(c.bytes, c.length);
        shown[0] = '\0';
        m_examine(m, c.family, "", show);
        if (strcmp(shown, c.text) != 0) {
            KCHECK(false);
            printf("%s", shown);
        }
        m_freem(m);
    }
}

/* Whatever the bytes are, it ends, and reads nothing beyond them. */
KTEST(damaged_packets_are_shown_too)
{
    static std::uint8_t bytes[80];
    static constexpr int families[] = {AF_ETHER, AF_INET, AF_INET6, AF_ARP};
    for (int round = 0; round < 300; round++) {
        for (std::uint8_t &byte : bytes)
            byte = std::uint8_t(ktest_random() >> ktest_random() % 8);
        // The length runs from 1 to 80, so the packet has at least one byte to show.
        mbuf *m = scattered(bytes, 1 + ktest_random() % sizeof(bytes));
        shown[0] = '\0';
        m_examine(m, families[round % 4], "", show);
        m_print(m, "cdv", show);
        KCHECK(strlen(shown) > 0);
        m_freem(m);
    }
}
