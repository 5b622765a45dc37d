/*
 * With real servers on the first wire, which is an Ethernet: the board learns who it is, and calls
 * the NFS server that it was told. See `tests/network/with_servers`.
 */
#include "abi/errno.h"
#include "abi/if.h"
#include "abi/sockio.h"
#include "dev/root/root.h"
#include "dev/tree/device_impl.h"
#include "io/mbuf/mbuf.h"
#include "io/socket/socket.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/base.h"
#include "kern/test/ktest.h"
#include "kern/test/nfs_mount.h"
#include "kern/test/threads.h"
#include "kern/thread/bound.h"
#include "lib/libkern/string.h"
#include "net/ethernet/arp_impl.h"
#include "net/interface/if.h"
#include "netinet/address/in_var.h"
#include "nfs/boot/boot.h"
#include "nfs/mount.h"
#include "uvm/uio.h"
#include "vfs/mount/mounting.h"
#include "vfs/mount/walk.h"
#include "vfs/name/namei.h"
#include <utility>

namespace
{
/* "wire0" is the root device, for a scope. */
class diskless_machine
{
public:
    // The device is only a record with a name and a class. The name is the same as that of the
    // interface which clone creates, and this connects the two.
    diskless_machine()
    {
        strlcpy(device_.dv_xname, "wire0", sizeof(device_.dv_xname));
        device_.dv_class = DV_IFNET;
        former_root_ = std::exchange(root_device, &device_);
        clone(IFIOC_CLONE_CREATE);
    }
    // The interface goes first, while the root device still names it; then the former root device
    // is back for the tests that follow.
    ~diskless_machine()
    {
        clone(IFIOC_CLONE_DESTROY);
        root_device = former_root_;
    }
    // A copy would destroy the interface a second time.
    diskless_machine(const diskless_machine &) = delete;
    diskless_machine &operator=(const diskless_machine &) = delete;

private:
    static void clone(unsigned long command)
    {
        ifreq request = {.ifr_name = "wire0"};
        socket *so;

        // Interface commands go through a socket, whatever its kind; this one carries no data.
        KCHECK_EQ(socreate({.domain = AF_INET, .type = SOCK_DGRAM}, &so), 0);
        KCHECK_EQ(ifioctl(so, command, &request, curlwp), 0);
        soclose(so);
    }

    device &device_ = *kmem_new<device>();
    device *former_root_;
};
} // namespace

/* The server's file "data" gets some bytes, and they come back. */
static void use_server(const nfs_bootmount &root, int socket_type)
{
    // Static, since 40000 bytes are too many for a kernel stack. What an earlier call received is
    // still there, but cannot pass for new data because sent is filled afresh each time.
    static constinit char sent[20000], received[sizeof(sent)];
    test_mount mount(NFSMNT_VERS3 | NFSMNT_LOWPORT, socket_type);
    nfsnode &node = mount.node;

    // With sizes as large as the buffer, one WRITE and one READ carry all of it.
    mount.nm.nm_readsize = mount.nm.nm_writesize = sizeof(sent);
    *mtod<sockaddr_in>(mount.nm.nm_srvaddr) = root.bm_srvaddr;
    // The node first stands for the exported root directory. The lookup below replaces its handle
    // with that of "data", which the later calls then use.
    node.n_fhsize = root.bm_args.fhsize;
    memcpy(node.n_fh, root.bm_fh, node.n_fhsize);
    {
        nfs_call call(&node, NFSPROC_LOOKUP);
        nfs_reply reply;
        call.opaque("data", 4);
        KCHECK_EQ(nfs_request(call, kauth_cred_get(), curlwp, &reply), 0);
        const void *handle = reply.handle(true, &node.n_fhsize);
        KREQUIRE(handle);
        // Copied into the node before the reply goes out of scope.
        memcpy(node.n_fh, handle, node.n_fhsize);
    }
    for (char &byte : sent)
        byte = char(ktest_random());
    {
        buffer_uio uio(UIO_WRITE, sent, sizeof(sent), 0);
        nfs_call call(&node, NFSPROC_WRITE);
        nfs_reply reply;
        // The arguments after the file handle are offset, count, stability and then the data with
        // its own length, which is why the size is written twice. The odd offset of 7 keeps file
        // positions and buffer positions apart.
        call.wide(7);
        call.word(sizeof(sent));
        call.word(NFS_WRITE_FILESYNC);
        call.word(sizeof(sent));
        KCHECK_EQ(call.data(&uio, sizeof(sent)), 0);
        KCHECK_EQ(nfs_request(call, kauth_cred_get(), curlwp, &reply), 0);
    }
    buffer_uio uio(UIO_READ, received, sizeof(received), 0);
    nfs_call call(&node, NFSPROC_READ);
    nfs_reply reply;
    call.wide(7);
    call.word(sizeof(received));
    KCHECK_EQ(nfs_request(call, kauth_cred_get(), curlwp, &reply), 0);
    // Attributes are optional in the reply. If they are there, the file must be 7 + 20000 = 20007
    // bytes long.
    if (reply.flag())
        KCHECK_EQ(std::uint64_t(reply.record<nfsv3_fattr>()->size), 7 + sizeof(sent));
    KCHECK_EQ(reply.word(), sizeof(received));
    KCHECK(reply.flag()); /* the file ends here */
    // The results are read strictly in the order of the wire: attributes, count, end of file, and
    // then the data behind its length.
    KCHECK_EQ(reply.copy(&uio, reply.length(sizeof(received))), 0);
    KCHECK_EQ(memcmp(sent, received, sizeof(sent)), 0);
}

/* All clusters are in packets that nobody reads. */
class hoard_of_clusters
{
public:
    hoard_of_clusters()
    {
        // M_NOSLEEP makes the allocation return null when nothing is left, which ends the loop; a
        // sleeping one would wait instead. All are linked into one chain, so that a single m_freem
        // gives them back.
        while (mbuf *m = m_getcl(M_NOSLEEP, MT_DATA, 0)) {
            m->m_next = first_;
            first_ = m;
        }
    }
    ~hoard_of_clusters() { m_freem(first_); }
    hoard_of_clusters(const hoard_of_clusters &) = delete;
    hoard_of_clusters &operator=(const hoard_of_clusters &) = delete;

private:
    mbuf *first_ = nullptr;
};

KTEST(a_diskless_machine_finds_its_root)
{
    // Declared first, so that the interface is destroyed only after nfs_boot_cleanup has taken its
    // address away.
    diskless_machine machine;
    auto info = kmem_new<nfs_bootinfo>();

    KCHECK_EQ(nfs_boot_init(info, curlwp), 0);
    KCHECK_EQ(info->bi_myaddr.s_addr, 0x0a000001u);
    KCHECK_EQ(info->bi_gateway.s_addr, 0x0a000002u);
    KCHECK_EQ(info->bi_ifp->if_mtu, 1500u);
    KCHECK_EQ(strcmp(info->bi_root.bm_host, "server:/run/root"), 0);
    KCHECK_EQ(strcmp(hostname, "diskless"), 0);
    KCHECK_EQ(info->bi_root.bm_args.sotype, SOCK_STREAM);
    use_server(info->bi_root, SOCK_STREAM);
    use_server(info->bi_root, SOCK_DGRAM);
    {
        // The same transfers again while no cluster is to be had. The scope returns them before
        // the cleanup.
        const hoard_of_clusters hoard;
        use_server(info->bi_root, SOCK_STREAM);
        use_server(info->bi_root, SOCK_DGRAM);
    }
    nfs_boot_cleanup(info, curlwp);
    kmem_delete(info);
}

// No reference is taken for the caller. The result is good as long as the file system stays
// mounted, which the test below sees to itself.
static mount *find_mount(const char *from)
{
    for (mount_walk walk; mount *mp = walk.next();)
        if (strcmp(mp->mnt_stat.f_mntfromname, from) == 0)
            return mp;
    return nullptr;
}

/* Somebody claims the machine's address, if it has one that is in this state. */
static bool claim_address(std::uint32_t state)
{
    static constexpr std::uint8_t somebody[] = {2, 0, 0, 0, 0, 99};
    const mutex_guard guard(*softnet_lock);
    // A psref belongs to the CPU on which it was taken, so the thread must not move before it is
    // released.
    const bound_guard bound;
    psref reference;
    in_ifaddr *ia;
    {
        // Within the read section the address cannot go away. The reference taken before its end
        // lets it be used afterwards.
        const pserialize_read_guard reading;
        ia = in_get_ia({0x0a000001});
        if (ia && ia->ia_addrflags != state)
            ia = nullptr;
        if (ia)
            ifa_acquire(ia, &reference);
    }
    if (ia)
        arp_dad_conflict(ia, somebody);
    ifa_release(ia, &reference);
    return ia;
}

/* Once, while it is being tested. */
static void claim_new_address(void *)
{
    // The address does not exist until the mounting thread sets it, and is tentative only for a
    // while, so it is looked for at every tick.
    while (!claim_address(IN_ADDRF_TENTATIVE))
        kpause("claim", false, 1, nullptr);
    kthread_exit(0);
}

/* As its root would be, beside the one that the test image has. */
KTEST(a_diskless_machine_mounts_its_root)
{
    diskless_machine machine;
    test_threads threads;
    vnode *root, *data;
    vattr va;

    // Started before the mount, as the address is set and tested inside nfs_mountroot. The thread
    // ends only after a claim has succeeded, so join also proves that the conflict took place.
    threads.start(claim_new_address, nullptr);
    KREQUIRE(nfs_mountroot() == 0);
    threads.join();
    // Each round needs the address to be without flags still, so the second and third show that
    // the claim before them did not mark it.
    for (int i = 0; i < 3; i++)
        KCHECK(claim_address(0)); /* which is in vain as long as the root is there */
    mount *mp = find_mount("server:/run/root");
    KREQUIRE(mp);
    KCHECK_EQ(mp->mnt_flag & MNT_RDONLY, 0u);
    KCHECK_EQ(VFS_ROOT(mp, LK_SHARED, &root), 0);
    // Only the lock is dropped; the reference keeps the directory for the lookup.
    VOP_UNLOCK(root);
    KREQUIRE(nameiat_simple_kernel(root, "data", NSM_NOFOLLOW_NOEMULROOT, &data) == 0);
    vn_lock(data, LK_SHARED | LK_RETRY);
    KCHECK_EQ(VOP_GETATTR(data, &va, kauth_cred_get()), 0);
    KCHECK_EQ(va.va_type, VREG);
    // Both vnodes must be released before dounmount, which is not forced and would find the file
    // system busy.
    vput(data);
    vrele(root);
    // Keeps the mount structure in existence until dounmount has returned.
    vfs_ref(mp);
    KCHECK_EQ(dounmount(mp, 0, curlwp), 0);
    vfs_rele(mp);
}
