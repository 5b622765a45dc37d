/* From a network interface to a root directory on a server. */
#include "nfs/boot/boot.h"
#include "abi/errno.h"
#include "dev/root/root.h"
#include "dev/tree/device.h"
#include "io/socket/socket.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "net/interface/if.h"
#include "net/route/route.h"
#include "netinet/ip/in.h"
#include "nfs/boot/krpc.h"
#include "nfs/rpc/message.h"

// Leads from the root device's name to an NFS file handle, each step resting on the one before:
// interface, address by BOOTP, MTU and default route, handle from the mount daemon, port of the
// NFS service. `nfs_boot_init()` runs them in that order. The answers gather in the caller's
// `nfs_bootinfo`; `bm_args` points into the same record, which must not move while the arguments
// are in use. Before a service is called or recorded, `find_service()` asks the server's port
// mapper for its port.
constinit int nfs_boot_rfc951 = 1;

static constexpr std::uint32_t mount_mnt = 1;

static void add_default_route(in_addr gateway)
{
    // As a mask, all zeros match every destination, which makes this the default route.
    constexpr sockaddr_in nowhere = {.sin_len = sizeof(nowhere)};
    const sockaddr_in everywhere = in_sockaddr({INADDR_ANY}), via = in_sockaddr(gateway);
    mutex_guard guard(*softnet_lock);

    // A failure is only reported: a server on the same link can be reached without the route.
    if (int error = rtrequest(RTM_ADD, sintocsa(&everywhere), sintocsa(&via), sintocsa(&nowhere),
                              RTF_UP | RTF_GATEWAY | RTF_STATIC, nullptr))
        printf("nfs_boot: add route, error=%d\n", error);
}

/* Its port, for a version of the program. EIO: it does not run there. */
static int find_service(sockaddr_in *server, const krpc_program &program, int protocol, lwp *l)
{
    std::uint16_t port;

    if (int error = krpc_portmap(*server, program, protocol, &port, l))
        return error;
    server->sin_port = port;
    // The port mapper answers 0 for a program that is not registered.
    return port ? 0 : EIO;
}

/* The mount daemon's answer to a path, from its newest version on. */
static int ask_mountd(sockaddr_in server, const char *path, std::uint32_t *version,
                      nfs_reply *reply, lwp *l)
{
    int error = 0;

    // Tries 3, 2 and 1. A version without a port, or one refused with `EPROGMISMATCH`, leads to
    // the next; success or another error of the call ends the search. `server` is a copy, so the
    // daemon's port does not get into the root's address.
    for (*version = 3; *version > 0; --*version) {
        const krpc_program mountd = {MOUNT_PROGRAM, *version};
        error = find_service(&server, mountd, IPPROTO_UDP, l);
        if (error)
            continue;
        mbuf *arguments = xdr_string_encode(path, int(strlen(path)));
        if (!arguments)
            return ENOMEM;
        error = krpc_call(server, {mountd, mount_mnt}, arguments, reply, l);
        if (error != EPROGMISMATCH)
            break;
    }
    if (error)
        printf("nfs_boot: mountd error=%d\n", error);
    return error;
}

static int get_handle(nfs_bootmount *root, const char *path, lwp *l)
{
    nfs_reply reply;
    std::uint32_t version;

    if (int error = ask_mountd(root->bm_srvaddr, path, &version, &reply, l))
        return error;
    const bool version3 = version == 3;
    // `find_nfs()` goes by this flag: after an answer from version 2 or 1 of the mount daemon it
    // looks for NFS version 2.
    if (!version3)
        root->bm_args.flags &= ~NFSMNT_VERS3;
    // The reply begins with the daemon's status. Anything but 0 goes up as the error number.
    const auto refusal = int(reply.word());
    if (refusal)
        return refusal;
    const void *handle = reply.handle(version3, &root->bm_args.fhsize);
    if (!handle)
        return reply.error();
    memcpy(root->bm_fh, handle, root->bm_args.fhsize);
    return 0;
}

/* Over a connection, or else with datagrams. */
static int find_nfs(nfs_bootmount *root, lwp *l)
{
    nfs_args *args = &root->bm_args;
    const krpc_program nfs = {NFS_PROGRAM, args->flags & NFSMNT_VERS3 ? 3u : 2u};

    // The port lands in `bm_srvaddr`, to which `bm_args.addr` points. `SOCK_STREAM` was set by
    // `find_root()` and stands if this succeeds; any error leads to datagrams.
    if (find_service(&root->bm_srvaddr, nfs, IPPROTO_TCP, l) == 0)
        return 0;
    args->sotype = SOCK_DGRAM;
    const int error = find_service(&root->bm_srvaddr, nfs, IPPROTO_UDP, l);
    if (error)
        printf("nfs_boot: portmap NFS, error=%d\n", error);
    return error;
}

static int find_root(nfs_bootmount *root, lwp *l)
{
    // Filled in before the daemon is asked, since `get_handle()` clears a flag here and sets the
    // size of the handle.
    root->bm_args = {
        .addr = as_user_ptr(sintosa(&root->bm_srvaddr)),
        .addrlen = sizeof(root->bm_srvaddr),
        .sotype = SOCK_STREAM,
        .fh = as_user_ptr(root->bm_fh),
        .flags = NFSMNT_NOCONNECT | NFSMNT_VERS3 | NFSMNT_LOWPORT,
        .hostname = as_user_ptr(root->bm_host),
    };
    // The first colon divides: "server:/export/root" gives "/export/root".
    const char *colon = strchr(root->bm_host, ':');
    if (!colon) {
        printf("nfs_boot: getfh - no pathname\n");
        return EIO;
    }
    if (int error = get_handle(root, colon + 1, l)) {
        printf("nfs_boot: mountd `%s', error=%d\n", root->bm_host, error);
        return error;
    }
    return find_nfs(root, l);
}

int nfs_boot_init(nfs_bootinfo *info, lwp *l)
{
    const char *name = device_xname(root_device);

    info->bi_ifp = ifunit(name);
    if (!info->bi_ifp) {
        printf("nfs_boot: '%s' not found\n", name);
        return ENXIO;
    }
    if (!nfs_boot_rfc951)
        return EADDRNOTAVAIL;
    printf("nfs_boot: trying BOOTP\n");
    // On failure it has already taken the interface down, so there is no cleanup here.
    if (int error = nfs_bootdhcp(info, l))
        return error;

    // An MTU of 0, which nobody told, fails this test too, and the interface keeps its own.
    if (info->bi_mtu >= NFS_BOOT_MIN_MTU)
        nfs_boot_setmtu(info->bi_ifp, info->bi_mtu, l);
    // Has to come before `find_root()`, as the server may lie behind the gateway.
    if (info->bi_gateway.s_addr)
        add_default_route(info->bi_gateway);
    const int error = find_root(&info->bi_root, l);
    if (error)
        nfs_boot_cleanup(info, l);
    return error;
}
