/*
 * Sends data through connected pairs of sockets and checks what comes out: how much is moved, with
 * which error and which flags. The helpers send and receive turn what is left in the uio into a
 * count of bytes; the packet test calls soreceive itself. Where one side may have to sleep, a
 * kernel thread plays it and the test thread plays the other, so that a full buffer, an empty one
 * and the wakeups between them are tried too. The tests share one static buffer as source and
 * destination.
 */
#include "abi/errno.h"
#include "io/socket/sockopt.h"
#include "kern/process/identity/uidinfo.h"
#include "kern/test/ktest.h"
#include "kern/test/open_files.h"
#include "kern/test/test_sockets.h"
#include "kern/test/threads.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"

struct result {
    int error;
    int moved;
    int flags;
};

// The count comes from what sosend left in uio_resid, so a call that fails halfway still tells how
// much it took. The flags of the result stay 0.
static result send(socket *so, const void *data, unsigned length, int flags = 0)
{
    buffer_uio uio(UIO_WRITE, const_cast<void *>(data), length, 0);
    const int error = sosend(so, {.uio = &uio, .flags = flags});
    return {error, int(length - uio.uio_resid), 0};
}

// soreceive gets the flags by address and answers in the same word. Only bits that the caller did
// not ask with are kept: a read with MSG_PEEK that is cut off gives MSG_TRUNC alone.
static result receive(socket *so, void *data, unsigned length, int flags = 0)
{
    buffer_uio uio(UIO_READ, data, length, 0);
    const int asked = flags;
    const int error = soreceive(so, {.uio = &uio, .flags = &flags});
    return {error, int(length - uio.uio_resid), flags & ~asked};
}

static char bytes[70000];

static constexpr unsigned STREAM = 300000;

// A byte depends on nothing but its offset in the stream, so the reader can check it without
// sharing data with the writer. Offsets 8 and 9 both give 7, offset 10 gives 8, and the pattern
// repeats after 2048 bytes.
static void write_stream(void *argument)
{
    auto *so = static_cast<socket *>(argument);
    static char from[20000];

    for (unsigned done = 0; done < STREAM;) {
        // Three times out of four a piece has at most 1000 bytes, else up to 20000, so small and
        // large ones mix.
        unsigned length = 1 + ktest_random() % (ktest_random() % 4 ? 1000 : sizeof(from));
        // The last piece is cut so that the sum is exactly STREAM, which the reader checks.
        length = length < STREAM - done ? length : STREAM - done;
        for (unsigned i = 0; i < length; i++)
            from[i] = char((done + i) * 7 >> 3);
        KCHECK_EQ(send(so, from, length).moved, length);
        done += length;
    }
    // Ending the sending side is what lets the reader's loop finish: after the last byte it gets 0
    // bytes instead of sleeping. soshutdown is called with the socket locked.
    solockacquire(so);
    soshutdown(so, SHUT_WR);
    solockrelease(so);
    kthread_exit(0);
}

/* Writer and reader wait for each other all the time. */
KTEST(a_stream_arrives_in_order)
{
    socket_pair pair(SOCK_STREAM);
    // Declared after the pair, hence destroyed before it, while the sockets that the thread uses
    // still exist.
    test_threads threads;
    unsigned got = 0, wrong = 0;

    threads.start(write_stream, pair.one);
    for (;;) {
        const unsigned wanted = 1 + ktest_random() % 15000;
        // Two reads out of three are plain; the others are shared evenly between MSG_WAITALL and
        // MSG_PEEK.
        const int how = ktest_random() % 3 ? 0 : ktest_random() % 2 ? MSG_WAITALL : MSG_PEEK;
        const result r = receive(pair.other, bytes, wanted, how);
        KREQUIRE(r.error == 0);
        // At least one byte is asked for each time, so 0 without an error can only mean the end of
        // the stream.
        if (r.moved == 0)
            break;
        // Such a read may come back short only if it reached the end of the stream.
        if (how == MSG_WAITALL)
            KCHECK(r.moved == int(wanted) || got + r.moved == STREAM);
        for (int i = 0; i < r.moved; i++)
            wrong += bytes[i] != char((got + i) * 7 >> 3);
        // Peeked bytes stay in the buffer. The offset must not advance, and the next read is
        // checked against the same part of the pattern.
        if (how != MSG_PEEK)
            got += r.moved;
    }
    KCHECK_EQ(got, STREAM);
    KCHECK_EQ(wrong, 0);
}

/*
 * Pieces too large to be joined take more memory than they have bytes. The buffer is full long
 * before a patient reader has what he asked for.
 */
KTEST(a_patient_reader_makes_room)
{
    static auto write_pieces = [](void *so) {
        for (int i = 0; i < 20; i++)
            KCHECK_EQ(send(static_cast<socket *>(so), bytes, 600).moved, 600);
        kthread_exit(0);
    };
    socket_pair pair(SOCK_STREAM);
    test_threads threads;

    threads.start(write_pieces, pair.one);
    // The two reads take 8000 and 4000 bytes, which is all that the 20 pieces of 600 hold. Neither
    // size is a multiple of 600, so the first read ends inside a piece.
    KCHECK_EQ(receive(pair.other, bytes, 8000, MSG_WAITALL).moved, 8000);
    KCHECK_EQ(receive(pair.other, bytes, 4000, MSG_WAITALL).moved, 4000);
}

/*
 * The writer waits for more room than is left, and the reader for more than is there: one of them
 * has to be content, whether the other one waits already or comes to that later.
 */
KTEST(reader_and_writer_do_not_wait_for_each_other)
{
    static auto write_much = [](void *so) {
        KCHECK_EQ(send(static_cast<socket *>(so), bytes, 7000).moved, 7000);
        // A short sleep between the two sends gives the reader time to find 7000 bytes and wait
        // for more before the writer needs room for 9000.
        kpause("pause", false, 2, nullptr);
        KCHECK_EQ(send(static_cast<socket *>(so), bytes, 9000).moved, 9000);
        kthread_exit(0);
    };
    // The reader is made to want 8000 bytes in two ways: by a peek with MSG_WAITALL, and by a low
    // water mark under a plain read. Either way he has to be content with the 7000 that are there.
    for (const int how : {MSG_PEEK | MSG_WAITALL, 0}) {
        socket_pair pair(SOCK_STREAM);
        test_threads threads;

        if (how == 0)
            pair.other->so_rcv.sb_lowwater = 8000;
        threads.start(write_much, pair.one);
        KCHECK_EQ(receive(pair.other, bytes, 8000, how).moved, 7000);
        pair.other->so_rcv.sb_lowwater = 1;
        // The peek took nothing, so 7000 + 9000 = 16000 bytes are still to come; the plain read
        // took its 7000 and leaves 9000.
        const int left = how == 0 ? 9000 : 16000;
        KCHECK_EQ(receive(pair.other, bytes, left, MSG_WAITALL).moved, left);
    }
}

/* What a message is, stays a message, whoever reads less or more of it. */
KTEST(messages_keep_their_bounds)
{
    socket_pair pair(SOCK_SEQPACKET);
    static constexpr int sizes[] = {10, 2500, 0, 500};
    for (int size : sizes)
        KCHECK_EQ(send(pair.one, bytes, size, size == 500 ? MSG_EOR : 0).error, 0);

    // The rows are played in order against the queued messages. Three reads deal with the 10
    // bytes, of which the peeks take none away. Two deal with the 2500: the second takes 2300, and
    // the 200 left over are dropped, since the next read already finds the empty message. That one
    // gives 0 bytes without an error, even with MSG_DONTWAIT.
    static constexpr struct {
        unsigned length;
        int how;
        int moved;
        int flags;
    } reads[] = {
        {100, MSG_PEEK, 10, 0},
        {4, MSG_PEEK, 4, MSG_TRUNC},
        {100, 0, 10, 0},
        {2300, MSG_PEEK, 2300, MSG_TRUNC},
        {2300, MSG_WAITALL, 2300, MSG_TRUNC},
        {100, MSG_DONTWAIT, 0, 0},
        {500, 0, 500, MSG_EOR},
    };
    for (auto &read : reads) {
        const result r = receive(pair.other, bytes, read.length, read.how);
        KCHECK_EQ(r.error, 0);
        KCHECK_EQ(r.moved, read.moved);
        KCHECK_EQ(r.flags, read.flags);
    }
    // With no message left the answer is EWOULDBLOCK, which tells an empty queue from the empty
    // message above.
    KCHECK_EQ(receive(pair.other, bytes, 1, MSG_DONTWAIT).error, EWOULDBLOCK);

    /* Larger than the buffer, and larger than what is left of it. */
    KCHECK_EQ(send(pair.one, bytes, 8193).error, EMSGSIZE);
    KCHECK_EQ(send(pair.one, bytes, 5000).error, 0);
    KCHECK_EQ(send(pair.one, bytes, 5000, MSG_FDNONBLOCK).error, EWOULDBLOCK);
    KCHECK_EQ(receive(pair.other, bytes, 8192).moved, 5000);
    // With the 5000 bytes gone, a message of 8192 fits, one byte less than the size refused above.
    KCHECK_EQ(send(pair.one, bytes, 8192, MSG_FDNONBLOCK).error, 0);
}

/* A control message comes without data, too, and whoever looks for data finds none. */
KTEST(control_messages_come_alone)
{
    for (const int how : {int{MSG_PEEK}, 0}) {
        socket_pair pair(SOCK_STREAM);
        mbuf *control = sbcreatecontrol(bytes, 4, SCM_CREDS, SOL_SOCKET);
        {
            // The record is put straight into the receive buffer, which needs the socket's lock.
            // The block ends before the read, so the guard is gone by then.
            socket_guard guard(pair.other);
            sbappendwhole(&pair.other->so_rcv, control);
        }
        const result r = receive(pair.other, bytes, 1, how);
        KCHECK(r.error == 0 && r.moved == 0);
    }
}

/* A reader stops where urgent data begins, and knows that he is there. */
KTEST(reading_stops_at_the_mark)
{
    socket_pair pair(SOCK_STREAM);
    const socket *so = pair.other;

    send(pair.one, "before", 6);
    send(pair.one, "!", 1, MSG_OOB);
    send(pair.one, "after", 5);
    // Urgent data is announced as soon as it is queued, but the reader is not at the mark until
    // the 6 bytes before it are read.
    KCHECK((so->so_state & (SS_URGENTPOLL | SS_ATMARK)) == SS_URGENTPOLL);
    KCHECK_EQ(receive(pair.other, bytes, 100, MSG_PEEK).moved, 6);
    KCHECK_EQ(receive(pair.other, bytes, 4).moved, 4);
    KCHECK_EQ(receive(pair.other, bytes, 100).moved, 2);
    KCHECK((so->so_state & SS_ATMARK) != 0);
    // From the mark on, a read goes across it: the urgent byte stands in line with the 5 bytes
    // after it, and both state bits are cleared.
    KCHECK_EQ(receive(pair.other, bytes, 100).moved, 6);
    KCHECK(memcmp(bytes, "!after", 6) == 0);
    KCHECK((so->so_state & (SS_URGENTPOLL | SS_ATMARK)) == 0);
}

/* The caller gets the packet buffers themselves, and the rest stays. */
KTEST(packets_can_be_taken_whole)
{
    socket_pair pair(SOCK_STREAM);
    mbuf *packet;

    // The pattern repeats after 256 bytes and 1250 is no multiple of that, so the four pieces
    // start with different bytes and a mixed-up piece would show.
    for (int i = 0; i < 5000; i++)
        bytes[i] = char(i * 5);
    KCHECK_EQ(send(pair.one, bytes, 5000).error, 0);
    for (int done = 0; done < 5000; done += 1250) {
        // There is no buffer to copy to. The uio only says how much is wanted, and the data comes
        // back as a chain that the caller has to free.
        buffer_uio uio(UIO_READ, nullptr, 1250, 0);
        KREQUIRE(soreceive(pair.other, {.uio = &uio, .packet = &packet}) == 0);
        KCHECK_EQ(uio.uio_resid, 0);
        KCHECK_EQ(m_length(packet), 1250);
        m_copydata(packet, 0, 1250, bytes + 10000);
        KCHECK(memcmp(bytes + 10000, bytes + done, 1250) == 0);
        m_freem(packet);
    }
}

/* However somebody waits, he leaves when the other end closes, is told to, or takes too long. */
KTEST(sleepers_are_woken)
{
    struct sleeper {
        socket *so;
        bool writes;
        int error;
    };
    static auto sleep = [](void *argument) {
        auto s = static_cast<sleeper *>(argument);
        result r;
        // A writer goes on until an error comes, because the first sends may just fill the buffer.
        // A reader calls once, since the buffer is empty and his first call sleeps.
        do {
            r = s->writes ? send(s->so, bytes, 5000) : receive(s->so, bytes, 1);
        } while (s->writes && r.error == 0);
        s->error = r.error;
        kthread_exit(0);
    };
    static auto restart = [](socket_pair &pair) { sorestart(pair.one); };
    static auto shut = [](socket_pair &pair) {
        socket_guard guard(pair.one);
        soshutdown(pair.one, SHUT_RDWR);
    };
    static auto fail = [](socket_pair &pair) {
        socket_guard guard(pair.one);
        pair.one->so_lasterror = ECONNRESET;
        soisdisconnected(pair.one);
    };
    // After a shutdown the reader sees the end of the stream, which is no error, while the writer
    // gets EPIPE. After a failure the reader is told the pending ECONNRESET.
    static constexpr struct {
        void (*deed)(socket_pair &);
        int writer, reader;
    } cases[] = {{restart, ERESTART, ERESTART}, {shut, EPIPE, 0}, {fail, EPIPE, ECONNRESET}};

    for (auto &c : cases) {
        for (const bool writes : {true, false}) {
            socket_pair pair(SOCK_STREAM);
            sleeper s = {pair.one, writes, -1};
            test_threads threads;
            const lwp *l = threads.start(sleep, &s);
            // The deed must find the thread asleep on the right buffer; done earlier, it would not
            // test the wakeup.
            while (!is_asleep_on(l, writes ? &pair.one->so_snd.sb_cv : &pair.one->so_rcv.sb_cv))
                yield();
            const close_in_progress others;
            c.deed(pair);
            // The thread stores its error before it exits, so s.error is read only after the join.
            threads.join();
            KCHECK_EQ(s.error, writes ? c.writer : c.reader);
        }
    }

    socket_pair pair(SOCK_STREAM);
    // Nobody sends here, so the limit of 30000 microseconds ends the read.
    const timeval time = {0, 30000, 0};
    KCHECK_EQ(so_setsockopt(curlwp, pair.one, SOL_SOCKET, SO_RCVTIMEO, &time, sizeof(time)), 0);
    KCHECK_EQ(receive(pair.one, bytes, 1).error, EWOULDBLOCK);
}
