/* Data on its way to a server that loses its memory, and what it has promised. */
#include "abi/fcntl.h"
#include "io/descriptor/filedesc.h"
#include "kern/process/limits/pstats.h"
#include "kern/test/nfs_files.h"
#include "kern/test/processes.h"
#include "kern/time/clock/timecounter.h"
#include "net/interface/if.h"
#include "nfs/io/io.h"
#include "nfs/node/attributes.h"
#include "vfs/calls/syscalls.h"
#include "vfs/vnode/losses.h"
#include "vfs/vnode/vnode_lock.h"

namespace
{
/* A file, and what it should have in it. */
struct modelled_file : mounted_file {
    modelled_file(test_disk &disk, const test_server &server, int flags = 0, int version = 3)
        : mounted_file(server, flags, version), disk(disk)
    {
    }
    ~modelled_file()
    {
        kmem_free_array(expected, test_disk::SIZE);
        kmem_free_array(buffer, LONGEST);
    }

    // The size of `buffer`. Neither write() nor read() checks its count against it, so callers
    // must stay within.
    static constexpr std::uint32_t LONGEST = 50000;

    // What is left over is not looked at, so a short transfer is no error here. read() finds it by
    // comparing the bytes.
    int move(uio_rw direction, std::uint32_t offset, std::uint32_t count, int flags = 0)
    {
        std::size_t rest = 0;
        return vn_rdwr({direction, vp, buffer, count, offset, UIO_SYSSPACE, flags, curlwp->l_cred},
                       &rest, curlwp);
    }
    void write(std::uint32_t offset, std::uint32_t count, int flags = 0)
    {
        for (std::uint32_t i = 0; i < count; i++)
            buffer[i] = char(ktest_random());
        KCHECK_EQ(move(UIO_WRITE, offset, count, flags), 0);
        memcpy(expected + offset, buffer, count);
        length = max(length, offset + count);
    }
    void read(std::uint32_t offset, std::uint32_t count)
    {
        // Bytes behind the end of the file are not delivered and stay zero, which is also what
        // `expected` has there. So a range that crosses the end compares equal.
        memset(buffer, 0, count);
        KCHECK_EQ(move(UIO_READ, offset, count), 0);
        KCHECK(memcmp(buffer, expected + offset, count) == 0);
    }
    // VOP_PUTPAGES() is entered with the pages' lock held and gives it back itself. Without
    // PGO_SYNCIO it does not wait, so the writes may still be on their way when this returns.
    void begin_flush()
    {
        rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
        KCHECK_EQ(VOP_PUTPAGES(vp, 0, 0, PGO_CLEANIT), 0);
    }
    void close()
    {
        const vnode_lock_guard guard(vp);
        KCHECK_EQ(VOP_CLOSE(vp, FREAD | FWRITE, curlwp->l_cred), 0);
    }
    void open()
    {
        const vnode_lock_guard guard(vp);
        KCHECK_EQ(VOP_OPEN(vp, FREAD | FWRITE, curlwp->l_cred), 0);
    }
    void close_and_open()
    {
        close();
        open();
    }
    /* Another machine writes to the file, and here some time passes. */
    void change_elsewhere(std::uint32_t offset)
    {
        // The new byte goes into `expected` as well, so that a read() which still gets the old one
        // from the cache fails.
        expected[offset] = ++disk.memory[offset];
        disk.changes++;
        nfs_invalidate_attributes(node());
    }
    int sync()
    {
        const vnode_lock_guard guard(vp);
        // The order counts: vn_take_loss() comes second, so that it also hears of what this very
        // fsync has lost. Taking the loss removes it, and the next sync() does not report it
        // again.
        const int error = VOP_FSYNC(vp, curlwp->l_cred, FSYNC_WAIT, 0, 0), lost = vn_take_loss(vp);
        return lost ? lost : error;
    }
    void set_length(std::uint32_t to)
    {
        const vnode_lock_guard guard(vp);
        vattr va;

        vattr_null(&va);
        va.va_size = to;
        KCHECK_EQ(VOP_SETATTR(vp, &va, curlwp->l_cred), 0);
        // Keeps `expected` zero behind the end. If the file grows again later, the part that was
        // cut off must read as zeros and not as the old data.
        if (to < length)
            memset(expected + to, 0, length - to);
        length = to;
    }
    /* The server has it all, whatever happens next. */
    bool is_safe() const
    {
        // Looks at `disk`, not at `memory`, where data is lost when the server restarts. The whole
        // size is compared, so nothing may be left behind the end of the file either.
        return disk.length == length && memcmp(disk.disk, expected, test_disk::SIZE) == 0;
    }

    test_disk &disk;
    char *const expected = kmem_zalloc_array<char>(test_disk::SIZE);
    char *const buffer = kmem_alloc_array<char>(LONGEST);
    std::uint32_t length = 0;
};

/* For the processes that a test starts. */
static constinit modelled_file *current = nullptr;
} // namespace

static void use_at_random(modelled_file &file, int steps)
{
    // Keeps the random ranges inside the disk: an offset is below SIZE - LONGEST and a count at
    // most LONGEST, so their sum stays below SIZE. Only appending needs a limit of its own.
    constexpr std::uint32_t most = test_disk::SIZE - modelled_file::LONGEST;

    while (steps-- > 0) {
        const std::uint32_t offset = ktest_random() % most;
        const std::uint32_t count = 1 + ktest_random() % modelled_file::LONGEST;
        switch (ktest_random() % 10) {
        case 0:
        case 1:
        case 2:
            // Half of these writes begin at a multiple of 8192, for example at 16384 instead of
            // 20000. The others begin anywhere, also in the middle of a page.
            file.write(offset & ~(ktest_random() % 2 ? 8191u : 0u), count);
            break;
        case 3:
            file.write(file.length, min(count, test_disk::SIZE - file.length), IO_APPEND);
            break;
        case 4:
            file.write(offset, 1 + count % 10000, IO_SYNC);
            break;
        case 5:
        case 6:
            file.read(offset, count);
            break;
        case 7:
            file.begin_flush();
            break;
        case 8:
            // The offset may lie before or behind the present end, so this both cuts the file and
            // lets it grow.
            if (ktest_random() % 4 == 0)
                file.set_length(offset);
            break;
        default:
            KCHECK_EQ(file.sync(), 0);
            KCHECK(file.is_safe());
        }
    }
    KCHECK_EQ(file.sync(), 0);
    KCHECK(file.is_safe());
}

KTEST(what_fsync_promises_survives_any_restart)
{
    const unsigned long usual = nfs_commitsize;

    nfs_commitsize = 100000;
    for (int type : {SOCK_DGRAM, SOCK_STREAM}) {
        // The order of these three matters: the file is destroyed first, while the server and the
        // disk that it needs are still there.
        test_disk disk;
        test_server server(type, test_disk::serve, &disk);
        modelled_file file(disk, server);

        disk.restarts = 15;
        disk.short_writes = 10;
        use_at_random(file, 300);
        // Without many unstable writes and commits the restarts would have had little to destroy,
        // and the test would pass without having tried anything.
        KCHECK(disk.unstable_writes > 100);
        KCHECK(disk.commits > 20);
        disk.lazy = true;
        use_at_random(file, 100);
        disk.restarts = 0;
    }
    nfs_commitsize = usual;
}

/* What the server has taken, and cannot store after all, it gets once more. */
KTEST(what_could_not_be_committed_is_sent_again)
{
    const unsigned long usual = nfs_commitsize;
    test_disk disk;
    test_server server(SOCK_DGRAM, test_disk::serve, &disk);
    modelled_file file(disk, server);

    nfs_commitsize = 100000;
    // use_at_random() expects 0 from each sync(), so a COMMIT that the server refuses must not
    // come out as an error of fsync. The data has to reach the disk all the same.
    disk.refused_commits = 2;
    use_at_random(file, 300);
    KCHECK(disk.commits > 20);
    nfs_commitsize = usual;
}

KTEST(version_2_writes_all_at_once)
{
    test_disk disk;
    test_server server(SOCK_DGRAM, test_disk::serve, &disk);
    // Version 2 of the protocol has no COMMIT, so what the server has confirmed must be on its
    // disk already.
    modelled_file file(disk, server, 0, 2);

    use_at_random(file, 100);
}

/* The page looks clean while it is on its way, and is not. */
KTEST(fsync_waits_for_what_is_on_its_way)
{
    test_disk disk;
    test_server server(SOCK_DGRAM, test_disk::serve, &disk);
    modelled_file file(disk, server);

    for (std::uint32_t i = 0; i < 10; i++) {
        file.write(i * 100, 100);
        file.begin_flush();
        // The write that was just started must keep the file modified. Were NMODIFIED cleared now,
        // the file would count as unchanged before the server has the data.
        KCHECK(!nfs_note_if_clean(file.vp));
        KCHECK_EQ(file.sync(), 0);
        KCHECK(file.is_safe());
    }
    // The ten pieces fill bytes 0 to 999, all in the first page. One write for each round shows
    // that sync() waited for the write under way and did not send the page a second time.
    KCHECK_EQ(disk.unstable_writes, 10);
}

/* Whoever asks next hears of it, once. Nobody sees data that the server does not have. */
KTEST(what_the_server_refuses_is_told_and_forgotten)
{
    test_disk disk;
    test_server server(SOCK_DGRAM, test_disk::serve, &disk);
    modelled_file file(disk, server);

    file.write(0, 20000, IO_SYNC);
    for (bool synchronous : {false, true}) {
        disk.failures = 1;
        memset(file.buffer, 'x', 10000);
        // Calls move() and not write(), so that `expected` keeps the old bytes, which the read()
        // below must find again. Without IO_SYNC the pages take the data and the write succeeds;
        // the refusal comes out in the fsync.
        KCHECK_EQ(file.move(UIO_WRITE, 5000, 10000, synchronous ? int{IO_SYNC} : 0),
                  synchronous ? ENOSPC : 0);
        if (!synchronous) {
            const vnode_lock_guard guard(file.vp);
            KCHECK_EQ(VOP_FSYNC(file.vp, curlwp->l_cred, FSYNC_WAIT, 0, 0), ENOSPC);
        }
        // A VOP_FSYNC() alone, or the failed write, leaves the loss on record. This sync() takes
        // it, which is why the next one returns 0.
        KCHECK_EQ(file.sync(), ENOSPC);
        disk.failures = 0;
        KCHECK_EQ(file.sync(), 0);
        file.read(0, 20000);
    }
    file.write(100, 20000);
    KCHECK_EQ(file.sync(), 0);
    KCHECK(file.is_safe());
}

/* Of replies that were on their way at once. */
KTEST(the_newest_attributes_count)
{
    test_disk disk;
    test_server server(SOCK_DGRAM, test_disk::serve, &disk);
    modelled_file file(disk, server);
    // Offers attributes as if they had come in reply to a request made at `asked`, and returns the
    // size that counts afterwards.
    const auto load = [&file](const timespec &asked, std::uint32_t ctime, std::uint32_t size) {
        nfsv3_fattr from = {};
        vattr va;
        from.type = VREG;
        from.size = size;
        from.ctime = {ctime, 0};
        KCHECK_EQ(nfs_loadattrcache(file.vp, &from, asked, &va, NAC_NOTRUNC), 0);
        return unsigned(va.va_size);
    };
    timespec before, after;

    nanouptime(&before);
    // At the same ctime the larger size wins: 50 changes nothing, 200 replaces 100. The older
    // ctime 4 is ignored, and the newer ctime 6 counts although its size is only 10.
    KCHECK_EQ(load(before, 5, 100), 100);
    KCHECK_EQ(load(before, 5, 50), 100);
    KCHECK_EQ(load(before, 5, 200), 200);
    KCHECK_EQ(load(before, 4, 300), 200);
    KCHECK_EQ(load(before, 6, 10), 10);
    nfs_invalidate_attributes(file.node());
    // A larger size at the same ctime would have won above. But this request is from before the
    // attributes were invalidated, so its reply no longer counts.
    KCHECK_EQ(load(before, 6, 400), 10);
    nanouptime(&after);
    KCHECK_EQ(load(after, 3, 20), 20); /* the server's clock was set back */

    /* And now the one here: what is known does not last until it has caught up, nor come back. */
    vattr va;
    timespec now, earlier;
    KCHECK_EQ(nfs_getattrcache(file.vp, &va), 0);
    getnanotime(&now);
    earlier = {now.tv_sec - 1000, 0};
    tc_setclock(&earlier);
    KCHECK_EQ(nfs_getattrcache(file.vp, &va), ENOENT);
    file.node()->n_mtime = now; /* of new files it lasts five seconds */
    // Seven seconds outlast those five. Then the clock is set to `now` again, so that by its time
    // almost none has passed, and still the old attributes must not become valid again.
    kpause("test", false, 7 * hz, nullptr);
    tc_setclock(&now);
    KCHECK_EQ(nfs_getattrcache(file.vp, &va), ENOENT);
}

/* The way to the server is gone, for a scope. */
class broken_way
{
public:
    broken_way() { lo0ifp->if_ops.output = lose; }
    ~broken_way() { lo0ifp->if_ops.output = usual_; }

private:
    // Returns 0 as if the packet had been sent, so the sender learns of the loss only because no
    // answer comes. The packet belongs to the output function, which has to free it.
    static int lose(ifnet *, mbuf *m, const sockaddr *, const rtentry *)
    {
        m_freem(m);
        return 0;
    }
    // Initialized before the constructor's body runs, so it still gets the usual function and not
    // lose().
    decltype(lo0ifp->if_ops.output) usual_ = lo0ifp->if_ops.output;
};

/* A connection refers to the pages until the server has confirmed them. */
KTEST(pages_do_not_wait_for_a_server_that_is_gone)
{
    // Bit 0 chooses a soft mount, bit 1 a connection: 0 is hard with datagrams, 3 is soft over a
    // stream.
    for (int i = 0; i < 4; i++) {
        const bool soft = i & 1;
        test_disk disk;
        test_server server(i & 2 ? SOCK_STREAM : SOCK_DGRAM, test_disk::serve, &disk);
        modelled_file file(disk, server, soft ? int{NFSMNT_SOFTMNT} : 0);
        VFSTONFS(file.mp)->nm_maxtries = 2;

        file.write(0, 50000, IO_SYNC);
        file.write(0, 50000);
        // Declared after the file and so destroyed before it: the way is open again when the file
        // goes.
        const broken_way broken;
        file.begin_flush();
        kpause("test", false, 10 * hz, nullptr);
        const time_t began = time_uptime;
        // A soft mount gives up by itself, and fsync reports EIO. A hard one would go on asking,
        // so there a forced unmount has to end it. Both must be done within the time below.
        if (soft)
            KCHECK_EQ(file.sync(), EIO);
        else
            KCHECK_EQ(file.unmount(MNT_FORCE), 0);
        KCHECK(time_uptime - began < 100);
    }
}

/* Whoever mounts, the socket is the system's, which has room for pages when no others have any. */
KTEST(who_mounts_has_no_part_in_the_socket)
{
    static constinit const test_server *asked = nullptr;
    test_disk disk;
    test_server server(SOCK_DGRAM, test_disk::serve, &disk);

    asked = &server;
    // The function for the new process captures nothing, so it finds the server through `asked`.
    // The mounting process has a number of its own; 0 as the socket's creator shows that the
    // system made it.
    run_process([] {
        const mounted_file file(*asked);
        KCHECK_EQ(VFSTONFS(file.mp)->nm_sock->so_creatorpid, 0);
    });
}

KTEST(each_block_is_sent_once)
{
    constexpr std::uint32_t length = 400000;

    for (std::uint32_t step : {1000u, 50000u}) {
        test_disk disk;
        test_server server(SOCK_STREAM, test_disk::serve, &disk);
        modelled_file file(disk, server);

        // The counter belongs to the whole system, so only the difference says something about
        // this file.
        const std::uint32_t questions = nfsstats.calls[NFSPROC_GETATTR];
        for (std::uint32_t at = 0; at < length; at += step) {
            file.write(at, step);
            file.read(at, step);
        }
        /* Nobody asks whether his own data has changed. */
        KCHECK(nfsstats.calls[NFSPROC_GETATTR] - questions < 3);
        KCHECK_EQ(file.sync(), 0);
        // 400000 bytes are 48 blocks of 8192 and a rest of 6784, so 49 writes, whether they came
        // in steps of 1000 or of 50000. More would mean that a block was sent before it was full,
        // or twice.
        KCHECK_EQ(disk.writes, length / 8192 + 1);
        KCHECK_EQ(disk.commits, 1);
    }
}

/* Also if the file was being written here: at the latest when it is opened again. */
KTEST(what_others_write_is_seen)
{
    test_disk disk;
    test_server server(SOCK_STREAM, test_disk::serve, &disk);
    modelled_file file(disk, server);

    file.write(0, 50000);
    file.close_and_open();
    file.read(0, 50000);
    file.write(0, 100);
    file.change_elsewhere(40000);
    // Reads only what was written here. The change at 40000 need not show while the file is being
    // modified, but must after the next open.
    file.read(0, 100);
    file.close_and_open();
    file.read(0, 50000);

    file.write(0, 50000);
    file.close(); /* somebody else has it open still */
    // No open follows this time: closing the file must be enough for the next read to notice the
    // change.
    file.change_elsewhere(40000);
    file.read(0, 50000);
}

/* A program that is to end does not wait for the server. Its data does. */
KTEST(interrupted_writes_are_made_up_for)
{
    test_disk disk;
    test_server server(SOCK_STREAM, test_disk::serve, &disk);
    modelled_file file(disk, server, NFSMNT_INTR);

    current = &file;
    file.write(0, 50000);
    file.begin_flush();
    kpause("test", false, hz, nullptr);
    // 50000 bytes are six blocks of 8192 and a rest of 848. The seven writes have arrived, but
    // without a COMMIT they are not on the disk yet, so the file is not safe.
    KCHECK_EQ(disk.unstable_writes, 7);
    KCHECK(!file.is_safe());
    run_process([] {
        // Lasts until this process is done, so the second process hangs in its sync() until the
        // signal comes, while the sync() after run_process() reaches the server again.
        const broken_way broken;
        const pid_t pid = start_process([](void *) { end_process(current->sync()); });
        kpause("test", false, 5 * hz, nullptr);
        send_signal(pid, SIGINT);
        // An exit code stands in the second byte of the status, so this is a process that ended by
        // itself with EINTR as its code, and was not killed by the signal.
        KCHECK_EQ(wait_for(P_PID, pid).status, EINTR << 8);
    });
    KCHECK_EQ(file.sync(), 0);
    KCHECK(file.is_safe());
}

/* The system closes the file when the server answers again, but others can lock it at once. */
KTEST(who_was_killed_keeps_no_lock)
{
    test_disk disk;
    test_server server(SOCK_DGRAM, test_disk::serve, &disk);
    modelled_file file(disk, server);

    current = &file;
    run_process([] {
        const pid_t pid = start_process([](void *) {
            // Opens the file twice, the second time with an exclusive lock. Each open file needs a
            // reference to the vnode of its own, and both are left for the system to close.
            for (int flags : {int{FREAD}, FREAD | int{O_EXLOCK}}) {
                struct file *fp;
                int fd;
                KCHECK_EQ(fd_allocfile(&fp, &fd), 0);
                vref(current->vp);
                {
                    const vnode_lock_guard guard(current->vp);
                    KCHECK_EQ(open_setfp(curlwp, fp, current->vp, fd, flags), 0);
                }
                fd_affix(curproc(), fp, fd);
            }
            // Leaves data to be written, so that closing the file has a reason to wait for the
            // server.
            current->write(0, 20000);
            kpause("test", false, 2 * hz, nullptr);
            end_process(0, SIGKILL);
        });
        // After one second the file is open and written to, and the other process still sleeps for
        // another. So the way is already broken when it is killed.
        kpause("test", false, hz, nullptr);
        const broken_way broken;
        KCHECK_EQ(wait_for(P_PID, pid).status, SIGKILL);
        flock whole = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
        // F_SETLK does not wait: it fails at once if the lock of the killed process is still
        // there.
        KCHECK_EQ(VOP_ADVLOCK(current->vp, current, F_SETLK, &whole, F_FLOCK), 0);
        whole.l_type = F_UNLCK;
        KCHECK_EQ(VOP_ADVLOCK(current->vp, current, F_UNLCK, &whole, F_FLOCK), 0);
    });
    KCHECK_EQ(file.sync(), 0);
    KCHECK(file.is_safe());
}

/* Replies with a wrong word somewhere. The data may suffer, and nothing else. */
KTEST(replies_with_faults_do_no_harm)
{
    test_disk disk;
    disk.names = 200;
    test_server server(SOCK_DGRAM, test_disk::serve, &disk);
    modelled_file file(disk, server, NFSMNT_SOFTMNT | NFSMNT_DIRPLUS);
    vnode *root = VFSTONFS(file.mp)->nm_rootvp;

    // Set only now, so that mounting has had proper replies. Errors in the loop are not checked,
    // as any call may fail; what counts is that the system gets through.
    disk.nonsense = 20;
    for (int i = 0; i < 1500; i++) {
        const std::uint32_t offset = ktest_random() % 300000, count = 1 + ktest_random() % 40000;
        vattr va;
        // A third of the directory reads start at a cookie from 0 to 199, the others at the
        // beginning: offset 300 gives 100, offset 301 gives 0.
        buffer_uio uio(UIO_READ, file.buffer, 8192, offset % 3 ? 0 : off_t{offset % 200});
        int at_end;
        // Locks one of the two at random, and the cases below go by which it was. vn_rdwr() locks
        // the file itself, so data is moved only if the root was chosen; reading the directory
        // needs the root's lock.
        const vnode_lock_guard guard(ktest_random() % 2 ? root : file.vp);
        switch (ktest_random() % 7) {
        case 0:
        case 1:
            if (!VOP_ISLOCKED(file.vp))
                file.move(UIO_WRITE, offset, count);
            break;
        case 2:
        case 3:
            if (!VOP_ISLOCKED(file.vp))
                file.move(UIO_READ, offset, count);
            break;
        case 4:
            VOP_FSYNC(file.vp, curlwp->l_cred, FSYNC_WAIT, 0, 0);
            break;
        case 5:
            if (VOP_ISLOCKED(root))
                VOP_READDIR(root, &uio, curlwp->l_cred, &at_end, nullptr, nullptr);
            break;
        default:
            nfs_invalidate_attributes(VTONFS(file.vp));
            VOP_GETATTR(file.vp, &va, curlwp->l_cred);
        }
    }
    disk.nonsense = 0;
    file.sync(); /* hears what is lost, or the unmount would */
}
