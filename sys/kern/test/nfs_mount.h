/* A mount for tests of what lies below files: with one node, and no file system above. */
#pragma once

#include "abi/in.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/kmem.h"
#include "kern/sync/condvar.h"
#include "lib/libkern/string.h"
#include "nfs/node/nfsnode.h"
#include "nfs/rpc/transport.h"

/* Builds by hand the records that a real mount would have, so that the NFS transport can be run
   alone. The constructor links mount, NFS mount, vnode and node to each other and fills in the
   server's address, limits and wait channels. No connection is made here. The destructor marks the
   mount as going away before it disconnects, and frees the address and the records last. */
class test_mount
{
    struct records {
        mount mp;
        nfsmnt nm;
        vnode vn;
        kmutex interlock GUARDS("vn");
        nfsnode node;
        vattr attributes;
    };
    /* Must be declared ahead of the references below, which are initialized from it. */
    records *r_ = kmem_new<records>();

public:
    nfsmnt &nm = r_->nm;
    vnode &vn = r_->vn;
    nfsnode &node = r_->node;

    explicit test_mount(int flags, int socket_type = SOCK_DGRAM, std::uint16_t port = 0)
    {
        const sockaddr_in server = {.sin_len = sizeof(server),
                                    .sin_family = AF_INET,
                                    .sin_port = port,
                                    .sin_addr = {INADDR_LOOPBACK}};

        nfs_init();
        strlcpy(r_->mp.mnt_stat.f_mntfromname, "server:/test",
                sizeof(r_->mp.mnt_stat.f_mntfromname));
        r_->mp.mnt_data = &nm;
        nm.nm_vfsmount = &r_->mp;
        nm.nm_flag = flags;
        nm.nm_maxgroups = 16;
        nm.nm_socktype = socket_type;
        nm.nm_srvaddr = m_get(M_MAYSLEEP, MT_SONAME);
        *mtod<sockaddr_in>(nm.nm_srvaddr) = server;
        nm.nm_srvaddr->m_len = sizeof(server);
        /* Ticks of the NFS timer, not of the clock: three seconds. */
        nm.nm_timeout = 3 * nfs_ticks_a_second();
        nm.nm_maxtries = 10;
        nm.nm_deadafter = 9;
        nm.nm_readsize = nm.nm_writesize = nm.nm_dirsize = 8192;
        cv_init(&nm.nm_recvwait, "nfsrcv");
        cv_init(&nm.nm_sendwait, "nfssnd");
        cv_init(&nm.nm_discwait, "nfsdis");

        vn.v_mount = &r_->mp;
        vn.v_data = &node;
        vn.v_interlock = &r_->interlock;
        node.n_vnode = &vn;
        node.n_fhp = node.n_fh;
        node.n_fhsize = 32;
        node.n_vattr = &r_->attributes;
    }
    ~test_mount()
    {
        /* Set before the disconnection, so that whoever sees that also sees that the mount is
           ending. */
        nm.nm_state |= NMS_UNMOUNTING;
        nfs_disconnect(&nm);
        m_freem(nm.nm_srvaddr);
        nfs_fini();
        kmem_delete(r_);
    }
    test_mount(const test_mount &) = delete;
    test_mount &operator=(const test_mount &) = delete;
};
