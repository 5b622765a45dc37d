/* Listening sockets with their queues and filters, options and settings. */
#include "io/socket/accept_filter.h"
#include "io/socket/sockopt.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/test/ktest.h"
#include "kern/test/sysctl_path.h"
#include "kern/test/test_sockets.h"
#include "lib/libkern/string.h"

// A socket that listens as long as its scope lasts. Connections made with connect() stay in its
// queues, so the tests do not close them one by one.
class listening_socket
{
public:
    explicit listening_socket(int backlog) : so(make_test_socket(SOCK_STREAM))
    {
        KCHECK_EQ(solisten(so, backlog, curlwp), 0);
    }
    ~listening_socket() { soclose(so); }
    listening_socket(const listening_socket &) = delete;
    listening_socket &operator=(const listening_socket &) = delete;

    /* A peer connects; is there room for it? */
    socket *connect(bool ready = true)
    {
        // sonewconn() wants the listening socket locked. A ready connection goes to the complete
        // queue at once, unless an accept filter holds it back; others go to the partial one.
        socket_guard guard(so);
        return sonewconn(so, ready);
    }

    socket *so;
};

KTEST(queues_have_their_length)
{
    const unsigned charged = uid_find(0)->ui_sbsize;
    // A negative backlog and one that is too large both become 128. What fits is 3 * kept / 2 + 1
    // in whole numbers: 128 gives 193, 1 gives 2, 2 gives 4, and even 0 lets one in.
    static constexpr struct {
        int backlog;
        int kept;
        int connections;
    } cases[] = {{-5, 128, 193}, {0, 0, 1}, {1, 1, 2}, {2, 2, 4}, {1000, 128, 193}};

    for (auto &c : cases) {
        listening_socket listening(c.backlog);
        int connections = 0;
        KCHECK_EQ(listening.so->so_qmax, c.kept);
        // Unready and ready ones take turns, beginning with an unready one. Of 193 connections, 96
        // are complete and 97 partial. The first null ends the loop and is not counted.
        while (listening.connect(connections % 2))
            connections++;
        KCHECK_EQ(connections, c.connections);
        KCHECK_EQ(listening.so->so_completeqlen, connections / 2);
        KCHECK_EQ(listening.so->so_partialqlen, connections - connections / 2);
    }
    /* Closing the listening socket let go of all of them. */
    KCHECK_EQ(uid_find(0)->ui_sbsize, charged);
}

// Counts the calls of the filter. Its address is also the argument that create() hands out, by
// which wait_for_two() knows that it got the right one.
static unsigned called;

/* Content with two bytes. */
static void wait_for_two(socket *so, void *argument, int, int)
{
    called += argument == &called;
    // With less than two bytes the connection just stays where it is, and the next data that
    // arrive bring another call.
    if (so->so_rcv.sb_cc >= 2)
        accept_filt_release(so);
}

static void *create(socket *, char *argument)
{
    // Null refuses the filter, which the program sees as EINVAL.
    return strcmp(argument, "refuse") == 0 ? nullptr : &called;
}

static constinit accept_filter two_bytes = {
    .accf_name = "two", .accf_callback = wait_for_two, .accf_create = create};

static int set_filter(socket *so, const char *name, const char *argument)
{
    accept_filter_arg wanted = {};
    strlcpy(wanted.af_name, name, sizeof(wanted.af_name));
    strlcpy(wanted.af_arg, argument, sizeof(wanted.af_arg));
    return so_setsockopt(curlwp, so, SOL_SOCKET, SO_ACCFILTER, &wanted, sizeof(wanted));
}

static void put_bytes(socket *so, int length)
{
    // Allocated before the socket is locked, as this may sleep. The bytes are left unset, since
    // the filter looks at their number alone.
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);
    m->m_len = m->m_pkthdr.len = length;
    socket_guard guard(so);
    sbappendstream(&so->so_rcv, m);
    sorwakeup(so);
}

KTEST(a_filter_holds_connections_back)
{
    KCHECK_EQ(accept_filt_add(&two_bytes), 0);
    KCHECK_EQ(accept_filt_add(&two_bytes), EEXIST);
    {
        listening_socket listening(1);
        socket *head = listening.so;
        // An unknown name, an argument that create() refuses and a second filter on top of the
        // first all fail. None of the failures may leave anything behind that hinders the next
        // call.
        KCHECK_EQ(set_filter(head, "three", ""), ENOENT);
        KCHECK_EQ(set_filter(head, "two", "refuse"), EINVAL);
        KCHECK_EQ(set_filter(head, "two", ""), 0);
        KCHECK_EQ(set_filter(head, "two", ""), EINVAL);
        KCHECK_EQ(accept_filt_del(&two_bytes), EBUSY);

        sockopt option(SOL_SOCKET, SO_ACCFILTER, sizeof(accept_filter_arg));
        KCHECK_EQ(sogetopt(head, &option), 0);
        const auto *told = static_cast<accept_filter_arg *>(option.opt_data);
        KCHECK(strcmp(told->af_name, "two") == 0 && strcmp(told->af_arg, "two") == 0);

        socket *talks = listening.connect(), *silent = listening.connect();
        for (socket *so : {talks, silent}) {
            socket_guard guard(so);
            soisconnected(so);
        }
        // Both connections were shown to the filter when they became connected, and neither had
        // data, so both are still held back.
        KCHECK_EQ(called, 2);
        KCHECK_EQ(head->so_completeqlen, 0);
        put_bytes(talks, 1);
        KCHECK_EQ(head->so_completeqlen, 0);
        put_bytes(talks, 1);
        KCHECK(head->so_completeqlen == 1 && head->so_completeq.first() == talks);

        /* The queue is full: one that only waits for its filter makes room. */
        socket *third = listening.connect();
        KCHECK(third && head->so_completeq.last() == silent);
        // The third has not been connected yet, so it does not wait for its filter and cannot be
        // moved to make room as the silent one was.
        KCHECK(!listening.connect());
        {
            socket_guard guard(third);
            soisconnected(third);
        }
        // Without a value the option takes the filter away, which lets go of the third connection,
        // too. With the two already complete that makes three.
        KCHECK_EQ(so_setsockopt(curlwp, head, SOL_SOCKET, SO_ACCFILTER, nullptr, 0), 0);
        KCHECK_EQ(head->so_completeqlen, 3);
    }
    {
        /* It goes while a connection is in the making. */
        listening_socket listening(1);
        KCHECK_EQ(set_filter(listening.so, "two", ""), 0);
        socket *late = listening.connect();
        KCHECK_EQ(so_setsockopt(curlwp, listening.so, SOL_SOCKET, SO_ACCFILTER, nullptr, 0), 0);
        socket_guard guard(late);
        // The filter is gone by now, so the connection must become complete at once instead of
        // waiting for a call that will not come.
        soisconnected(late);
        KCHECK_EQ(listening.so->so_completeqlen, 1);
    }
    {
        /* A local socket listens no more when its filter goes. */
        socket *so;
        KREQUIRE(socreate({.domain = AF_LOCAL, .type = SOCK_STREAM}, &so) == 0);
        solockacquire(so);
        so->so_options |= SO_ACCEPTCONN;
        solockrelease(so);
        KCHECK_EQ(set_filter(so, "two", ""), 0);
        soclose(so);
    }
    // This would be EBUSY, as above, if a socket still held the filter. The last one gave it up
    // through soclose() alone.
    KCHECK_EQ(accept_filt_del(&two_bytes), 0);
}

/* What is set, what is read then, and what is refused. */
KTEST(options_keep_to_their_limits)
{
    socket *so = make_test_socket(SOCK_STREAM);
    // The rows build on each other: a refused value must leave what an earlier row set. Shrinking
    // the send buffer to 1000 pulls its low-water mark down as well. For the timeouts, the second
    // word has the seconds and the third the microseconds, rounded up to ticks of 10000: 1 becomes
    // 10000 and 10001 becomes 20000. 21474837 seconds would be 2147483700 ticks, more than an int
    // holds.
    static constexpr struct {
        int name;
        int size;
        int value[4];
        int error;
        int got[4];
    } cases[] = {
        {SO_KEEPALIVE, 4, {7}, 0, {1}},
        {SO_KEEPALIVE, 2, {0}, EINVAL, {1}},
        {SO_KEEPALIVE, 4, {0}, 0, {0}},
        {SO_ACCEPTCONN, 4, {1}, ENOPROTOOPT, {0}},
        {SO_TYPE, 4, {2}, ENOPROTOOPT, {SOCK_STREAM}},
        {SO_LINGER, 8, {1, 65535}, 0, {1, 65535}},
        {SO_LINGER, 8, {1, 65536}, EDOM, {1, 65535}},
        {SO_LINGER, 8, {0, -1}, EDOM, {1, 65535}},
        {SO_SNDBUF, 4, {0}, EINVAL, {8192}},
        {SO_SNDBUF, 4, {233017}, ENOBUFS, {8192}},
        {SO_SNDBUF, 4, {233016}, 0, {233016}},
        {SO_SNDLOWAT, 4, {500000}, 0, {233016}},
        {SO_SNDBUF, 4, {1000}, 0, {1000}},
        {SO_SNDLOWAT, 4, {0}, EINVAL, {1000}},
        {SO_RCVTIMEO, 16, {0, 0, 1, 0}, 0, {0, 0, 10000, 0}},
        {SO_RCVTIMEO, 16, {0, 2, 10001, 0}, 0, {0, 2, 20000, 0}},
        {SO_RCVTIMEO, 16, {0, 3, 10000, 0}, 0, {0, 3, 10000, 0}},
        {SO_RCVTIMEO, 16, {0, 0, 1000000, 0}, EDOM, {0, 3, 10000, 0}},
        {SO_RCVTIMEO, 16, {0, 21474837, 0, 0}, EDOM, {0, 3, 10000, 0}},
        {SO_RCVTIMEO, 8, {0, 0}, EINVAL, {0, 3, 10000, 0}},
        {0x10ff, 8, {0, 0}, ENOPROTOOPT, {}},
    };

    for (auto &c : cases) {
        KCHECK_EQ(so_setsockopt(curlwp, so, SOL_SOCKET, c.name, c.value, c.size), c.error);
        // A row with too short a size still reads back a whole int. Where reading fails, as for
        // the unknown option, nothing is compared.
        sockopt option(SOL_SOCKET, c.name, c.size < 4 ? 4 : c.size);
        if (sogetopt(so, &option) == 0)
            KCHECK(memcmp(option.opt_data, c.got, option.opt_retsize) == 0);
    }
    soclose(so);
}

KTEST(settings_keep_to_their_limits)
{
    // Values just below the least one are refused and the old ones kept. The last row of each
    // setting puts back what it was, as the whole kernel shares them.
    static constexpr struct {
        const char *name;
        int value;
        int error;
        int kept;
    } cases[] = {
        {"somaxkva", 16777215, EINVAL, 16777216},
        {"somaxkva", 20000000, 0, 20000000},
        {"somaxkva", 16777216, 0, 16777216},
        {"sbmax", 16383, EINVAL, 262144},
        {"sbmax", -1, EINVAL, 262144},
        {"sbmax", 16384, 0, 16384},
        {"sbmax", 262144, 0, 262144},
        {"sooptions", SO_ACCEPTCONN, EINVAL, 0},
        {"sooptions", 0x6bfd, 0, 0x6bfd},
        {"sooptions", 0, 0, 0},
    };

    for (auto &c : cases) {
        int path[2] = {CTL_KERN};
        int kept = 0;
        std::size_t size = sizeof(kept);
        path[1] = sysctl_child_number(path, 1, c.name);
        KCHECK_EQ(old_sysctl(path, 2, nullptr, nullptr, &c.value, sizeof(int), nullptr), c.error);
        KCHECK_EQ(old_sysctl(path, 2, &kept, &size, nullptr, 0, nullptr), 0);
        KCHECK_EQ(kept, c.kept);
    }
    // It has followed sbmax down and up again: 16384 made it 14563, and 262144 makes it 233016,
    // eight ninths of the maximum.
    KCHECK_EQ(sb_max_adj, 233016);
}
