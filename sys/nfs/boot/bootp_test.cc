/* Replies of BOOTP servers, good ones and others. */
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/sysctl/base.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"
#include "nfs/boot/boot.h"
#include "nfs/boot/bootp.h"

static constexpr char own_address[] = {2, 0, 0, 0, 0, 1};

namespace
{
/* A reply to be changed, and what becomes of it. */
struct reply_case {
    bootp_message reply = {};
    // The shortest length that bootpcheck takes, so that one less must be refused.
    int length = 300;
    bootp_exchange *exchange = kmem_new<bootp_exchange>();
    nfs_bootinfo *info = kmem_new<nfs_bootinfo>();

    /* Options are text: tag, length, value. */
    template <std::size_t Size>
    explicit reply_case(const char (&options)[Size])
    {
        exchange->xid = 0x12345678;
        exchange->link_address = own_address;
        exchange->link_address_length = sizeof(own_address);
        reply.op = BOOTP_REPLY;
        reply.hlen = sizeof(own_address);
        reply.xid = exchange->xid;
        reply.yiaddr = {0x0a000001};
        reply.siaddr = {0x0a000002};
        memcpy(reply.chaddr, own_address, sizeof(own_address));
        memcpy(reply.magic, BOOTP_MAGIC, sizeof(BOOTP_MAGIC));
        // Size counts the zero that ends the literal, which is left out here. The options behind
        // the text stay zero, which is padding, so a case need not have an end mark.
        memcpy(reply.options, options, Size - 1);
    }
    ~reply_case()
    {
        kmem_delete(exchange);
        kmem_delete(info);
    }

    // Sends the reply through a real packet buffer. The packet header needs the length as well,
    // because that is where bootpcheck reads it; the packet is still ours afterwards and is freed
    // here.
    bool is_accepted()
    {
        mbuf *m = m_getcl(M_MAYSLEEP, MT_DATA, M_PKTHDR);
        m->m_len = m->m_pkthdr.len = length;
        memcpy(m->m_data, &reply, length);
        const bool accepted = bootpcheck(&m, exchange) == 0;
        m_freem(m);
        return accepted;
    }
    // Only of use after is_accepted, which fills the exchange that is read here.
    bool is_complete() { return bootp_take_reply(*exchange, info); }
    bool names_root(const char *name) const { return strcmp(info->bi_root.bm_host, name) == 0; }
};
} // namespace

KTEST(only_replies_for_this_machine_are_taken)
{
    const struct {
        void (*spoil)(reply_case &);
        bool accepted;
    } cases[] = {
        {[](reply_case &) {}, true},
        {[](reply_case &c) { c.length = 299; }, false},
        {[](reply_case &c) { c.length = 492; }, true},
        {[](reply_case &c) { c.reply.op = BOOTP_REQUEST; }, false},
        {[](reply_case &c) { c.reply.xid = 1; }, false},
        {[](reply_case &c) { c.reply.hlen = 16; }, false},
        {[](reply_case &c) { c.reply.chaddr[5]++; }, false},
        {[](reply_case &c) { c.reply.yiaddr = {INADDR_ANY}; }, false},
        {[](reply_case &c) { c.reply.magic[0] = 0; }, false},
        /* The last option may end where the reply does, but not behind it. */
        {[](reply_case &c) { c.reply.options[6] = 53; }, true},
        {[](reply_case &c) { c.reply.options[6] = 54; }, false},
    };

    for (const auto &c : cases) {
        // The second option has its length at options[6] and its value from options[7]. Options
        // start 240 bytes into the message, so 300 bytes leave 60 for them: 7 + 53 = 60 ends
        // exactly there, and 7 + 54 is one too many.
        reply_case one("\x11\x03/ab\x0c\x01x");
        c.spoil(one);
        KCHECK_EQ(one.is_accepted(), c.accepted);
    }
}

KTEST(options_of_bootp_replies)
{
    {
        // In order: padding, netmask, two routers of which the first counts, host name, MTU, an
        // unknown option, root path and the end mark. The swap server behind the end must be
        // ignored, or the root would be at 122.122.122.122. The literal is broken before "box"
        // because b would be read as another digit of \x03.
        reply_case c("\x00\x01\x04\xff\xff\xff\x00\x03\x08\x0a\x00\x00\x03\x0a\x00\x00\x04"
                     "\x0c\x03"
                     "box\x1a\x02\x05\xdc\x63\x02zz\x11\x05/root\xff\x10\x04zzzz");
        strlcpy(c.reply.sname, "server", sizeof(c.reply.sname));
        KCHECK(c.is_accepted() && c.is_complete());
        KCHECK_EQ(c.info->bi_netmask.s_addr, 0xffffff00u);
        KCHECK_EQ(c.info->bi_gateway.s_addr, 0x0a000003u);
        KCHECK_EQ(c.info->bi_mtu, 1500);
        KCHECK(c.names_root("server:/root"));
        KCHECK(strcmp(hostname, "box") == 0 && hostnamelen == 3);
    }
    {
        /* Another server for files has no name; too little of an option is none. */
        reply_case c("\x10\x04\x0a\x00\x00\x09\x01\x03\xff\xff\xff\x1a\x02\x01\xf4\x11\x02/r\xff");
        strlcpy(c.reply.sname, "server", sizeof(c.reply.sname));
        KCHECK(c.is_accepted() && c.is_complete());
        KCHECK(c.names_root("10.0.0.9:/r"));
        KCHECK_EQ(c.info->bi_root.bm_srvaddr.sin_addr.s_addr, 0x0a000009u);
        KCHECK_EQ(c.info->bi_netmask.s_addr, 0u);
        // 01 f4 is 500, which is below NFS_BOOT_MIN_MTU and so is not stored.
        KCHECK_EQ(c.info->bi_mtu, 0);
    }

    /* Host, colon, path and the end of the string must fit. */
    constexpr struct {
        int host, path;
        // 9 + 1 + 79 + 1 = 90 bytes just fit into bm_host, and one more does not. A path of 80
        // would fit behind a host of 5, but take_option refuses it for its own length.
        bool complete;
    } lengths[] = {{9, 79, true}, {10, 79, false}, {5, 80, false}, {9, 0, true}};
    for (const auto &[host, path, complete] : lengths) {
        reply_case c("\x11");
        // A path of 80 ends 240 + 2 + 80 = 322 bytes into the message, beyond the default length
        // of 300.
        c.length = 492;
        c.reply.options[1] = std::uint8_t(path);
        memset(c.reply.options + 2, 'p', path);
        memset(c.reply.sname, 'h', host);
        KCHECK(c.is_accepted());
        KCHECK_EQ(c.is_complete(), complete);
    }
}

KTEST(no_bootp_reply_does_harm)
{
    for (int round = 0; round < 2000; round++) {
        reply_case c("\x01\x04\xff\xff\xff\x00\x03\x04\x0a\x00\x00\x03\x0c\x03"
                     "box\x11\x05/root\xff");
        // Lengths from 300 to 492. The changes below fall into the first 30 bytes of options,
        // which cover the 25 of the text and some padding, so tags, lengths and values are all
        // hit.
        c.length = 300 + int(ktest_random() % 193);
        for (int i = 0; i < 4; i++)
            c.reply.options[ktest_random() % 30] = std::uint8_t(ktest_random());
        // Filled with x, the server name has no terminating zero at all, which name_root must cope
        // with.
        memset(c.reply.sname, ktest_random() % 2 ? 'x' : 0, sizeof(c.reply.sname));
        if (c.is_accepted())
            c.is_complete();
        KCHECK(memchr(c.info->bi_root.bm_host, 0, sizeof(c.info->bi_root.bm_host)));
        // The host name is global and stays from round to round, so this must hold after refused
        // replies too, and after names with a zero byte inside.
        KCHECK_EQ(strlen(hostname), hostnamelen);
    }
}
