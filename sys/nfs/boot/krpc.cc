/*
 * Makes RPC calls by UDP while the machine boots. krpc_call puts a header before the caller's
 * arguments, sends both from a reserved port with nfs_boot_sendrecv, and turns the server's
 * verdict into an error number, leaving the reply reader at the results. krpc_portmap is such a
 * call itself, and asks a server for the port of a program. The calls share last_xid, which is
 * counted up for each, and krpccheck knows an answer by that number. Strings for the arguments are
 * built by xdr_string_encode.
 */
#include "nfs/boot/krpc.h"
#include "abi/errno.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/base/printf.h"
#include "nfs/boot/boot.h"
#include "nfs/rpc/message.h"

static constexpr std::uint16_t portmap_port = 111;
static constexpr krpc_procedure portmap_getport = {{PORTMAP_PROGRAM, 2}, 3};

static constexpr int shortest_reply = 16;
static constexpr std::uint32_t empty_credential = 20; /* all of it is 0 */

static constinit std::uint32_t last_xid = 0xffffff00;

struct rpc_call_header {
    be32 xid;
    be32 type;
    be32 rpc_version;
    be32 program;
    be32 version;
    be32 procedure;
    be32 credential_kind;
    be32 credential_length;
    be32 credential[empty_credential / 4];
    be32 verifier[2];
};
// This is the form on the wire, so there must be no padding: 8 words, 5 of credential and 2 of
// verifier are 15 words, or 60 bytes.
static_assert(sizeof(rpc_call_header) == 60);

// Anything but a reply with our number is refused, and await_reply goes on waiting; this includes
// late answers to earlier calls. The length is tested first so that both words are there to copy.
static int krpccheck(mbuf **datagram, void *xid)
{
    be32 header[2];

    if ((*datagram)->m_pkthdr.len < shortest_reply)
        return -1;
    m_copydata(*datagram, 0, sizeof(header), header);
    return header[0] == *static_cast<std::uint32_t *>(xid) && header[1] == rpc_reply ? 0 : -1;
}

/* Servers trust callers with a port that only the superuser can have. */
static int bind_reserved_port(socket *so, lwp *l)
{
    int error = 0;

    // Goes down from 1023 to 512. Only a port in use leads to the next one; any other error would
    // be the same for all of them.
    for (std::uint16_t port = IPPORT_RESERVED - 1; port >= IPPORT_RESERVED / 2; port--) {
        error = nfs_boot_sobind_ipport(so, port, l);
        if (error != EADDRINUSE)
            break;
    }
    if (error)
        printf("bind failed\n");
    return error;
}

// The arguments become part of the request and are freed with it. Credential and verifier are not
// named below and are therefore zero.
static mbuf *make_request(const krpc_procedure &procedure, std::uint32_t xid, mbuf *arguments)
{
    mbuf *m = m_gethdr(M_MAYSLEEP, MT_DATA);

    *mtod<rpc_call_header>(m) = {
        .xid = xid,
        .type = rpc_call,
        .rpc_version = rpc_vers,
        .program = procedure.program.number,
        .version = procedure.program.version,
        .procedure = procedure.number,
        .credential_kind = rpc_auth_unix,
        .credential_length = empty_credential,
    };
    m->m_len = sizeof(rpc_call_header);
    m->m_next = arguments;
    // The packet header counts the whole chain, not just this first buffer.
    m->m_pkthdr.len = m->m_len + m_length(arguments);
    return m;
}

static int error_of(const rpc_verdict &verdict)
{
    constexpr int denied[] = {ERPCMISMATCH, EAUTH};
    constexpr int accepted[] = {0, EPROGUNAVAIL, EPROGMISMATCH, EPROCUNAVAIL};

    if (verdict.denied)
        return verdict.status < 2 ? denied[verdict.status] : EBADRPC;
    // The status comes from the server, so it is compared with the table's size before it is an
    // index. For example, 1 gives EPROGUNAVAIL, while 4 is in no table and gives EBADRPC.
    return verdict.status < 4 ? accepted[verdict.status] : EBADRPC;
}

static int exchange_at_boot(socket *so, const sockaddr_in &server, mbuf *request, std::uint32_t xid,
                            nfs_reply *reply, lwp *l)
{
    mbuf *answer;
    // Must come before the exchange, whose waiting depends on this timeout.
    int error = nfs_boot_setrecvtimo(so);

    if (!error)
        error = bind_reserved_port(so, l);
    if (!error)
        error = nfs_boot_sendrecv({.so = so,
                                   .to = server,
                                   .request = request,
                                   .context = &xid,
                                   .check = krpccheck,
                                   .l = l},
                                  &answer);
    if (error)
        return error;
    reply->begin(answer);
    reply->skip(8); /* what was checked */
    const rpc_verdict verdict = reply->verdict();
    // A reply that was cut short is noticed only by the reader, so its error goes before a verdict
    // that may be made of nothing.
    return reply->error() ? reply->error() : error_of(verdict);
}

int krpc_call(const sockaddr_in &server, const krpc_procedure &procedure, mbuf *arguments,
              nfs_reply *reply, lwp *l)
{
    const std::uint32_t xid = ++last_xid;
    // Made before anything can fail, so that the arguments are used up whatever the result, and
    // the one m_freem below serves every path.
    mbuf *request = make_request(procedure, xid, arguments);
    socket *so;
    int error = server.sin_family == AF_INET ? 0 : EAFNOSUPPORT;

    if (!error)
        error = socreate({.domain = AF_INET, .type = SOCK_DGRAM, .l = l}, &so);
    if (!error) {
        error = exchange_at_boot(so, server, request, xid, reply, l);
        soclose(so);
    }
    m_freem(request);
    return error;
}

int krpc_portmap(const sockaddr_in &server, const krpc_program &program, int protocol,
                 std::uint16_t *port, lwp *l)
{
    sockaddr_in portmapper = server;

    *port = portmap_port;
    // The port mapper is at a fixed port and need not be asked about itself.
    if (program.number == PORTMAP_PROGRAM)
        return 0;

    mbuf *m = m_get(M_MAYSLEEP, MT_DATA);
    const auto arguments = mtod<aligned_be32>(m);
    arguments[0] = program.number;
    arguments[1] = program.version;
    arguments[2] = std::uint32_t(protocol);
    // The call takes four words, the last of which is a port; it has no meaning in a question.
    arguments[3] = 0;
    m->m_len = 16;

    nfs_reply reply;
    portmapper.sin_port = portmap_port;
    if (int error = krpc_call(portmapper, portmap_getport, m, &reply, l))
        return error;
    *port = std::uint16_t(reply.word());
    // Tells whether the word just read was really there. A port of 0, the answer for a program
    // that is not registered, is passed on without an error.
    return reply.error();
}

// The string is a length word and the text, filled up to a multiple of four: 5 characters take 4 +
// 8 = 12 bytes. Null is returned if that is more than one cluster holds.
mbuf *xdr_string_encode(const char *text, int length)
{
    const auto size = int(4 + xdr_rounded(length));
    mbuf *m = size <= MCLBYTES ? nfsm_reqh(size > MLEN ? MCLBYTES : size) : nullptr;
    mbuf *last = m;

    // m_free returns the next buffer of the chain, which for a single one is null, so this too
    // reports failure.
    if (m && M_TRAILINGSPACE(m) < size)
        return m_free(m);
    if (m)
        nfsm_strtmbuf(&last, text, length);
    return m;
}
