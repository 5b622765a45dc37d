/*
 * Makes single calls to a test server on the loopback and compares each result with a table. A
 * call's one argument is the index of its case, by which answer() finds the words to send back.
 */
#include "kern/test/ktest.h"
#include "kern/test/nfs_server.h"
#include "netinet/ip/in.h"
#include "nfs/boot/krpc.h"

struct answer_case {
    std::uint32_t words[6]; /* behind transaction and type */
    int error;
};

static constexpr answer_case answers[] = {
    {{0, 0, 0, 0, 4711}, 0},      {{0, 1, 4, 9, 0, 4711}, 0}, /* with a verifier */
    {{0, 0, 0, 1}, EPROGUNAVAIL}, {{0, 0, 0, 2, 1, 1}, EPROGMISMATCH}, {{0, 0, 0, 3}, EPROCUNAVAIL},
    {{0, 0, 0, 4}, EBADRPC},      {{1, 0, 2, 2}, ERPCMISMATCH},        {{1, 1, 5}, EAUTH},
    {{0, 0, 401}, EBADRPC},       {{0, 0, 0xfffffffd, 0}, EBADRPC},
};

/* First something that is no reply to the call. A denial ends after its reason. */
static void answer(test_server &server, const test_call &call)
{
    const auto &words = answers[call.arguments()[0]].words;

    KCHECK(call.words[3] == MOUNT_PROGRAM && call.version() == 3 && call.procedure() == 1);
    // In turn a call instead of a reply, a reply to another transaction, and a reply that ends
    // after its first word. krpc_call() has to pass over these three, or the first case would not
    // return 0.
    server.send({call.xid(), 0, 0, 0, 0, 0, 1});
    server.send({call.xid() - 1, 1, 0, 0, 0, 0, 1});
    server.send({call.xid(), 1, 0});
    if (words[0] == 1 && words[1] == 1)
        server.send({call.xid(), 1, words[0], words[1], words[2]});
    else
        server.send({call.xid(), 1, words[0], words[1], words[2], words[3], words[4], words[5]});
}

KTEST(answers_to_single_calls)
{
    test_server server(SOCK_DGRAM, answer);
    const sockaddr_in address = in_sockaddr({INADDR_LOOPBACK}, server.port);

    for (const answer_case &c : answers) {
        nfs_reply reply;
        mbuf *arguments = nfsm_reqh(4);
        *mtod<aligned_be32>(arguments) = std::uint32_t(&c - answers);
        arguments->m_len = 4;
        KCHECK_EQ(krpc_call(address, {{MOUNT_PROGRAM, 3}, 1}, arguments, &reply, curlwp), c.error);
        if (!c.error)
            KCHECK_EQ(reply.word(), 4711u);
    }
}
