/*
 * Single remote procedure calls over UDP, before there is a mount: to the portmapper, who knows the
 * ports of other services, and to the mount daemon.
 */
#pragma once

#include "abi/in.h"

struct lwp;
struct mbuf;
class nfs_reply;

/* Programs */
enum : std::uint32_t {
    PORTMAP_PROGRAM = 100000,
    NFS_PROGRAM = 100003,
    MOUNT_PROGRAM = 100005,
};

struct krpc_program {
    std::uint32_t number, version;
};

struct krpc_procedure {
    krpc_program program;
    std::uint32_t number;
};

extern "C" {
/*
 * Uses up the arguments, and leaves the results to be read. ETIMEDOUT, or why the server refuses:
 * ERPCMISMATCH, EAUTH, EPROGUNAVAIL, EPROGMISMATCH, EPROCUNAVAIL, EBADRPC.
 */
int krpc_call(const sockaddr_in &server, const krpc_procedure &, mbuf *arguments, nfs_reply *,
              lwp *);
/* The server's port of a program, 0 if it has none. `protocol` is an IPPROTO_. */
int krpc_portmap(const sockaddr_in &server, const krpc_program &, int protocol, std::uint16_t *port,
                 lwp *);
mbuf *xdr_string_encode(const char *text, int length); /* null: too long, or no memory */
}
