/* Memory that goes to a disk and comes back, with all that may happen to it there. */
#include "abi/errno.h"
#include "dev/disk/label.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/cred.h"
#include "kern/test/ktest.h"
#include "kern/test/memfs.h"
#include "kern/test/memory_disk.h"
#include "kern/test/pages.h"
#include "kern/test/processes.h"
#include "kern/test/threads.h"
#include "kern/test/user_memory.h"
#include "lib/libkern/dkcksum.h"
#include "lib/libkern/string.h"
#include "uvm/amap/amap.h"
#include "uvm/object/aobj.h"
#include "uvm/page/pdaemon.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/pager/buf.h"
#include "uvm/pager/swap.h"
#include "uvm/swap/device.h"
#include "vfs/mount/fstrans.h"
#include "vfs/mount/mount.h"
#include "vfs/mount/root.h"
#include "vfs/vnode/vnode.h"
#include <climits>
#include <utility>

// Drives swap from end to end on disks that lie in memory: devices are added, page_hog makes
// memory scarce, pages go out, come back and are compared, and the counters in uvmexp are checked.
// swap_disk supplies a device and takes the locks for adding and removing it; signing_program
// fills memory with bytes that can be computed again from the page number. Files that serve as
// swap get a copied table of vnode operations with some replaced, so a test decides where blocks
// lie and when a server answers. uvm_swap_encrypt is shared by the tests and must be true again
// when one ends.
static constexpr int DISK_PAGES = 1024;
// Given to page_hog. A program of MANY_PAGES has 500 pages of each kind, 1000 together: far more
// than this, yet few enough for the 1023 slots of one disk.
static constexpr int FREE_PAGES = 350;

/* Pages of anonymous memory, and as many of an object. The cipher takes its time. */
static constexpr int MANY_PAGES = 500, FEWER_PAGES = 250;
// Both ranges are mapped at fixed addresses and must not meet. Between their starts lie 0x1c00000
// bytes, 3584 pages of 8 KiB.
static constexpr vaddr_t ANON = 0x400000, OBJECT = 0x2000000;

namespace
{

/* A disk in memory whose second partition, all but the first page, is used as swap. */
class swap_disk
{
public:
    // One page more than the partition has: the label lies in that first page, where swapping
    // cannot overwrite it.
    swap_disk() : disk(create_memory_disk((DISK_PAGES + 1) * PAGE_BLOCKS, 512))
    {
        disklabel label;
        dk_getdefaultlabel(&disk->dk, &label);
        label.d_partitions[1] = {
            .p_size = DISK_PAGES * PAGE_BLOCKS, .p_offset = PAGE_BLOCKS, .p_fstype = FS_SWAP};
        // The checksum covers its own field, so that must be zero while the sum is taken, and
        // every other field must be final.
        label.d_checksum = 0;
        label.d_checksum = dkcksum(&label);
        memcpy(disk->bytes + 64, &label, sizeof(label));
        const int error = bdevvp(disk->number(1), &vp_);
        KASSERT(error == 0);
    }
    // Swapping is not stopped here; a test has to do that before the disk goes. The vnode is
    // released while its disk still exists.
    ~swap_disk()
    {
        vrele(vp_);
        remove_memory_disk(disk);
    }
    swap_disk(const swap_disk &) = delete;
    swap_disk &operator=(const swap_disk &) = delete;

    // The path is the same for all disks. That does no harm, as swaplist_find tells devices apart
    // by their vnode.
    int use(int priority = 0)
    {
        return locked(vp_,
                      [=, this] { return swap_add_device(vp_, "/dev/test", priority, curlwp); });
    }
    int stop_using()
    {
        return locked(vp_, [this] { return swap_remove_device(vp_, curlwp); });
    }

    // Adding and removing need both locks, swap_syscall_lock first and then the vnode's. It is
    // static and takes any vnode, so that tests can use it for files too.
    template <class Deed>
    static int locked(vnode *vp, Deed deed)
    {
        rw_write_guard guard(swap_syscall_lock);
        vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
        const int error = deed();
        VOP_UNLOCK(vp);
        return error;
    }

    vnode *vp() const { return vp_; }
    // Public, because tests look at the bytes that were written and choose a sector that fails.
    memory_disk *const disk;

private:
    vnode *vp_;
};

/* A program that writes a sign into each of its pages. */
class signing_program
{
public:
    // An address space without a process: user_store and user_load reach into it from the test's
    // own thread. The reference to the new object passes to the map, so uvmspace_free is all the
    // cleaning up there is.
    explicit signing_program(int pages)
        : pages_(pages), vm_(uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false))
    {
        map(ANON, nullptr, UVM_FLAG_COW);
        map(OBJECT, uao_create(ptoa(pages), 0), 0);
    }
    ~signing_program() { uvmspace_free(vm_); }
    signing_program(const signing_program &) = delete;
    signing_program &operator=(const signing_program &) = delete;

    // Cut to 8 bits, the signs repeat every 256 pages: sign(0, 0) is 1, and sign(256, 0) is 1793,
    // which is 1 again. Neighbouring pages differ by 7, so a page that comes back in the place of
    // its neighbour is noticed.
    static std::uint8_t sign(int page, int byte) { return std::uint8_t(page * 7 + byte * 3 + 1); }

    // Both kinds of memory grow together, so both are under pressure. A page may even go out
    // between two of its bytes, and then the next store has to bring it back.
    void write()
    {
        for (int page = 0; page < pages_; page++) {
            for (int byte = 0; byte < 8; byte++) {
                KREQUIRE(user_store(vm_, ANON + ptoa(page) + byte, sign(page, byte)));
                KREQUIRE(user_store(vm_, OBJECT + ptoa(page) + byte, sign(page, byte + 9)));
            }
        }
    }

    bool is_whole() const { return is_whole(vm_); }

    // The child gets its memory by copy on write, so reading it also brings in pages that parent
    // and child share on the disk. Its end must not take their slots from the parent.
    bool child_is_whole() const
    {
        vmspace *child = uvmspace_fork(vm_);
        const bool whole = is_whole(child);
        uvmspace_free(child);
        return whole;
    }

private:
    // Each load may have to read a page from swap first, so a full pass brings in everything, if
    // not all at once.
    bool is_whole(vmspace *vm) const
    {
        for (int page = 0; page < pages_; page++)
            for (int byte = 0; byte < 8; byte++)
                if (user_load(vm, ANON + ptoa(page) + byte) != sign(page, byte) ||
                    user_load(vm, OBJECT + ptoa(page) + byte) != sign(page, byte + 9))
                    return false;
        return true;
    }

    // The address is a copy, as uvm_map writes to it. UVM_INHERIT_COPY is what gives the child of
    // child_is_whole its own view of both ranges.
    void map(vaddr_t va, uvm_object *uobj, uvm_flag_t flags)
    {
        const int error =
            uvm_map(&vm_->vm_map_, &va, ptoa(pages_), uobj, uobj ? 0 : UVM_UNKNOWN_OFFSET, 0,
                    UVM_MAPFLAG(VM_PROT_READ | VM_PROT_WRITE, VM_PROT_ALL, UVM_INHERIT_COPY,
                                UVM_ADVICE_NORMAL, UVM_FLAG_FIXED | flags));
        KASSERT(error == 0);
    }

    const int pages_;
    vmspace *const vm_;
};

} // namespace

/* Pages on the disk that can be read by anybody. */
static int count_readable(const memory_disk *disk)
{
    int readable = 0;
    for (int slot = 0; slot < DISK_PAGES; slot++) {
        const std::uint8_t *bytes = disk->bytes + ptoa(slot + 1);
        // The result is good for a comparison with zero only, since one slot can match two page
        // numbers, such as 0 and 256. Pages of the object are found as well, although their signs
        // begin at byte 9: sign(0, 9) is 28, and so is sign(77, 0).
        for (int page = 0; page < MANY_PAGES; page++)
            readable += bytes[0] == signing_program::sign(page, 0) &&
                        bytes[1] == signing_program::sign(page, 1) &&
                        bytes[2] == signing_program::sign(page, 2) &&
                        bytes[3] == signing_program::sign(page, 3) && bytes[4] != 0;
    }
    return readable;
}

KTEST(memory_goes_to_a_disk_and_comes_back)
{
    const int anon_pages = count_anon_pages();
    swap_disk swap;

    KREQUIRE(swap.use() == 0);
    // The same vnode again is refused, and the count below shows that nothing was added for it.
    KCHECK_EQ(swap.use(), EBUSY);
    KCHECK_EQ(uvmexp.swpages, DISK_PAGES - 1);
    // In plain form, so that count_readable can find the signs on the disk.
    uvm_swap_encrypt = false;
    {
        signing_program program(MANY_PAGES);
        {
            page_hog hog(FREE_PAGES);
            program.write();
            KCHECK(uvmexp.swpgonly > MANY_PAGES / 2);
            KCHECK(count_readable(swap.disk) > 0);
            KCHECK(program.is_whole());
            // The failed removal must leave the device in use: the pages are still there, and the
            // next line reads them.
            KCHECK_EQ(swap.stop_using(), ENOMEM); /* there is no room for it all */
            KCHECK(program.is_whole());
        }
        /* Whoever is killed does not read it all. */
        run_process([] {
            // The signal is pending before the two calls, which cover all slots. True means that
            // they gave up before the end.
            send_signal(curproc()->p_pid, SIGKILL);
            KCHECK(uao_swap_off(1, INT_MAX));
            KCHECK(amap_swap_off(1, INT_MAX));
        });
        // The hog is gone, so everything fits into memory now. After this the device is no longer
        // listed, hence ENXIO.
        KCHECK_EQ(swap.stop_using(), 0);
        KCHECK_EQ(swap.stop_using(), ENXIO);
        KCHECK(program.is_whole());
    }
    uvm_swap_encrypt = true;
    // Program and device are both gone, so a count that is not zero here is a slot or a page that
    // was lost on the way.
    KCHECK_EQ(uvmexp.swpages, 0);
    KCHECK_EQ(uvmexp.swpginuse, 0);
    KCHECK_EQ(uvmexp.swpgonly, 0);
    KCHECK_EQ(uvmexp.paging, 0);
    KCHECK_EQ(uvmexp.pending, 0);
    KCHECK_EQ(count_anon_pages(), anon_pages);
}

/* A sweep may last as long as somebody reads, and does not take all that idle programs have. */
KTEST(files_that_grow_during_a_sweep_are_taken_first)
{
    swap_disk swap;
    signing_program program(MANY_PAGES);
    // No file has these pages; only the counters are changed. With 10000 pages in the machine,
    // files seem to have 2000 when the sweep begins and 6000 after its first victim.
    const int many_files = uvmexp.npages * 3 / 5, some = uvmexp.npages / 5;
    krwlock *owner;
    int taken = 0;

    KREQUIRE(swap.use() == 0);
    program.write();
    uvmpdpol_tune();
    uvmpdpol_balancequeue(0);
    cpu_count(CPU_COUNT_ANONCLEAN, some);
    cpu_count(CPU_COUNT_FILECLEAN, some);
    uvmpdpol_scaninit();
    // Each victim comes with its owner locked, and that lock must go before the next is chosen.
    // Nothing is freed, so only the policy itself can end the sweep early.
    for (; uvmpdpol_selectvictim(&owner); uvmpd_unlockowner(owner))
        if (taken++ == 0)
            cpu_count(CPU_COUNT_FILECLEAN, many_files - some);
    uvmpdpol_scanfini();
    // Takes back both additions at once: some, and later many_files - some.
    cpu_count(CPU_COUNT_FILECLEAN, -many_files);
    cpu_count(CPU_COUNT_ANONCLEAN, -some);
    KCHECK(taken > 0 && taken < MANY_PAGES / 10);
    KCHECK_EQ(swap.stop_using(), 0);
}

// Volatile, as the test reads it while the other thread sets it.
static constinit volatile bool has_ended = false;

static void end_program(void *program)
{
    // The flag is set after the memory is gone, so as long as it is false the object may still be
    // half there.
    uvmspace_free(static_cast<vmspace *>(program));
    has_ended = true;
    kthread_exit(0);
}

/* Large shared memory goes piece by piece, and has places on the disk until its end. */
KTEST(a_program_that_just_ends_keeps_no_disk)
{
    // 700 pages are more than the hog leaves, so part of them goes out. The other 1300 are written
    // when the hog is gone, as 2000 pages would not fit on the disk.
    constexpr int PAGES = 2000, EARLIER = 700;
    swap_disk swap;
    vmspace *program = uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
    vaddr_t va = OBJECT;

    KREQUIRE(swap.use() == 0);
    uvm_swap_encrypt = false;
    KREQUIRE(uvm_map(&program->vm_map_, &va, ptoa(PAGES), uao_create(ptoa(PAGES), 0), 0, 0,
                     UVM_MAPFLAG(VM_PROT_READ | VM_PROT_WRITE, VM_PROT_ALL, UVM_INHERIT_COPY,
                                 UVM_ADVICE_NORMAL, UVM_FLAG_FIXED)) == 0);
    {
        page_hog hog(FREE_PAGES);
        for (int page = 0; page < EARLIER; page++)
            KREQUIRE(user_store(program, va + ptoa(page), 1));
    }
    for (int page = EARLIER; page < PAGES; page++)
        KREQUIRE(user_store(program, va + ptoa(page), 1));
    KCHECK(uvmexp.swpgonly > 0);
    has_ended = false;
    {
        test_threads threads;
        threads.start(end_program, program, PRI_USER);
        // Long enough for the thread to begin, too short for it to free 2000 pages. The removal
        // below thus meets an object that is just being taken apart, and still has to succeed.
        kpause("test", false, 2, nullptr);
        KCHECK(!has_ended);
        KCHECK_EQ(swap.stop_using(), 0);
    }
    // Nothing waits for the flag here: the end of the block above must have waited for the thread.
    KCHECK(has_ended);
    uvm_swap_encrypt = true;
    KCHECK_EQ(uvmexp.swpginuse, 0);
    KCHECK_EQ(uvmexp.swpgonly, 0);
}

/*
 * Nobody else can read what is on the disk. What cannot be written there stays in memory as it was,
 * and its place is not used again.
 */
KTEST(memory_is_encrypted_and_a_bad_sector_costs_none)
{
    swap_disk swap;

    // Cleared behind the label, so that bytes left in this memory from earlier cannot pass for
    // signs.
    memset(swap.disk->bytes + PAGE_SIZE, 0, ptoa(DISK_PAGES));
    // Sector 5 * 16 = 80 is the first of a page near the beginning of the disk.
    swap.disk->bad_sector = 5 * PAGE_BLOCKS;
    KREQUIRE(swap.use() == 0);
    {
        signing_program program(FEWER_PAGES);
        {
            page_hog hog(FREE_PAGES);
            program.write();
            // The daemon writes on its own time, and the cipher is slow, so it is kicked again at
            // each look.
            KCHECK(wait_until([] {
                uvm_kick_pdaemon();
                return uvmexp.swpgonly > 0;
            }));
            KCHECK_EQ(count_readable(swap.disk), 0);
            uvm_swap_encrypt = false; /* matters to later writes only */
            // With the switch off, these reads succeed only if each slot remembers for itself that
            // it is encrypted.
            KCHECK(program.child_is_whole());
            KCHECK(program.is_whole());
            uvm_swap_encrypt = true;
        }
        KCHECK_EQ(swap.stop_using(), 0);
        KCHECK(program.is_whole());
    }
    KCHECK_EQ(uvmexp.swpginuse, 0);
}

/* The file's blocks lie on the disk in pieces of 4 KiB, each two of them in the wrong order. */
static constinit vnode *disk_of_file = nullptr;
// No piece has the number -1, so that stands for a file without holes.
static constinit daddr_t missing_piece = -1;
static constinit bool is_written = false; /* all that memory had for the file */

static int map_block(void *arguments)
{
    // Block 3 is in piece 0, which lies where piece 1 should: 1 * 8 + 3 = 11 on the disk, with 4
    // more blocks behind it in one run. A page has 16 blocks and therefore never goes out as a
    // single part.
    constexpr daddr_t RUN = 8;
    auto *ap = static_cast<vop_bmap_args *>(arguments);
    const daddr_t piece = ap->a_bn / RUN;

    *ap->a_vpp = disk_of_file;
    *ap->a_bnp = piece == missing_piece ? -1 : (piece ^ 1) * RUN + ap->a_bn % RUN;
    *ap->a_runp = int(RUN - 1 - ap->a_bn % RUN);
    return 0;
}

KTEST(a_file_serves_as_swap)
{
    swap_disk swap;
    static constinit vnodeop_t operations[VNODE_OPS_COUNT] = {};

    disk_of_file = swap.vp();
    vn_lock(disk_of_file, LK_EXCLUSIVE | LK_RETRY);
    // Transfers for the file go straight to this disk, so it has to be open from before the file
    // is added until after it is removed.
    KREQUIRE(VOP_OPEN(disk_of_file, FREAD | FWRITE, NOCRED) == 0);
    VOP_UNLOCK(disk_of_file);

    vnode *file = memfs_file(nullptr, ptoa(DISK_PAGES));
    vnodeop_t *const usual = file->v_op;
    // All operations stay as they were except the two replaced below. The table is static because
    // the vnode points to it.
    memcpy(operations, usual, sizeof(operations));
    operations[vop_bmap_args::desc.vdesc_offset] = map_block;
    operations[vop_fsync_args::desc.vdesc_offset] = [](void *) {
        is_written = true;
        return 0;
    };
    file->v_op = operations;

    auto use = [=] { return swap_add_device(file, "file", 0, curlwp); };
    // Piece 2047, the second half of the last page: the search for holes has to reach the very end
    // of the file.
    missing_piece = 2 * DISK_PAGES - 1;
    KCHECK_EQ(swap_disk::locked(file, use), EINVAL);
    KCHECK_EQ(uvmexp.swpages, 0);
    missing_piece = -1;

    uvm_swap_encrypt = false;
    // The refused attempt has set this already, as sw_reg_attach calls VOP_FSYNC before it looks
    // at the blocks.
    is_written = false;
    KREQUIRE(swap_disk::locked(file, use) == 0);
    KCHECK(is_written);
    // Unlike on a disk, the first page counts too.
    KCHECK_EQ(uvmexp.swpages, DISK_PAGES);
    // Piece 41 is the second half of page 20. sw_reg_strategy finds no place for it and ends the
    // transfer with EIO.
    missing_piece = 41; /* a hole that came later costs its place, not the memory */
    {
        signing_program program(MANY_PAGES);
        {
            page_hog hog(FREE_PAGES);
            /* Those who have still to leave the file system may wait for memory. */
            KREQUIRE(fstrans_setstate(file->v_mount, FSTRANS_SUSPENDING) == 0);
            // Pages have to go out although the suspension has begun: start_paging asks for a lazy
            // transaction, the kind that is still granted in this state.
            program.write();
            KCHECK_EQ(fstrans_setstate(file->v_mount, FSTRANS_NORMAL), 0);
            KCHECK(uvmexp.swpgonly > MANY_PAGES / 2);
            KCHECK(program.is_whole());
        }
        KCHECK_EQ(swap_disk::locked(file, [=] { return swap_remove_device(file, curlwp); }), 0);
        KCHECK(program.is_whole());
    }
    uvm_swap_encrypt = true;
    missing_piece = -1;
    // Only after the removal, which still reads pages through map_block.
    file->v_op = usual;
    vrele(file);

    vn_lock(disk_of_file, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(VOP_CLOSE(disk_of_file, FREAD | FWRITE, NOCRED), 0);
    VOP_UNLOCK(disk_of_file);
}

// Sends one transfer to the drum and waits for it. The start is a block of 512 bytes, and neither
// it nor the length has to fit a page.
static int read_from_drum(daddr_t start, void *to, int length)
{
    buf *bp = getiobuf(swapdev_vp, true);
    bp->b_flags = B_READ;
    bp->b_cflags = BC_BUSY;
    bp->b_data = to;
    bp->b_bcount = bp->b_bufsize = bp->b_resid = length;
    bp->b_blkno = start;
    VOP_STRATEGY(swapdev_vp, bp);
    const int error = biowait(bp);
    putiobuf(bp);
    return error;
}

/* Files of servers: whoever sends a transfer also waits for the answer. */
static constinit vnode *silent_file = nullptr;
static constinit int answers = 0; /* that this one's server gives; others say all they are asked */
static constinit int signals = 0; /* that end the wait for one */

// Waits in the thread that sends, as a slow server would make it. An answer is used up only by
// silent_file. EINTR comes first, whichever file it is, and sw_reg_iodone must send that part
// again.
static int ask_server(void *arguments)
{
    buf *bp = static_cast<vop_strategy_args *>(arguments)->a_bp;

    if (signals > 0) {
        signals--;
        bp->b_error = EINTR;
    } else {
        while (bp->b_vp == silent_file && answers == 0)
            kpause("test", false, 1, nullptr);
        answers -= bp->b_vp == silent_file;
        bp->b_resid = 0;
    }
    biodone(bp);
    return 0;
}

static daddr_t start_on_drum(const vnode *vp)
{
    mutex_guard guard(uvm_swap_data_lock);
    // The vnode must belong to a listed device, as the result is used unchecked. A device at slot
    // 1025 begins at block 16400.
    return daddr_t{swaplist_find(vp, false)->swd_drumoffset} * PAGE_BLOCKS;
}

static constinit int pages_read = 0;

static void read_page(void *file)
{
    // Shared by all readers: the server fills in nothing, and only the error counts.
    static constinit std::uint8_t page[PAGE_SIZE];
    KCHECK_EQ(read_from_drum(start_on_drum(static_cast<vnode *>(file)), page, PAGE_SIZE), 0);
    pages_read++;
    kthread_exit(0);
}

KTEST(a_silent_server_keeps_only_its_own_pages)
{
    static constinit vnodeop_t operations[VNODE_OPS_COUNT] = {};
    vnode *const files[] = {memfs_file(nullptr, ptoa(4)), memfs_file(nullptr, ptoa(4))};
    vnodeop_t *const usual = files[0]->v_op;

    memcpy(operations, usual, sizeof(operations));
    // 101 blocks in one run are more than a page, so each read is one part and needs one answer.
    operations[vop_bmap_args::desc.vdesc_offset] = [](void *arguments) {
        auto *ap = static_cast<vop_bmap_args *>(arguments);
        *ap->a_vpp = ap->a_vp;
        *ap->a_bnp = ap->a_bn;
        *ap->a_runp = 100;
        return 0;
    };
    operations[vop_strategy_args::desc.vdesc_offset] = ask_server;
    for (vnode *file : files) {
        // The tag matters only while the file is added, when sw_reg_attach sets swd_maxio to 2 for
        // it.
        const vtagtype tag = std::exchange(file->v_tag, VT_NFS); /* two transfers at once */
        file->v_op = operations;
        auto use = [=] { return swap_add_device(file, "file", 0, curlwp); };
        KREQUIRE(swap_disk::locked(file, use) == 0);
        file->v_tag = tag;
    }
    silent_file = files[0];
    pages_read = 0;
    // The first try ends with EINTR and the second gets the answer. The reader sees no error, only
    // a page.
    signals = answers = 1;
    {
        test_threads threads;
        threads.start(read_page, files[0]);
    }
    KCHECK_EQ(pages_read, 1);
    pages_read = 0;
    {
        test_threads threads;
        // Two of the three are sent and wait for the server; the third stays in the queue, since
        // swd_nio has reached 2.
        for (int i = 0; i < 3; i++)
            threads.start(read_page, files[0]);
        KCHECK(!wait_until([] { return pages_read > 0; }));
        // One read ends, and the file's own thread sends the queued part and is now stuck in the
        // server itself. The reader that got its answer must have been told before that.
        answers = 1; /* and then the next page is asked for */
        KCHECK(wait_until([] { return pages_read == 1; }));
        // The other file has a work queue of its own, so its page arrives while the first one's
        // thread waits.
        threads.start(read_page, files[1]);
        KCHECK(wait_until([] { return pages_read == 2; }));
        // For the two that are left; without these answers the block could not end.
        answers = 2;
    }
    KCHECK_EQ(pages_read, 4);
    for (vnode *file : files) {
        KCHECK_EQ(swap_disk::locked(file, [=] { return swap_remove_device(file, curlwp); }), 0);
        file->v_op = usual;
        vrele(file);
    }
}

/* Of the disk that the root file system is on, only what lies behind that can be used. */
KTEST(the_root_file_system_is_spared)
{
    swap_disk swap;
    vnode *const vp = swap.vp();
    struct statvfs &stat = rootvnode->v_mount->mnt_stat;
    // The reference above leads into the mounted root itself, so its numbers are kept here and put
    // back at the end.
    const struct statvfs usual = stat;

    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    KREQUIRE(VOP_OPEN(vp, FREAD | FWRITE, NOCRED) == 0);
    VOP_UNLOCK(vp);
    vnode *const root = std::exchange(rootvp, vp);
    // The root now seems to fill the whole partition, 16384 blocks of 512 bytes, and nothing is
    // left for swap.
    stat.f_frsize = 512;
    stat.f_blocks = DISK_PAGES * PAGE_BLOCKS;
    KCHECK_EQ(swap.use(), EINVAL);
    stat.f_blocks /= 2;
    KCHECK_EQ(swap.use(), 0);
    // 1024 - 1 - 512 - 28 = 483, where 28 is 512 * 7 / 128.
    KCHECK_EQ(uvmexp.swpages, DISK_PAGES - 1 - DISK_PAGES / 2 - DISK_PAGES / 2 * 7 / 128);
    KCHECK_EQ(swap.stop_using(), 0);
    stat = usual;
    rootvp = root;
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    KCHECK_EQ(VOP_CLOSE(vp, FREAD | FWRITE, NOCRED), 0);
    VOP_UNLOCK(vp);
}

/* Blocks that begin within a page are found, and none behind the last device. */
KTEST(the_drum_ends_where_its_devices_end)
{
    static constexpr int SECTORS = 24;
    static constinit std::uint8_t block[SECTORS * 512];
    swap_disk swap;
    int count = 1;

    KREQUIRE(swap.use() == 0);
    const int slot = uvm_swap_alloc(&count, false);
    const daddr_t start = daddr_t(slot - 1) * PAGE_BLOCKS; /* the first page is not used */
    // The partition's first page is the disk's second. Its sector 3 is block start + 3 of the
    // drum, which the first case reads from the middle of a page.
    swap.disk->bytes[ptoa(1) + 3 * 512] = 77;

    // 24 blocks are a page and a half. The second case ends exactly with the device; the third
    // begins 8 blocks later and would run 8 over. The last lies 2^32 pages too low, so a slot
    // number cut to 32 bits would look valid.
    const struct {
        daddr_t block;
        int error;
        int first_byte;
    } cases[] = {
        {start + 3, 0, 77},
        {start + DISK_PAGES * PAGE_BLOCKS - SECTORS, 0, 0},
        {start + DISK_PAGES * PAGE_BLOCKS - SECTORS + PAGE_BLOCKS / 2, EINVAL, 0},
        {start - (daddr_t{PAGE_BLOCKS} << 32), EINVAL, 0},
    };
    for (const auto &each : cases) {
        // Otherwise the 77 of the first case could still be there after a read that fails.
        block[0] = 0;
        KCHECK_EQ(read_from_drum(each.block, block, sizeof(block)), each.error);
        KCHECK_EQ(block[0], each.first_byte);
    }
    uvm_swap_free(slot, 1);
    KCHECK_EQ(swap.stop_using(), 0);
}

/* What is written in a slot does not change how the next one is read. */
KTEST(a_plain_page_stands_behind_an_encrypted_one)
{
    swap_disk swap;
    int count = 2;

    KREQUIRE(swap.use() == 0);
    const int slot = uvm_swap_alloc(&count, false);
    vm_page *pg = uvm_pagealloc(nullptr, 0, nullptr, PGA_ZERO);
    auto *page = kmem_zalloc_array<std::uint8_t>(PAGE_SIZE);
    // The plain page goes to the second slot first, then the encrypted one to the slot before it.
    // The last round also leaves uvm_swap_encrypt true.
    for (bool encrypt : {false, true}) {
        uvm_swap_encrypt = encrypt;
        KCHECK_EQ(uvm_swap_put(encrypt ? slot : slot + 1, &pg, 1, PGO_SYNCIO), 0);
    }
    // The buffer is all zeros and stands for the plain page. It has to stay so: decrypting it by
    // mistake would turn the zeros into something else.
    uvm_swap_undo_encryption(slot + 1, vaddr_t(page), 1);
    KCHECK_EQ(page[0] | page[1] | page[2] | page[3], 0);
    kmem_free_array(page, PAGE_SIZE);
    uvm_pagefree(pg);
    uvm_swap_free(slot, 2);
    KCHECK_EQ(swap.stop_using(), 0);
}

KTEST(slots_come_from_the_first_priority_and_in_turns)
{
    swap_disk first, second, later;
    int slots[3], count;

    KREQUIRE(first.use(1) == 0 && second.use(1) == 0 && later.use(2) == 0);
    for (int &slot : slots) {
        count = 40;
        slot = uvm_swap_alloc(&count, true);
        KCHECK_EQ(count, 32);
    }
    // Each device takes up 1024 slots of the drum, so the quotient tells the two apart. take_slots
    // moved the first one behind its equal, and the third request comes back to it.
    KCHECK(slots[0] / DISK_PAGES != slots[1] / DISK_PAGES);
    KCHECK_EQ(slots[0] / DISK_PAGES, slots[2] / DISK_PAGES);
    count = 40;
    KCHECK_EQ(uvm_swap_alloc(&count, false), 0);
    // The slots are held by the test and belong to no memory into which they could be read back.
    KCHECK_EQ(first.stop_using(), EBUSY);
    uvm_swap_shutdown(curlwp); /* those in use stay, even now */
    // Only the device without used slots went, and it can be added again.
    KCHECK_EQ(uvmexp.nswapdev, 2);
    KREQUIRE(later.use(2) == 0);
    for (int slot : slots)
        uvm_swap_free(slot, 32);
    KCHECK_EQ(first.stop_using(), 0);
    KCHECK_EQ(second.stop_using(), 0);
    // The devices of priority 1 are gone, so this slot comes from the one that is left.
    count = 1;
    int last = uvm_swap_alloc(&count, false);
    KCHECK(last != 0);
    uvm_swap_free(last, 1);
    // From here on, a request that was met a moment ago gets nothing, though the device is still
    // listed and can be removed.
    uvm_swap_end_writing();
    KCHECK_EQ(uvm_swap_alloc(&count, false), 0);
    KCHECK_EQ(later.stop_using(), 0);
}
