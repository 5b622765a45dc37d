/* What a call writes, a reply reads: however the bytes are spread over packet buffers. */
#include "abi/errno.h"
#include "kern/auth/cred.h"
#include "kern/test/ktest.h"
#include "kern/test/nfs_mount.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "nfs/rpc/request.h"
#include "uvm/uio.h"

// Random items are written with nfs_call, scattered over mbufs of odd sizes and addresses, and
// read back with nfs_reply, with no server in between. An item can produce its bytes again from
// its own value, so the reader has something to compare with. Further tests check the limits on
// lengths, the trimming and padding of a chain, and the header word by word. Those that need a
// bare message use the NULL procedure, which puts no handle in front.
static int below(int limit)
{
    return int(ktest_random() % unsigned(limit));
}

/* The same bytes in pieces of any length, at any address. */
static mbuf *spread(mbuf *chain)
{
    const int total = m_length(chain);
    // The head stays empty, so a reader also meets an mbuf without data, and an empty message
    // still has a chain.
    mbuf *head = m_get(M_MAYSLEEP, MT_DATA), *last = head;

    for (int done = 0; done < total;) {
        last = last->m_next = m_get(M_MAYSLEEP, MT_DATA);
        if (below(3) == 0)
            m_clget(last, M_MAYSLEEP);
        // An offset of 0 to 7 bytes puts words at addresses that do not suit them.
        last->m_data += below(8);
        const int most = min(total - done, M_TRAILINGSPACE(last));
        // At least one byte goes into each mbuf, so the loop ends; one time in five the mbuf is
        // filled as far as possible.
        last->m_len = below(5) ? 1 + below(most) : most;
        m_copydata(chain, done, last->m_len, last->m_data);
        done += last->m_len;
    }
    m_freem(chain);
    return head;
}

/* One item of a message: something of it is written, or read and compared. */
struct item {
    int kind;
    int length;
    std::uint64_t value;

    static item any()
    {
        // Lengths are below 60 three times out of four and otherwise go up to 2999, which still
        // fits the buffers of 3000 bytes that the test passes in.
        return {below(5), below(4) ? below(60) : below(3000),
                std::uint64_t{ktest_random()} << 32 | ktest_random()};
    }

    void fill(char *bytes) const
    {
        // The shift stays between 0 and 55, within the 64 bits of the value, so byte 56 is the
        // same as byte 0. Reading calls this again to get the bytes to expect.
        for (int i = 0; i < length; i++)
            bytes[i] = char(value >> i % 56);
    }

    void write(nfs_call &call, char *bytes) const
    {
        fill(bytes);
        switch (kind) {
        case 0:
            return call.word(std::uint32_t(value));
        case 1:
            return call.wide(value);
        case 2:
            return call.opaque(bytes, length);
        case 3:
            return call.fixed(bytes, length);
        case 4: {
            buffer_uio uio(UIO_WRITE, bytes, length, 0);
            // data() writes no length. With this word in front the message looks just like that of
            // opaque(), and read() treats both kinds alike.
            call.word(length);
            KCHECK_EQ(call.data(&uio, length), 0);
            KCHECK_EQ(uio.uio_resid, 0u);
        }
        }
    }

    bool read(nfs_reply &reply, char *bytes, char *got) const
    {
        fill(bytes);
        switch (kind) {
        case 0:
            return reply.word() == std::uint32_t(value);
        case 1:
            return reply.wide() == value;
        case 3:
            // bytes() gives only up to MLEN in one piece, so longer items are passed over without
            // comparing them. If they are cut short, only the reply's error tells.
            if (length > MLEN - 4) {
                reply.skip(length);
                return true;
            }
            if (const void *piece = reply.bytes(length))
                return memcmp(piece, bytes, length) == 0;
            return false;
        default: {
            buffer_uio uio(UIO_READ, got, 3000, 0);
            const unsigned count = reply.length(3000);
            return reply.copy(&uio, count) == 0 && int(count) == length &&
                   uio.uio_resid == 3000u - count && memcmp(got, bytes, length) == 0;
        }
        }
    }
};

KTEST(nfs_messages_are_read_as_written)
{
    static constinit char bytes[3000], got[3000];
    static constinit item items[40];
    test_mount mount(NFSMNT_VERS3);
    int wrong = 0, late = 0;

    for (int round = 0; round < 300; round++) {
        nfs_call call(&mount.node, NFSPROC_NULL, below(800));
        const int count = 1 + below(40);
        for (int i = 0; i < count; i++) {
            items[i] = item::any();
            items[i].write(call, bytes);
        }
        mbuf *chain = spread(call.take_arguments());
        const bool cut = below(2);
        // One to four bytes go from the end, which is at most the last word.
        if (cut)
            m_adj(chain, -1 - below(4));

        nfs_reply reply;
        reply.begin(chain);
        int good = 0;
        while (good < count && items[good].read(reply, bytes, got))
            good++;
        /* An empty string at the end lies before the cut, or padding is what it took. */
        if (cut)
            late += reply.error() != EBADRPC;
        else
            wrong += good != count || reply.error() != 0;
        // Whether cut or not, the reply must be used up by now: one more word gives 0 and sets the
        // error.
        KCHECK_EQ(reply.word(), 0u);
        KCHECK_EQ(reply.error(), EBADRPC);
    }
    KCHECK_EQ(wrong, 0);
    KCHECK_EQ(late, 0);
}

KTEST(lengths_in_nfs_replies_have_limits)
{
    test_mount mount(NFSMNT_VERS3);
    // 64 is the longest handle that is taken and 0 is too short. The two largest lengths would be
    // negative as signed numbers and so slip below an upper limit.
    struct {
        std::uint32_t length;
        bool good;
    } const handles[] = {{0, false},  {1, true},           {64, true},
                         {65, false}, {0x80000000, false}, {0xffffffff, false}};

    for (const auto &handle : handles) {
        static constexpr char bytes[64] = {};
        nfs_call call(&mount.node, NFSPROC_NULL);
        int size;
        call.word(handle.length);
        call.fixed(bytes, sizeof(bytes));
        nfs_reply reply;
        reply.begin(call.take_arguments());
        KCHECK_EQ(reply.handle(true, &size) != nullptr, handle.good);
        KCHECK_EQ(reply.error(), handle.good ? 0 : EBADRPC);
    }

    /* More data than there is room for. */
    char room[8];
    buffer_uio uio(UIO_READ, room, sizeof(room), 0);
    nfs_call call(&mount.node, NFSPROC_NULL);
    call.opaque("123456789", 9);
    nfs_reply reply;
    reply.begin(call.take_arguments());
    // The length 9 passes the limit of 100 but not the 8 bytes of room, and nothing may be copied
    // before that is noticed.
    KCHECK_EQ(reply.copy(&uio, reply.length(100)), EFBIG);
    KCHECK_EQ(uio.uio_resid, sizeof(room));
}

KTEST(the_end_of_a_chain_can_be_cut_and_padded)
{
    for (int round = 0; round < 200; round++) {
        test_mount mount(NFSMNT_VERS3);
        nfs_call call(&mount.node, NFSPROC_NULL);
        static constinit char bytes[1000];
        memset(bytes, 'x', sizeof(bytes));
        // 1000 is a multiple of four, so no padding is added and the lengths below are exact.
        call.fixed(bytes, sizeof(bytes));
        mbuf *chain = spread(call.take_arguments());
        // The cut may take everything, and sometimes nothing.
        const int cut = below(1001), zeros = below(4);

        nfs_zeropad(chain, cut, zeros);
        KCHECK_EQ(m_length(chain), 1000 - cut + zeros);
        char end[4] = {};
        m_copydata(chain, 1000 - cut, zeros, end);
        // Bytes beyond `zeros` were cleared before the copy, so all three can be tested whatever
        // the number.
        KCHECK_EQ(end[0] | end[1] | end[2], 0);
        m_freem(chain);
    }
}

KTEST(the_header_of_an_nfs_call)
{
    static constexpr gid_t groups[] = {7, 8, 9};
    cred_guard cred(kauth_cred_alloc());
    kauth_cred_setgroups(cred, groups, 3, uid_t(-1), UIO_SYSSPACE);
    struct {
        bool version3;
        nfs_procedure procedure;
        std::uint32_t number;
        int group_count;
    } const cases[] = {
        {false, NFSPROC_ACCESS, 3, 0}, {true, NFSPROC_ACCESS, 4, 2}, {false, NFSPROC_MKNOD, 9, 3}};

    // ACCESS keeps its number 4 in version 3 but becomes 3 in version 2, while MKNOD is translated
    // to 9. The credential has three groups, of which only the first group_count are sent.
    for (const auto &c : cases) {
        std::uint32_t xid;
        mbuf *m = nfsm_rpchead({{10, 20, cred, c.group_count}, c.version3, c.procedure},
                               nfsm_reqh(0), &xid);
        const std::uint32_t wanted[] = {
            xid, 0, 2,  100003, c.version3 ? 3u : 2u,        c.number, 1, 20u + 4 * c.group_count,
            0,   0, 10, 20,     std::uint32_t(c.group_count)};
        const auto words = mtod<aligned_be32>(m);
        for (unsigned i = 0; i < 13; i++)
            KCHECK_EQ(words[i], wanted[i]);
        for (int i = 0; i < c.group_count; i++)
            KCHECK_EQ(words[13 + i], groups[i]);
        KCHECK_EQ(words[13 + c.group_count] | words[14 + c.group_count], 0u);
        // Fifteen words are there without any groups, and the arguments are empty: 68 bytes with
        // two groups.
        KCHECK_EQ(m->m_pkthdr.len, 60 + 4 * c.group_count);
        KCHECK_EQ(m_length(m), m->m_pkthdr.len);
        m_freem(m);
        // The next number follows directly, with 0 left out. That holds only while nobody else
        // draws one in between.
        KCHECK_EQ(nfs_getxid(), xid + 1 ? xid + 1 : 1);
    }
}
