/* A commit waits until new blocks have their data, also where others make room meanwhile. */
#include "kern/auth/cred.h"
#include "kern/test/processes.h"
#include "kern/test/programs.h"
#include "kern/test/threads.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "ufs/ffs/ffs.h"
#include "ufs/ffs/mount.h"
#include "uvm/page/page.h"
#include "uvm/pager/buf.h"
#include "uvm/uio.h"
#include "vfs/file/pages.h"
#include "vfs/file/vnops.h"
#include "vfs/journal/io.h"
#include <optional>

static constinit vfsops usual = {};
static constinit char data[PAGE_SIZE] = {};
static constinit int volumes = 0;

namespace
{

/* A new file without a name, on a volume with a journal. */
struct new_file {
    explicit new_file(mount *mp) : ump(VFSTOUFS(mp))
    {
        vnode *root;
        KCHECK_EQ(VFS_ROOT(mp, LK_EXCLUSIVE, &root), 0);
        vattr va;
        vattr_null(&va);
        va.va_type = VREG;
        va.va_mode = 0;
        KCHECK_EQ(vcache_new(mp, root, &va, FSCRED, nullptr, &vp), 0);
        vput(root);
    }
    ~new_file() { vrele(vp); }
    new_file(const new_file &) = delete;
    new_file &operator=(const new_file &) = delete;

    void write(off_t offset = 0)
    {
        KCHECK_EQ(vn_rdwr({.rw = UIO_WRITE,
                           .vp = vp,
                           .base = data,
                           .length = length,
                           .offset = offset,
                           .segment = UIO_SYSSPACE,
                           .flags = IO_UNIT,
                           .cred = FSCRED},
                          nullptr, curlwp),
                  0);
    }

    ufsmount *ump;
    vnode *vp = nullptr;
    std::size_t length = 3000;
};

} // namespace

static void write_file(void *file)
{
    static_cast<new_file *>(file)->write();
    kthread_exit(0);
}

static void write_fresh(void *ump)
{
    KCHECK_EQ(ffs_write_fresh(static_cast<ufsmount *>(ump)), 0);
    kthread_exit(0);
}

static void limit_fresh(void *ump)
{
    ffs_limit_fresh(static_cast<ufsmount *>(ump));
    kthread_exit(0);
}

static void forget_fresh(void *ip)
{
    ffs_forget_fresh(static_cast<inode *>(ip));
    kthread_exit(0);
}

/* The file has its block by then, with another one's data in it, but no pages yet. */
static void make_room_during_write(mount *mp, std::size_t length)
{
    new_file file(mp);
    file.length = length;
    const inode *ip = VTOI(file.vp);
    vnode *disk = file.ump->um_devvp;
    char old[DEV_BSIZE];
    buf *record;
    KCHECK_EQ(bread(disk, ip->i_block, ip->fs()->fs_bsize, 0, &record), 0);
    test_threads threads;
    KCHECK(wait_until_asleep_on(threads.start(write_file, &file), &record->b_busycv));
    const daddr_t place = ffs_fragtodb(ip->fs(), ip->i_din.db[0]);
    memset(old, 'x', sizeof(old));
    KCHECK_EQ(wapbl_write(old, sizeof(old), disk, place), 0);
    threads.start(write_fresh, file.ump);
    kpause("room", false, 10, nullptr);
    brelse(record, 0);
    threads.join();
    KCHECK_EQ(ffs_write_fresh(file.ump), 0);
    KCHECK_EQ(wapbl_read(old, sizeof(old), disk, place), 0);
    KCHECK_EQ(old[0], 0);
}

/* What another one is writing is not on the disk yet. He finds nothing more to write after that. */
static void commit_during_transfer(mount *mp, void (*write)(void *))
{
    new_file file(mp);
    file.write();
    ffs_add_fresh(VTOI(file.vp), 0, 1024 * 1024);
    krwlock *lock = file.vp->v_uobj.vmobjlock;
    rw_enter(lock, RW_WRITER);
    vm_page *page = uvm_pagelookup(&file.vp->v_uobj, 0);
    page->flags |= PG_BUSY;
    rw_exit(lock);
    test_threads threads;
    KCHECK(wait_until_asleep_on(threads.start(write, file.ump), page));
    KCHECK(wait_until_asleep_on(threads.start(write_fresh, file.ump), &file.ump->um_fresh_done));
    rw_write_guard guard(*lock);
    uvm_page_unbusy(&page, 1);
}

/* Its size goes ahead of its storage, and what follows that is another one's. */
static void make_room_during_growth(mount *mp)
{
    new_file file(mp);
    file.write();
    const inode *ip = VTOI(file.vp);
    vnode *disk = file.ump->um_devvp;
    const daddr_t next = ffs_fragtodb(
        ip->fs(), ip->i_din.db[0] + ffs_numfrags(ip->fs(), ffs_fragroundup(ip->fs(), file.length)));
    char other[DEV_BSIZE];
    memset(other, 'x', sizeof(other));
    KCHECK_EQ(wapbl_write(other, sizeof(other), disk, next), 0);
    uvm_vnp_setwritesize(file.vp, PAGE_SIZE);
    KCHECK_EQ(ffs_write_fresh(file.ump), 0);
    uvm_vnp_setwritesize(file.vp, off_t(file.length));
    KCHECK_EQ(wapbl_read(other, sizeof(other), disk, next), 0);
    KCHECK_EQ(other[0], 'x');
}

/* A cut shortens the inode first. If the disk refuses it, all of the data is wanted again. */
static void make_room_during_cut(mount *mp)
{
    new_file file(mp);
    file.write();
    inode *ip = VTOI(file.vp);
    vnode *disk = file.ump->um_devvp;
    const daddr_t last = ffs_fragtodb(
        ip->fs(), ip->i_din.db[0] + ffs_numfrags(ip->fs(), ffs_fragroundup(ip->fs(), 1)));
    char old[DEV_BSIZE];
    memset(old, 'x', sizeof(old));
    KCHECK_EQ(wapbl_write(old, sizeof(old), disk, last), 0);
    ip->i_din.size = 1;
    KCHECK_EQ(ffs_write_fresh(file.ump), 0);
    ip->i_din.size = file.length;
    KCHECK_EQ(wapbl_read(old, sizeof(old), disk, last), 0);
    KCHECK_EQ(old[0], 0);
}

/* How long a commit would take, in bytes, when there are so many new files. All go then. */
static off_t make_files(mount *mp, int count)
{
    std::optional<new_file> files[30];
    for (int i = 0; i < count; i++)
        files[i].emplace(mp).write();
    return read_unlocked(VFSTOUFS(mp)->um_fresh_bytes);
}

static bool is_clean(inode *ip)
{
    uvm_object *pages = &ITOV(ip)->v_uobj;
    const rw_write_guard guard(*pages->vmobjlock);
    return uvm_obj_clean_p(pages);
}

/* Whoever has made room has begun to make some for who comes next, and does not wait for that. */
static void make_room_ahead(mount *mp)
{
    const std::uint64_t before = mp->mnt_stat.f_asyncwrites;
    std::optional<new_file> files[30];
    for (int i = 0; i < 30; i++) {
        files[i].emplace(mp).write();
        if (i == 15) /* somebody has made room, but the files before were temporary */
            KCHECK(is_clean(VTOI(files[0]->vp)) && !is_clean(VTOI(files[1]->vp)));
    }
    ufsmount *ump = VFSTOUFS(mp);
    mutex_enter(&ump->um_fresh_lock);
    const fresh_part *first = ump->um_fresh.first();
    inode *next = first->fp_inode, *second = first->fp_link.next->fp_inode;
    mutex_exit(&ump->um_fresh_lock);
    KCHECK(is_clean(next) && mp->mnt_stat.f_asyncwrites > before);

    /* A file that goes waits for whoever is about to send its data. */
    krwlock *lock = ITOV(second)->v_uobj.vmobjlock;
    rw_enter(lock, RW_WRITER);
    test_threads threads;
    KCHECK(wait_until_asleep_on(threads.start(limit_fresh, ump), lock));
    KCHECK(wait_until_asleep_on(threads.start(forget_fresh, second), &ump->um_fresh_done));
    rw_exit(lock);
}

static int test_volume(mount *mp, int flags)
{
    if (mp->mnt_wapbl) {
        volumes++;
        for (const std::size_t length : {std::size_t{3000}, sizeof(data)})
            make_room_during_write(mp, length);
        for (void (*const write)(void *) : {write_fresh, limit_fresh})
            commit_during_transfer(mp, write);
        make_room_during_growth(mp);
        make_room_during_cut(mp);
        new_file other(mp);
        other.write();
        make_files(mp, 1); /* says nothing, as another one waits */
        /* Ten files may wait only where those before them were temporary, and never thirty. */
        KCHECK(make_files(mp, 10) < 256 * 1024);
        KCHECK(make_files(mp, 10) > 320 * 1024);
        KCHECK(make_files(mp, 30) < 256 * 1024);
        make_room_ahead(mp);
    }
    return usual.vfs_start(mp, flags);
}

/* Each piece has an indirect block of its own, which takes longer to look through than to free. */
static int cut_pieces(mount *mp, int flags)
{
    constexpr int PIECES = 400;
    new_file file(mp);
    file.length = 1;
    const fs *fs = file.ump->um_fs;
    for (int i = 0; i < PIECES; i++)
        file.write(ffs_lblktosize(fs, i * fs->fs_nindir));
    vn_lock(file.vp, LK_EXCLUSIVE | LK_RETRY);
    disk_u64 &size = VTOI(file.vp)->i_din.size;
    const std::uint64_t whole = size;
    KCHECK(ffs_next_cut(file.vp, 0) > whole / 4);
    /* Where little or nothing goes, nothing is looked through: programs grow files bit by bit. */
    const unsigned begin = getticks();
    for (const std::uint64_t length : {whole - 1, whole, whole + 1, whole + 2})
        KCHECK_EQ(ffs_next_cut(file.vp, length), length);
    KCHECK(getticks() - begin < 3);
    /*
     * When a cut fails, pieces may stay behind the file's end. The last block may be a hole, and to
     * keep a part of it would take a new one.
     */
    size = whole / 2 + PAGE_SIZE + 1;
    KCHECK_EQ(ffs_next_cut(file.vp, 0) % fs->fs_bsize, 0u);
    size = 1;
    KCHECK_EQ(ffs_next_cut(file.vp, 0), 0u);
    size = whole;
    VOP_UNLOCK(file.vp);
    return usual.vfs_start(mp, flags);
}

static void mount_volume(int (*test)(mount *, int))
{
    usual = ffs_vfsops;
    ffs_vfsops.vfs_start = test;
    run_process([] {
        /* The second time it has a journal. */
        for (const char *round : {"0", "1"}) {
            const char *const arguments[] = {"flags_on_disk", round, "two words", nullptr};
            KCHECK_EQ(run_program(find_program(arguments[0]), arguments, arguments + 3), 0);
        }
    });
    ffs_vfsops.vfs_start = usual.vfs_start;
}

KTEST(a_commit_waits_for_new_data_that_others_have_in_hand)
{
    mount_volume(test_volume);
    KCHECK(volumes > 0);
}

KTEST(a_file_in_pieces_is_cut_in_short_steps)
{
    mount_volume(cut_pieces);
}
