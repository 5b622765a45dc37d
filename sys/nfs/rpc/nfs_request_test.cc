/* Calls to a server that loses, delays and confuses everything. */
#include "kern/auth/cred.h"
#include "kern/process/limits/limits.h"
#include "kern/test/ktest.h"
#include "kern/test/nfs_server.h"
#include "kern/test/processes.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/timecounter.h"
#include "nfs/settings.h"

/* ACCESS with a number as its argument. The reply has one, too. */
static int call(test_mount &mount, std::uint32_t argument, std::uint32_t *result,
                bool *repeated = nullptr, nfs_procedure procedure = NFSPROC_ACCESS)
{
    nfs_call call(&mount.node, procedure);
    nfs_reply reply;

    call.word(argument);
    // A failed call of version 3 can still leave a reply, so the result depends on the reply and
    // not on the error.
    int error = nfs_request(call, kauth_cred_get(), curlwp, &reply);
    *result = reply ? reply.word() : 0;
    if (repeated)
        *repeated = reply.repeated;
    return error;
}

static void answer_at_once(test_server &server, const test_call &call)
{
    // 4 is ACCESS in version 3. The handle's length and its eight words come first in the
    // arguments, so the number that call() appended is at index 9.
    KCHECK_EQ(call.procedure(), 4u);
    server.reply(call.xid(), 0, call.arguments()[9] + 1);
}

KTEST(nfs_calls_are_answered)
{
    for (int type : {SOCK_DGRAM, SOCK_STREAM}) {
        test_server server(type, answer_at_once);
        served_mount mount(NFSMNT_VERS3, server);
        for (std::uint32_t i = 0; i < 5; i++) {
            std::uint32_t result;
            bool repeated;
            KCHECK_EQ(call(mount, i, &result, &repeated), 0);
            KCHECK_EQ(result, i + 1);
            KCHECK(!repeated);
        }
        // Five calls, five requests: nothing was sent twice.
        KCHECK_EQ(server.calls, 5);
    }
}

KTEST(a_process_that_may_have_no_buffers_connects_for_all)
{
    // The function that the new process runs captures nothing, so the mount reaches it through
    // this pointer.
    static constinit test_mount *needed = nullptr;
    test_server server(SOCK_STREAM, answer_at_once);
    served_mount mount(NFSMNT_VERS3 | NFSMNT_SOFTMNT, server);

    needed = &mount;
    run_process([] {
        rlimit none = {};
        std::uint32_t result;
        // The limit of 0 for socket buffers is set in a process of its own and leaves the one that
        // runs the tests alone. The call must succeed all the same, as the connection serves the
        // whole mount.
        KCHECK_EQ(dosetrlimit(curlwp, curproc(), RLIMIT_SBSIZE, &none), 0);
        KCHECK_EQ(call(*needed, 0, &result), 0);
    });
}

/* What a server says that does not do what it is asked. */
struct refusal {
    std::uint32_t words[5]; /* behind transaction and type */
    int version3;           /* the error, and 1000 more if there is a reply to read */
    int version2;
};

// The first word says whether the call was accepted (0) or denied. After acceptance come the
// verifier's kind and length, the RPC status and the status of NFS. Only when the server got as
// far as the last one does version 3 leave a reply to read, hence the 1000 in those rows. The
// call's argument picks the row, so new rows need no other change.
static constexpr refusal refusals[] = {
    {{rpc_msgdenied, rpc_mismatch, 2, 2}, EOPNOTSUPP, EOPNOTSUPP},
    {{rpc_msgdenied, rpc_autherr, 5}, EACCES, EACCES},
    {{7, 0, 0, 0, 0}, EBADRPC, EBADRPC},
    {{0, 0, 0, 2}, EPROTONOSUPPORT, EPROTONOSUPPORT},
    {{0, 0, 0x80000000, 0, 0}, EBADRPC, EBADRPC},
    {{0, 0, 0, 0, 2}, 1000 + ENOENT, ENOENT},
    {{0, 0, 0, 0, 10002}, 1000 + EINVAL, EINVAL},
    {{0, 0, 0, 0, 10004}, 1000 + ENOTSUP, ENOTSUP},
    {{0, 0, 0, 0, 0x80000001}, 1000 + EINVAL, EINVAL},
};

static void refuse(test_server &server, const test_call &call)
{
    const auto &words = static_cast<const refusal *>(server.context)[call.arguments()[9]].words;
    server.send({call.xid(), rpc_reply, words[0], words[1], words[2], words[3], words[4]});
}

KTEST(errors_of_nfs_servers_are_told)
{
    test_server server(SOCK_DGRAM, refuse, const_cast<refusal *>(refusals));
    served_mount mount3(NFSMNT_VERS3, server), mount2(0, server);

    // 32 bytes are eight words. In version 3 the length comes before them and the row number lands
    // at index 9; in version 2 the handle fills 0 to 7, and the number is written twice to reach
    // the same index.
    mount3.node.n_fhsize = mount2.node.n_fhsize = 32;
    for (unsigned i = 0; i < sizeof(refusals) / sizeof(refusals[0]); i++) {
        for (test_mount *mount : {&mount3, &mount2}) {
            /* In version 2 no length stands before the handle. */
            nfs_call call(&mount->node, NFSPROC_ACCESS);
            nfs_reply reply;
            if (mount == &mount2)
                call.word(i);
            call.word(i);
            const int error = nfs_request(call, kauth_cred_get(), curlwp, &reply);
            // One number tells both the error and whether a reply was left, so a missing reply
            // shows up as well as a wrong error.
            KCHECK_EQ(error + (reply ? 1000 : 0),
                      mount == &mount2 ? refusals[i].version2 : refusals[i].version3);
        }
    }
}

/* Small numbers for the most part, which mean something in many places. */
static void answer_nonsense(test_server &server, const test_call &call)
{
    mbuf *m = m_get(M_MAYSLEEP, MT_DATA);
    const auto words = mtod<aligned_be32>(m);

    // The transaction and the type are right, so that the message is taken for the answer and the
    // nonsense behind them gets read.
    words[0] = call.xid();
    words[1] = rpc_reply;
    // Three times out of four the word is 0 or 1, with 0 twice as likely (0, 1 and 2 halved give
    // 0, 0 and 1); otherwise it is any number.
    for (int i = 2; i < 50; i++)
        words[i] = ktest_random() % 4 ? ktest_random() % 3 / 2 : ktest_random();
    // 8 to 197 bytes, so the end can fall inside a word but not beyond the 50 words that were
    // written.
    m->m_len = 8 + int(ktest_random() % 190);
    server.send(m);
}

KTEST(nonsense_from_nfs_servers_does_no_harm)
{
    test_server server(SOCK_DGRAM, answer_nonsense);
    served_mount mount(NFSMNT_VERS3 | NFSMNT_SOFTMNT, server);
    int good = 0;

    for (int i = 0; i < 500; i++) {
        static constinit char room[300];
        buffer_uio uio(UIO_READ, room, sizeof(room), 0);
        nfs_call call(&mount.node, NFSPROC_LOOKUP);
        nfs_reply reply;
        int size;
        const int error = nfs_request(call, kauth_cred_get(), curlwp, &reply);
        // A status made up by the server must not come through as it is, only as an error number
        // of the system.
        KCHECK(error >= 0 && error < 100);
        if (!reply)
            continue;
        good += error == 0;
        const void *handle = reply.handle(true, &size);
        // A missing handle and an error must go together, or a caller that checks just one of them
        // would go wrong.
        KCHECK_EQ(handle != nullptr, reply.error() == 0);
        if (reply.flag())
            reply.record<nfsv3_fattr>();
        // Reading goes on even after an error, when the length is 0. The limit keeps the copy
        // within the room.
        reply.copy(&uio, reply.length(sizeof(room)));
    }
    // Without enough successful replies, the reading of results above would hardly have been
    // tried.
    KCHECK(good > 10);
}

/* Loses the first calls, and then first says some nonsense. */
static void answer_late(test_server &server, const test_call &call)
{
    // The count includes the call being served, so the first two are lost and the third is
    // answered.
    if (server.calls < 3)
        return;
    // Before the good answer come a message that is a call and not a reply, one for a transaction
    // that nobody waits for, and one that ends after its first word. The last line answers the
    // same call again, with another result that must not be seen.
    server.send({call.xid(), rpc_call, 0, 0, 0, 0, 0, 1});
    server.send({call.xid() + 1, rpc_reply, 0, 0, 0, 0, 0, 2});
    server.send({call.xid()});
    server.reply(call.xid(), 0, 3);
    server.reply(call.xid(), 0, 4);
}

KTEST(lost_datagrams_are_sent_again)
{
    test_server server(SOCK_DGRAM, answer_late);
    served_mount mount(NFSMNT_VERS3, server);
    const nfs_statistics before = nfsstats;
    const time_t began = time_uptime;
    std::uint32_t result;
    bool repeated;

    KCHECK_EQ(call(mount, 0, &result, &repeated), 0);
    KCHECK_EQ(result, 3u);
    KCHECK(repeated);
    KCHECK(time_uptime - began >= 8 && time_uptime - began <= 11); /* 3 s, and twice as much */
    // The call went out three times, the first of which is no retransmission.
    KCHECK_EQ(nfsstats.retransmissions - before.retransmissions, 2u);
    KCHECK_EQ(nfsstats.invalid_replies - before.invalid_replies, 1u);

    KCHECK_EQ(call(mount, 0, &result, &repeated), 0);
    // By now the server answers each call at once, so this one is sent a single time.
    KCHECK(!repeated);
    // The unknown transaction of both rounds, and the second answer to the first call, which was
    // still waiting in the socket.
    KCHECK_EQ(nfsstats.unexpected_replies - before.unexpected_replies, 3u);
    KCHECK_EQ(mount.nm.nm_inflight, 0);
}

static void say_nothing(test_server &, const test_call &) {}
static void hang_up(test_server &server, const test_call &)
{
    server.hang_up();
}

KTEST(a_soft_mount_gives_up)
{
    struct {
        int type;
        test_server::answer *serve;
    } const cases[] = {
        {SOCK_DGRAM, say_nothing}, {SOCK_STREAM, say_nothing}, {SOCK_STREAM, hang_up}};

    // A server may be silent on either kind of socket, or close the stream at every call. The last
    // must use up the attempts too, or the client would connect for ever.
    for (const auto &c : cases) {
        test_server server(c.type, c.serve);
        served_mount mount(NFSMNT_VERS3 | NFSMNT_SOFTMNT | NFSMNT_FIXEDRTO, server);
        std::uint32_t result;

        mount.nm.nm_maxtries = 3;
        // With a timeout of one second and three attempts the test stays short.
        mount.nm.nm_timeout = nfs_ticks_a_second();
        KCHECK_EQ(call(mount, 0, &result), EIO);
    }
}

/* Busy for some time, each time with another transaction. */
static void be_busy(test_server &server, const test_call &call)
{
    auto last = static_cast<std::uint32_t *>(server.context);

    // A server may remember its answer to a transaction and repeat it, so asking again with the
    // same number could bring back the old refusal. The first comparison is with 0, which is never
    // drawn.
    KCHECK(call.xid() != *last);
    *last = call.xid();
    // 10008 is the status of version 3 that asks the client to try again later. The first three
    // calls get it and the fourth succeeds.
    server.reply(call.xid(), server.calls < 4 ? 10008 : 0);
}

KTEST(a_busy_server_is_asked_later)
{
    std::uint32_t result, last = 0;
    test_server server(SOCK_STREAM, be_busy, &last);
    served_mount mount(NFSMNT_VERS3, server);
    const time_t began = time_uptime;

    KCHECK_EQ(call(mount, 0, &result), 0);
    KCHECK_EQ(server.calls, 4);
    KCHECK(time_uptime - began >= 7 && time_uptime - began <= 10); /* 1 s, 2 s, 4 s */
}

struct guarded_file {
    uid_t allowed;
    // Room for just the four calls that the test expects; a further one would be written behind
    // the end.
    int uids[4]; /* who asked */
};

static void guard_file(test_server &server, const test_call &call)
{
    auto file = static_cast<guarded_file *>(server.context);

    file->uids[server.calls - 1] = int(call.uid());
    server.reply(call.xid(), call.uid() == file->allowed ? 0 : EACCES);
}

KTEST(data_moves_as_the_owner_or_as_the_caller)
{
    guarded_file file = {.allowed = 0};
    test_server server(SOCK_DGRAM, guard_file, &file);
    served_mount mount(NFSMNT_VERS3, server);
    std::uint32_t result;

    /* The owner is not allowed any more. That is remembered, until it changes. */
    mount.node.n_vattr->va_uid = 77;
    // This takes two requests: as the owner 77, which is refused, and again as the caller, who is
    // 0. The next read goes out as the caller at once, so three requests have been made in all.
    KCHECK_EQ(call(mount, 0, &result, nullptr, NFSPROC_READ), 0);
    KCHECK_EQ(call(mount, 0, &result, nullptr, NFSPROC_READ), 0);
    KCHECK_EQ(file.uids[0], 77);
    KCHECK_EQ(file.uids[1], 0);
    KCHECK_EQ(file.uids[2], 0);
    KCHECK((mount.node.n_flag & NCALLERCRED) != 0);

    /* Of all else only the caller is asked. */
    file.allowed = 77;
    // Had the request gone out as the owner, it would have succeeded now. The count of four shows
    // that there was no second attempt either.
    KCHECK_EQ(call(mount, 0, &result, nullptr, NFSPROC_ACCESS), EACCES);
    KCHECK_EQ(server.calls, 4);
}

/* Answers in pieces that begin and end anywhere, and hangs up now and then. */
static void answer_in_pieces(test_server &server, const test_call &call)
{
    const std::uint32_t result = call.arguments()[9] + 1;

    if (ktest_random() % 4 == 0) {
        // Half of the time the connection breaks within a message: 32 bytes are announced, but
        // only 8 follow.
        if (ktest_random() % 2)
            server.send({NFS_LAST_FRAGMENT | 32, call.xid(), 1});
        return server.hang_up();
    }
    if (ktest_random() % 8 == 0) {
        // A length far beyond what is sent, after which the stream ends.
        server.send({NFS_LAST_FRAGMENT | 65941, call.xid(), 1});
        return server.hang_up();
    }
    server.send({NFS_LAST_FRAGMENT}); /* an empty message */
    // The reply is split into fragments of 8, 12 and 12 bytes, with empty ones between the first
    // two. Only the last carries the mark that ends the message, and joined together they are the
    // eight words of a plain reply.
    server.send({8, call.xid(), 1, 0 /* an empty one */, 0});
    // The pause falls in the middle of a message, so what has arrived must be kept until the rest
    // comes.
    if (ktest_random() % 4 == 0)
        kpause("pieces", false, 6 * hz, nullptr);
    server.send({12, 0, 0, 0});
    server.send({NFS_LAST_FRAGMENT | 12, 0, 0, result});
}

KTEST(replies_come_in_fragments)
{
    test_server server(SOCK_STREAM, answer_in_pieces);
    served_mount mount(NFSMNT_VERS3, server);

    for (std::uint32_t i = 0; i < 40; i++) {
        std::uint32_t result;
        bool repeated;
        const int before = server.calls;
        KCHECK_EQ(call(mount, i, &result, &repeated), 0);
        KCHECK_EQ(result, i + 1);
        // The flag must agree with what the server saw: it is set just when more than one request
        // arrived for this call.
        KCHECK_EQ(repeated, server.calls > before + 1);
    }
}

/* Keeps some calls back, so that replies come in any order; forgets some, or answers twice. */
struct shuffled {
    // A transaction of 0 marks an empty slot, which works because no call has that number.
    std::uint32_t xid[4], result[4];
};

static void answer_in_any_order(test_server &server, const test_call &call)
{
    auto kept = static_cast<shuffled *>(server.context);
    // A new call pushes out the one kept in its slot, and only then is the old one answered.
    // Replies therefore depend on further calls arriving, be it only repeated ones.
    const unsigned slot = ktest_random() % 4;

    if (kept->xid[slot])
        server.reply(kept->xid[slot], 0, kept->result[slot]);
    if (kept->xid[slot] && ktest_random() % 4 == 0)
        server.reply(kept->xid[slot], 0, kept->result[slot]);
    // One call in eight is forgotten, and its sender has to ask again.
    kept->xid[slot] = ktest_random() % 8 ? call.xid() : 0;
    kept->result[slot] = call.arguments()[9] + 1;
}

static void call_often(void *mount)
{
    for (int i = 0; i < 40; i++) {
        std::uint32_t result;
        // Arguments are random, so a reply meant for another thread would show in the result.
        const std::uint32_t argument = ktest_random();
        KCHECK_EQ(call(*static_cast<test_mount *>(mount), argument, &result), 0);
        KCHECK_EQ(result, argument + 1);
    }
    kthread_exit(0);
}

KTEST(each_thread_gets_its_own_reply)
{
    shuffled kept = {};
    test_server server(SOCK_DGRAM, answer_in_any_order, &kept);
    served_mount mount(NFSMNT_VERS3 | NFSMNT_FIXEDRTO, server);
    served_mount other(NFSMNT_VERS3 | NFSMNT_FIXEDRTO, server);
    test_threads threads;

    // A fifth of a second: the last calls get their answers only because they are sent again, and
    // longer waits would make the test slow.
    mount.nm.nm_timeout = other.nm.nm_timeout = nfs_ticks_a_second() / 5;

    // Threads 0, 4 and 8 use the second mount and the other seven share the first, so replies are
    // sorted both among threads and among mounts.
    for (int i = 0; i < 10; i++)
        threads.start(call_often, i % 4 ? &mount : &other);
    threads.join();
    KCHECK_EQ(mount.nm.nm_inflight, 0);
    KCHECK_EQ(mount.nm.nm_rcvwaiters, 0);
    // This queue is common to all mounts; a request left on it would outlive its caller.
    KCHECK_EQ(nfs_reqq.first(), nullptr);
}

/* Says nothing to the first call, and is never asked by that connection again. */
static void answer_second(test_server &server, const test_call &call)
{
    if (server.calls > 1)
        server.reply(call.xid(), 0);
}

static void call_twice(void *mount)
{
    std::uint32_t result;
    bool repeated;
    KCHECK_EQ(call(*static_cast<test_mount *>(mount), 0, &result, &repeated), 0);
    // The first request got no answer, so the call can only have ended by being sent again on the
    // new connection.
    KCHECK(repeated);
    KCHECK_EQ(call(*static_cast<test_mount *>(mount), 0, &result, &repeated), 0);
    KCHECK(!repeated);
    kthread_exit(0);
}

KTEST(new_settings_need_a_new_connection)
{
    for (int type : {SOCK_DGRAM, SOCK_STREAM}) {
        test_server server(type, answer_second);
        served_mount mount(NFSMNT_VERS3, server);
        test_threads threads;

        threads.start(call_twice, &mount);
        // Gives the thread time to connect and send its call before the connection is taken away.
        kpause("test", false, hz, nullptr);
        KCHECK(mount.nm.nm_sock != nullptr);
        const time_t began = time_uptime;
        nfs_safedisconnect(&mount.nm);
        threads.join();
        // The call must go out again soon after the disconnection, and not only when its timeout
        // has passed.
        KCHECK(time_uptime - began <= 2);
    }
}

static void call_and_be_answered(void *mount)
{
    std::uint32_t result;
    KCHECK_EQ(call(*static_cast<test_mount *>(mount), 6, &result), 0);
    KCHECK_EQ(result, 7u);
    kthread_exit(0);
}

/* A stream has marks between the calls, and datagrams have none. */
KTEST(calls_under_way_change_to_another_kind_of_socket)
{
    constexpr int flags = NFSMNT_VERS3 | NFSMNT_SOFTMNT;
    constexpr std::uint16_t nobody = 9;

    for (int type : {SOCK_DGRAM, SOCK_STREAM}) {
        test_server server(type, answer_at_once);
        // The mount begins with the other kind of socket and a port where nobody answers, so the
        // call is still waiting when the settings change.
        test_mount mount(flags, type == SOCK_STREAM ? SOCK_DGRAM : SOCK_STREAM, nobody);
        test_threads threads;

        threads.start(call_and_be_answered, &mount);
        kpause("test", false, hz, nullptr);
        // The port is changed before the kind of socket, so that the new connection finds the
        // server.
        mtod<sockaddr_in>(mount.nm.nm_srvaddr)->sin_port = server.port;
        nfs_decode_args(&mount.nm, {.sotype = type, .flags = flags});
        threads.join();
    }
}

static constinit test_mount *interruptible = nullptr;

static void call_until_signal(void *)
{
    std::uint32_t result;
    // The error becomes the exit status, which the parent finds shifted by 8 bits in what it waits
    // for.
    end_process(call(*interruptible, 0, &result));
}

/* Only the process that is asked to end gives up. */
static void interrupt_calls()
{
    const pid_t first = start_process(call_until_signal), second = start_process(call_until_signal);

    kpause("test", false, hz, nullptr);
    // SIGWINCH is ignored by default, so it must not end the call.
    send_signal(second, SIGWINCH);
    send_signal(first, SIGINT);
    KCHECK_EQ(wait_for(P_PID, first).status, EINTR << 8);
    const time_t began = time_uptime;
    kpause("test", false, 10 * hz, nullptr);
    send_signal(second, SIGTERM);
    KCHECK_EQ(wait_for(P_PID, second).status, EINTR << 8);
    KCHECK(time_uptime - began >= 10);
}

KTEST(signals_end_calls_of_interruptible_mounts)
{
    test_server server(SOCK_DGRAM, say_nothing);
    served_mount mount(NFSMNT_VERS3 | NFSMNT_INTR, server);

    interruptible = &mount;
    // Only a parent can wait for its children, so the process that starts the callers is also the
    // one that checks them.
    run_process(interrupt_calls);
}

static void answer_new_connection(test_server &server, const test_call &call)
{
    // The first call costs the connection, and whatever comes later is answered.
    if (server.calls == 1)
        server.hang_up();
    else
        server.reply(call.xid(), 0);
}

/* Whoever connects again gives up meanwhile, and another one waits for the connection. */
static void interrupt_connecting()
{
    const pid_t first = start_process(call_until_signal), second = start_process(call_until_signal);

    kpause("test", false, hz / 2, nullptr);
    send_signal(first, SIGINT);
    KCHECK_EQ(wait_for(P_PID, first).status, EINTR << 8);
    // The second process must take over the connecting and get its answer. If the first had kept
    // its claim when it gave up, this wait would not end.
    KCHECK_EQ(wait_for(P_PID, second).status, 0);
}

KTEST(who_gives_up_while_a_server_comes_back_leaves_the_connection_to_others)
{
    test_server server(SOCK_STREAM, answer_new_connection);
    served_mount mount(NFSMNT_VERS3 | NFSMNT_INTR, server);

    interruptible = &mount;
    run_process(interrupt_connecting);
}

static void call_in_vain(void *mount)
{
    std::uint32_t result;
    KCHECK_EQ(call(*static_cast<test_mount *>(mount), 0, &result), EIO);
    kthread_exit(0);
}

KTEST(a_forced_unmount_does_not_wait_for_a_silent_server)
{
    for (int type : {SOCK_DGRAM, SOCK_STREAM}) {
        test_server server(type, say_nothing);
        served_mount mount(NFSMNT_VERS3, server);
        test_threads threads;

        for (int i = 0; i < 5; i++)
            threads.start(call_in_vain, &mount);
        // Long enough for several attempts, so that the threads are caught in the longer waits
        // between them.
        kpause("test", false, 20 * hz, nullptr);
        const time_t began = time_uptime;
        nfs_force(&mount.nm, true);
        threads.join();
        KCHECK(time_uptime - began < 10);
        std::uint32_t result;
        // The mount is not a soft one, yet calls that begin after the force must fail as well
        // instead of waiting for the server.
        KCHECK_EQ(call(mount, 0, &result), EIO);
    }
}
