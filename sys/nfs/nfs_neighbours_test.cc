/* A server is silent. Whoever uses another one does not notice. */
#include "io/event/queue.h"
#include "kern/test/nfs_files.h"
#include "nfs/node/attributes.h"
#include "uvm/page/page.h"
#include "uvm/pager/pager.h"
#include "vfs/vnode/sync.h"
#include "vfs/vnode/syncer.h"

namespace
{
// The members depend on each other in this order: the server reads the disk, the file is mounted
// from the server. They are destroyed in reverse, after the body of the destructor has run.
struct neighbour {
    test_disk disk;
    test_server server{SOCK_STREAM, test_disk::serve, &disk};
    mounted_file file{server};

    neighbour()
    {
        const mutex_guard guard(*file.mp->mnt_updating);
        vfs_syncer_add_to_worklist(file.mp);
    }
    ~neighbour()
    {
        // The server has to answer again before the wait, as work still pending for this mount
        // would otherwise use up the 60 seconds.
        disk.losses = 0;
        errands_await(file.mp, 60 * hz);
    }
};
} // namespace

static char text[] = "for the server that answers";

static void write_text(vnode *vp, off_t offset = 0)
{
    // Without IO_SYNC the write ends in the page cache, so it succeeds whether the server answers
    // or not. The terminating zero goes along: 28 bytes.
    KCHECK_EQ(vn_rdwr({UIO_WRITE, vp, text, sizeof(text), offset, UIO_SYSSPACE, 0, curlwp->l_cred},
                      nullptr, curlwp),
              0);
}

static void write_pages(void *file)
{
    const auto vp = static_cast<vnode *>(file);

    // VOP_PUTPAGES wants this lock held and releases it itself, which is why no rw_exit follows.
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    KCHECK_EQ(VOP_PUTPAGES(vp, 0, 0, PGO_CLEANIT), 0);
    kthread_exit(0);
}

/* There is more to write than the threads for all servers take at once. */
KTEST(pages_are_written_to_one_server_while_others_are_silent)
{
    neighbour silent[4], other;
    test_threads threads;

    write_text(other.file.vp);
    for (neighbour &each : silent) {
        // Every page of the file becomes dirty, as one small write in each is enough for that. The
        // losses begin only afterwards, when there is plenty to send.
        for (std::uint32_t offset = 0; offset < test_disk::SIZE; offset += PAGE_SIZE)
            write_text(each.file.vp, offset);
        each.disk.losses = 1;
        threads.start(write_pages, each.file.vp);
        // A second for each thread to get stuck at its server before the next one begins.
        kpause("test", false, hz, nullptr);
    }
    // The text must reach the disk while all four others are still silent. Their losses end only
    // after the check, or it would prove nothing.
    other.file.free_pages();
    KCHECK_EQ(memcmp(other.disk.disk, text, sizeof(text)), 0);
    for (neighbour &each : silent)
        each.disk.losses = 0;
}

// Volatile, since the waiting test reads it again and again while other threads change it.
static volatile int transfers_done = 0;

static void read_first_pages(void *file)
{
    const auto vp = static_cast<vnode *>(file);
    vm_page *pages[MAXPHYS / PAGE_SIZE] = {};
    int count = std::size(pages);

    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    // VOP_GETPAGES releases the lock too. With PGO_SYNCIO it returns once the pages are read, and
    // they come back busy: they are released under the lock, taken anew.
    KCHECK_EQ(VOP_GETPAGES(vp, 0, pages, &count, 0, VM_PROT_READ, 0, PGO_SYNCIO | PGO_NOTIMES), 0);
    {
        const rw_write_guard guard(*vp->v_uobj.vmobjlock);
        uvm_page_unbusy(pages, count);
    }
    vrele(vp);
    transfers_done = transfers_done + 1;
    kthread_exit(0);
}

/* Each transfer needs addresses. For so many there are none, on all servers together. */
KTEST(pages_are_read_from_one_server_while_another_is_silent)
{
    static vnode *files[132];
    neighbour silent, other;
    // Twelve threads to a group: 132 files make 11 groups, and file 131 falls to the last, number
    // 10.
    test_threads readers[std::size(files) / 12], reader;

    transfers_done = 0;
    silent.disk.length = other.disk.length = test_disk::SIZE;
    vnode *const wanted = other.file.find(10);
    for (std::size_t i = 0; i < std::size(files); i++)
        files[i] = silent.file.find(std::uint8_t(10 + i));
    silent.disk.losses = 1;
    for (std::size_t i = 0; i < std::size(files); i++)
        readers[i / 12].start(read_first_pages, files[i]);
    kpause("test", false, hz, nullptr);
    reader.start(read_first_pages, wanted);
    // Exactly one transfer can be done here, the wanted one: the 132 others wait for the silent
    // server.
    KCHECK(wait_until([] { return transfers_done == 1; }));
    silent.disk.losses = 0;
}

static void sync_all(void *)
{
    do_sys_sync(curlwp);
    kthread_exit(0);
}

KTEST(sync_reaches_one_server_while_another_is_silent)
{
    neighbour silent, other;
    test_threads threads;

    write_text(silent.file.vp);
    write_text(other.file.vp);
    silent.disk.losses = 1;
    threads.start(sync_all, nullptr);
    kpause("test", false, 3 * hz, nullptr);
    // The syncing thread may still be stuck at the silent server, which was mounted first. The
    // text of the other one must have arrived all the same.
    KCHECK_EQ(memcmp(other.disk.disk, text, sizeof(text)), 0);
    silent.disk.losses = 0;
}

static constinit int changes_heard = 0;

static int hear(knote *, long hint)
{
    changes_heard += (hint & NOTE_WRITE) != 0;
    return 0;
}

KTEST(changes_on_one_server_are_noticed_while_another_is_silent)
{
    static constexpr filterops hearing = {.f_flags = FILTEROP_ISFD | FILTEROP_MPSAFE,
                                          .f_event = hear};
    neighbour silent, other;
    kqueue queue = {};
    knote notes[2] = {};

    changes_heard = 0;
    // No real queue is opened. The notes need only its lock and the pointer to it, so these are
    // set up by hand.
    mutex_init(&queue.kq_lock, MUTEX_DEFAULT, IPL_SCHED);
    for (knote &note : notes) {
        note.kn_kq = &queue;
        note.kn_kevent.filter = EVFILT_VNODE;
        note.kn_sfflags = NOTE_WRITE;
    }
    KCHECK_EQ(VOP_KQFILTER(other.file.vp, &notes[0]), 0);
    KCHECK_EQ(VOP_KQFILTER(silent.file.vp, &notes[1]), 0);
    const filterops *const usual = notes[0].kn_fop;
    // The node's own filter is replaced after it was attached, so that events of this file are
    // counted by `hear`. The old one is kept, for only it knows how to detach both notes.
    notes[0].kn_fop = &hearing;
    silent.disk.losses = 1;
    // The silent file comes first and gets five seconds to hold up whoever looks for changes,
    // before anything happens to the other.
    nfs_invalidate_attributes(silent.file.node());
    kpause("test", false, 5 * hz, nullptr);
    other.disk.changes++;
    nfs_invalidate_attributes(other.file.node());
    kpause("test", false, 5 * hz, nullptr);
    KCHECK_EQ(changes_heard, 1);
    silent.disk.losses = 0;
    for (knote &note : notes)
        usual->f_detach(&note);
    // The notes point to this queue, so its lock goes only after both are detached.
    mutex_destroy(&queue.kq_lock);
}
