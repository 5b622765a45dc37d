/* While the mount of a server is suspended, or goes, others wait for their turn: not for long. */
#include "kern/base/system.h"
#include "kern/test/nfs_files.h"
#include "kern/time/clock/timecounter.h"
#include "vfs/mount/fstrans.h"
#include "vfs/vnode/sync.h"

static void unmount_in_peace(void *file)
{
    static_cast<mounted_file *>(file)->unmount(0);
    kthread_exit(0);
}

static void look_at_root(void *file)
{
    vnode *root = VFSTONFS(static_cast<mounted_file *>(file)->mp)->nm_rootvp;
    vattr va;

    vn_lock(root, LK_SHARED | LK_RETRY);
    // A stamp of 0 makes the cached attributes count as missing, so VOP_GETATTR has to ask the
    // server and waits there, inside the mount.
    VTONFS(root)->n_attrstamp = 0;
    KCHECK_EQ(VOP_GETATTR(root, &va, curlwp->l_cred), 0);
    VOP_UNLOCK(root);
    kthread_exit(0);
}

static void write_text(const mounted_file &file, char *text, std::size_t length)
{
    KCHECK_EQ(vn_rdwr({UIO_WRITE, file.vp, text, length, 0, UIO_SYSSPACE, 0, curlwp->l_cred},
                      nullptr, curlwp),
              0);
}

KTEST(a_silent_server_keeps_no_other_file_system)
{
    // Datagrams and streams have different ways to find out that a server is silent, so each runs
    // through everything.
    for (int type : {SOCK_DGRAM, SOCK_STREAM}) {
        test_disk disk;
        test_server server(type, test_disk::serve, &disk);
        mounted_file file(server);
        test_threads threads;
        char first[] = "first", second[] = "second";

        /* Somebody is in it, and waits. */
        disk.losses = 1;
        threads.start(look_at_root, &file);
        kpause("test", false, hz, nullptr);
        // The thread waits inside the mount and cannot leave it. Suspending must give up with
        // EBUSY instead of waiting along with it.
        KCHECK_EQ(vfs_suspend(file.mp, 0), EBUSY);
        disk.losses = 0;
        // Nobody may be left in the mount, or the next suspension would fail as this one did.
        threads.join();

        /* The server goes when it is suspended. */
        KCHECK_EQ(vfs_suspend(file.mp, 0), 0);
        write_text(file, first, sizeof(first));
        disk.losses = 1;
        // A suspended mount holds up others, so a sync ends with an error here even with MNT_WAIT.
        // The text stays dirty in memory, and the sync after resuming writes it.
        KCHECK_EQ(VFS_SYNC(file.mp, MNT_WAIT, curlwp->l_cred), ETIMEDOUT);
        vfs_resume(file.mp);
        disk.losses = 0;
        KCHECK_EQ(VFS_SYNC(file.mp, MNT_WAIT, curlwp->l_cred), 0);
        KCHECK_EQ(memcmp(disk.disk, first, sizeof(first)), 0);

        /* Or before that, and there is something to write. */
        write_text(file, second, sizeof(second));
        // "second" with its zero has 7 bytes and covers the 6 of "first", so the last comparison
        // cannot succeed with old data.
        disk.losses = 1;
        threads.start(unmount_in_peace, &file);
        // Time enough for the unmount to begin and to wait for a server that does not take the
        // dirty text.
        kpause("test", false, 30 * hz, nullptr);
        // If the waiting unmount kept the suspension for itself, the root file system could not be
        // suspended now.
        KCHECK_EQ(vfs_suspend(rootvnode->v_mount, 1), 0);
        vfs_resume(rootvnode->v_mount);
        disk.losses = 0;
        threads.join();
        // The unmount was not forced, so it had to write the text before the mount went.
        KCHECK_EQ(memcmp(disk.disk, second, sizeof(second)), 0);
    }
}

KTEST(pages_outlast_the_silence_of_a_server)
{
    test_disk disk;
    test_server server(SOCK_STREAM, test_disk::serve, &disk);
    mounted_file file(server);
    char text[] = "kept";

    KCHECK_EQ(vfs_suspend(file.mp, 0), 0);
    write_text(file, text, sizeof(text));
    disk.losses = 1;
    KCHECK_EQ(VFS_SYNC(file.mp, MNT_WAIT, curlwp->l_cred), ETIMEDOUT);
    // The pages are dirty and cannot be written. Freeing them, however often it is tried, must not
    // drop them: the sync at the end still has to find the text.
    for (int i = 0; i < 5; i++)
        file.free_pages();
    disk.losses = 0;
    vfs_resume(file.mp);
    KCHECK_EQ(VFS_SYNC(file.mp, MNT_WAIT, curlwp->l_cred), 0);
    KCHECK_EQ(memcmp(disk.disk, text, sizeof(text)), 0);
}

static void unmount_in_vain(void *mounted)
{
    const auto mp = static_cast<mount *>(mounted);

    // The forced unmount overtakes this one, which must end with an error and not claim that it
    // has unmounted anything.
    KCHECK(dounmount(mp, 0, curlwp) != 0);
    vfs_rele(mp);
    kthread_exit(0);
}

/* Whoever waits for the server then hears of it. */
KTEST(force_helps_where_an_unmount_waits)
{
    for (int type : {SOCK_DGRAM, SOCK_STREAM}) {
        test_disk disk;
        test_server server(type, test_disk::serve, &disk);
        mounted_file file(server);
        test_threads threads;
        char text[] = "lost";

        write_text(file, text, sizeof(text));
        disk.losses = 1;
        // This reference is for the thread, which drops it itself. It keeps the mount's memory
        // valid when the forced unmount is done first.
        vfs_ref(file.mp);
        threads.start(unmount_in_vain, file.mp);
        kpause("test", false, 30 * hz, nullptr);
        // Uptime, since the clock of the day may be set while the test runs.
        const time_t began = time_uptime;
        KCHECK_EQ(file.unmount(MNT_FORCE), 0);
        KCHECK(time_uptime - began < 60);
        threads.join();
    }
}

static void write_at_once(void *mounted)
{
    const auto file = static_cast<mounted_file *>(mounted);
    char text[] = "lost";

    // IO_SYNC makes the write wait for the server, so its failure comes back here. Which error it
    // is depends on the way of the delay, hence any will do.
    KCHECK(
        vn_rdwr({UIO_WRITE, file->vp, text, sizeof(text), 0, UIO_SYSSPACE, IO_SYNC, curlwp->l_cred},
                nullptr, curlwp) != 0);
    kthread_exit(0);
}

/* In what way a server never gets done with what is to be written. */
static constexpr void (*ways_to_delay[])(test_disk &) = {
    [](test_disk &disk) { disk.losses = 1; },
    [](test_disk &disk) {
        disk.failures = 1;
        disk.failure = 10008; /* it is to be asked later */
    },
    [](test_disk &disk) { disk.lazy = disk.fickle = true; },
};

/* Then everything is synced first. */
KTEST(the_system_can_stop_while_a_server_is_silent)
{
    // Three ways by two socket types: six runs, each with a new disk, server and mount.
    for (auto *delay : ways_to_delay) {
        for (int type : {SOCK_DGRAM, SOCK_STREAM}) {
            test_disk disk;
            test_server server(type, test_disk::serve, &disk);
            mounted_file file(server);
            test_threads threads;

            delay(disk);
            threads.start(write_at_once, &file);
            kpause("test", false, 30 * hz, nullptr);
            const time_t began = time_uptime;
            // This is set for the sync and the unmount alone, both of which must then end within a
            // minute together. It is global, so it goes back to 0 before the next run.
            doing_shutdown = 1;
            do_sys_sync(curlwp);
            KCHECK_EQ(file.unmount(MNT_FORCE), 0);
            KCHECK(time_uptime - began < 60);
            doing_shutdown = 0;
            threads.join();
        }
    }
}
