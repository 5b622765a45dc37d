/* A server goes away while its files are in use, and is unmounted. */
#include "kern/test/nfs_files.h"
#include "kern/test/silent_buffer.h"
#include "kern/time/clock/timecounter.h"
#include "vfs/calls/syscalls.h"
#include "vfs/mount/fstrans.h"

static void write_and_wait(void *file)
{
    vnode *vp = static_cast<mounted_file *>(file)->vp;
    char text[] = "lost";

    // The forced unmount takes the vnode away from its file system while the write is waiting. The
    // reference keeps its memory until the write has returned.
    vref(vp);
    // With IO_SYNC the caller waits for the server, and learns that the text is lost: the unmount
    // turns the wait into EIO.
    KCHECK_EQ(vn_rdwr({UIO_WRITE, vp, text, sizeof(text), 0, UIO_SYSSPACE, IO_SYNC, curlwp->l_cred},
                      nullptr, curlwp),
              EIO);
    vrele(vp);
    kthread_exit(0);
}

static void ask_for_attributes(void *file)
{
    vnode *root = VFSTONFS(static_cast<mounted_file *>(file)->mp)->nm_rootvp;
    vattr va;

    vref(root);
    // Without LK_RETRY the lock fails once the vnode is dead. A thread that comes so late has
    // nothing to ask, and that is fine.
    if (vn_lock(root, LK_SHARED) == 0) {
        // The cached attributes count as missing now, so the next call must go to the server.
        VTONFS(root)->n_attrstamp = 0;
        KCHECK(VOP_GETATTR(root, &va, curlwp->l_cred) != 0);
        VOP_UNLOCK(root);
    }
    vrele(root);
    kthread_exit(0);
}

KTEST(a_silent_server_is_unmounted_by_force)
{
    for (int type : {SOCK_DGRAM, SOCK_STREAM}) {
        test_disk disk;
        test_server server(type, test_disk::serve, &disk);
        mounted_file file(server);
        test_threads threads;

        disk.losses = 1;
        threads.start(write_and_wait, &file);
        // Both hold the root's lock shared while they wait, and the unmount needs that vnode too.
        threads.start(ask_for_attributes, &file);
        threads.start(ask_for_attributes, &file);
        kpause("test", false, 100 * hz, nullptr);
        const time_t began = time_uptime;
        mount *mp = file.mp;
        // The mount is used once more after it is unmounted. This reference keeps its memory until
        // then.
        vfs_ref(mp);
        KCHECK_EQ(file.unmount(MNT_FORCE), 0);
        KCHECK(time_uptime - began < 60);
        /* Another one who wants that may have had to wait for his turn. */
        KCHECK_EQ(dounmount(mp, MNT_FORCE, curlwp), ENOENT);
        vfs_rele(mp);
        threads.join();
    }
}

static void ask_for_free_space(void *file)
{
    // A statvfs takes over two kilobytes, which is much for a kernel stack. One thread at a time
    // uses it.
    static constinit statvfs space;
    vnode *root = VFSTONFS(static_cast<mounted_file *>(file)->mp)->nm_rootvp;

    vref(root);
    // MNT_WAIT asks the server instead of taking the numbers known from before, so the thread is
    // inside the mount when the unmount comes.
    KCHECK(do_vnode_statvfs(root, &space, curlwp, MNT_WAIT) != 0);
    vrele(root);
    kthread_exit(0);
}

KTEST(a_mount_is_not_gone_before_those_who_ask_for_its_free_space)
{
    test_disk disk;
    test_server server(SOCK_DGRAM, test_disk::serve, &disk);
    mounted_file file(server);
    test_threads threads;

    disk.losses = 1;
    threads.start(ask_for_free_space, &file);
    kpause("test", false, hz, nullptr);
    KCHECK_EQ(file.unmount(MNT_FORCE), 0);
    threads.join();
}

/* It comes back after minutes, and everybody goes on. */
KTEST(a_server_that_returns_gets_everything)
{
    test_disk disk;
    test_server server(SOCK_STREAM, test_disk::serve, &disk);
    mounted_file file(server);
    char text[] = "delayed";

    disk.losses = 1;
    // Without IO_SYNC this succeeds against a silent server: the text is only in memory.
    KCHECK_EQ(vn_rdwr({UIO_WRITE, file.vp, text, sizeof(text), 0, UIO_SYSSPACE, 0, curlwp->l_cred},
                      nullptr, curlwp),
              0);
    kpause("test", false, 300 * hz, nullptr);
    disk.losses = 0;
    // No force: what is dirty is written first, after five minutes of silence as well. Eight bytes
    // must arrive, the zero included.
    file.unmount(0);
    KCHECK_EQ(disk.length, sizeof(text));
    KCHECK_EQ(memcmp(disk.disk, text, sizeof(text)), 0);
}

// The functions that use it are passed on without captures or arguments, so the mount is handed to
// them here.
static constinit mount *asked = nullptr;

static int ask_how_it_is_mounted()
{
    // The address is to be copied to a buffer that does not answer, so nfs_mount hangs in the
    // middle of its reply.
    nfs_args args = {.addr = user_ptr<sockaddr>(SILENT_BUFFER)};
    std::size_t length = sizeof(args);

    KCHECK_EQ(vfs_busy(asked), 0);
    mutex_enter(asked->mnt_updating);
    // The flag turns the call into a question. It is cleared before the lock is released, or the
    // next update would be taken for one too.
    asked->mnt_flag |= MNT_GETARGS;
    const int error = nfs_mount(asked, {}, &args, &length);
    asked->mnt_flag &= ~MNT_OP_FLAGS;
    mutex_exit(asked->mnt_updating);
    vfs_unbusy(asked);
    KCHECK(args.addrlen > 0);
    return error;
}

KTEST(who_asks_how_a_volume_is_mounted_keeps_nobody_from_it)
{
    run_process([] {
        test_disk disk;
        test_server server(SOCK_DGRAM, test_disk::serve, &disk);
        mounted_file file(server);

        asked = file.mp;
        mbuf *address = m_getcl(M_MAYSLEEP, MT_SONAME, 0); /* the longest that there is */
        // The first byte of a socket address is its length, so this one claims the full 255 bytes.
        memset(address->m_data, UINT8_MAX, UINT8_MAX);
        std::swap(VFSTONFS(asked)->nm_srvaddr, address);
        check_silent_buffer(ask_how_it_is_mounted, [] {
            // While the other thread hangs in its copy, the mount must still let itself be
            // suspended. Resuming takes `mnt_updating`, so this lock must be free as well.
            const bool is_free = vfs_suspend(asked, 0) == 0;
            if (is_free) {
                const mutex_guard guard(*asked->mnt_updating);
                vfs_resume(asked);
            }
            return is_free;
        });
        // The mount gets its real address back before it is unmounted, and the made-up one is
        // freed here.
        std::swap(VFSTONFS(asked)->nm_srvaddr, address);
        m_freem(address);
        KCHECK_EQ(file.unmount(0), 0);
    });
}
