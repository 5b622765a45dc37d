/* Adding devices to swap and taking them away again, and what programs are told of them. */
#include "abi/errno.h"
#include "dev/root/root.h"
#include "dev/switch/devsw.h"
#include "kern/alloc/kmem.h"
#include "kern/alloc/vmem.h"
#include "kern/auth/actions.h"
#include "kern/auth/cred.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/sched/switch.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/container/blist.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "machine/machdep.h"
#include "uvm/amap/amap.h"
#include "uvm/object/aobj.h"
#include "uvm/page/page.h"
#include "uvm/pager/swap.h"
#include "uvm/stat.h"
#include "uvm/swap/device.h"
#include "uvm/swap/hooks.h"
#include "uvm/swap/syscalls.h"
#include "uvm/uvm.h"
#include "vfs/buffer/bufq.h"
#include "vfs/mount/mount.h"
#include "vfs/mount/root.h"
#include "vfs/name/namei.h"
#include "vfs/veriexec/veriexec.h"
#include "vfs/vnode/spec.h"
#include <utility>

static constexpr dev_t DRUM = makedev(1, 0);
// The slots run from 1 to 2147483646, so even the end of the last range, one slot further, still
// fits the int that offsets are kept in.
static constexpr vmem_size_t DRUM_SLOTS = 2147483646;
static constexpr int LAST_TRANSFERS = 5; /* seconds that they may take */

constinit krwlock swap_syscall_lock = {};
constinit module_hook<int(const sys_swapctl_args *, register_t *)> uvm_swap_stats13 = {};
constinit module_hook<int(const sys_swapctl_args *, register_t *)> uvm_swap_stats50 = {};
// As no device has slot 0, a search that begins behind 0 finds the first one.
static constinit vmem *swapmap = nullptr; /* the slots, from 1 on */
// Set last, when the map of slots exists; uvm_swap_shutdown does nothing before that.
static constinit bool uvm_swap_init_done = false;

void uvm_swap_init()
{
    if (bdevvp(DRUM, &swapdev_vp))
        panic("%s: can't get vnode for swap device", "uvm_swap_init");
    if (vn_lock(swapdev_vp, LK_EXCLUSIVE | LK_RETRY))
        panic("%s: can't lock swap device", "uvm_swap_init");
    if (VOP_OPEN(swapdev_vp, FREAD | FWRITE, NOCRED))
        panic("%s: can't open swap device", "uvm_swap_init");
    // The vnode is unlocked but stays open and referenced, for the paging that comes later.
    VOP_UNLOCK(swapdev_vp);

    swapmap = vmem_create(
        {.name = "swapmap", .base = 1, .size = DRUM_SLOTS, .quantum = 1, .flags = VM_NOSLEEP});
    if (!swapmap)
        panic("%s: vmem_create failed", "uvm_swap_init");
    sw_reg_init();
    swap_reserve_buffer(true);
    uvm_swap_init_done = true;
}

/* In blocks of 512 bytes. */
static int find_size(const swapdev *device, lwp *l, std::int64_t *nblocks)
{
    vnode *vp = device->swd_vp;
    vattr va;

    switch (vp->v_type) {
    case VBLK:
        *nblocks = bdev_size(device->swd_dev);
        // A size of -1 means that the driver could not tell.
        return *nblocks == -1 ? ENXIO : 0;
    case VREG:
        // A file counts in whole blocks: 1000 bytes make one block, and the rest is not used.
        if (int error = VOP_GETATTR(vp, &va, l->l_cred))
            return error;
        *nblocks = std::int64_t(va.va_size) / 512;
        return 0;
    default:
        return ENXIO;
    }
}

/* The disk of the root file system may be longer than that. What it may use is left alone. */
static std::int64_t pages_of_root(const swapdev *device)
{
    if (device->swd_vp != rootvp)
        return 0;
    const struct statvfs &stat = rootvnode->v_mount->mnt_stat;
    // The file system counts in units of f_frsize. 1000 units of 4096 bytes are 8000 blocks; the
    // margin adds 250, 125 and 62, which makes 8437. With 8 blocks to a page this is rounded up to
    // 1055 pages, so that a page used in part is left alone too.
    const std::uint64_t blocks = stat.f_blocks * (stat.f_frsize / 512);
    const std::uint64_t size = blocks + blocks / 32 + blocks / 64 + blocks / 128;
    return std::int64_t((size + PAGE_BLOCKS - 1) / PAGE_BLOCKS);
}

static std::size_t encryption_words(const swapdev *device)
{
    // One bit for each page, so 33 pages take two words. The size is worked out again when the
    // array is freed, and swd_drumsize must not change in between.
    return (std::size_t(device->swd_drumsize) + 31) / 32;
}

/* The device is open. */
static int lay_onto_drum(swapdev *device, lwp *l)
{
    // What can fail comes first, with sw_reg_attach as the last of it. An error therefore leaves
    // nothing to undo here, and the caller has just the open to take back.
    std::int64_t nblocks;
    if (int error = find_size(device, l, &nblocks))
        return error;
    /* Books about each page take memory: a device that is huge, or says so, would use it up. */
    constexpr std::int64_t times_memory = 256;
    nblocks = min(nblocks, times_memory * uvmexp.npages * PAGE_BLOCKS);
    /* A disk's first page may hold its label. */
    const int label = device->swd_vp->v_type == VBLK ? 1 : 0;
    const std::int64_t root = pages_of_root(device), first = label + root;
    const auto pages = int(nblocks / PAGE_BLOCKS);
    // This also turns away a file shorter than one page, which has 0 pages.
    if (pages <= first)
        return EINVAL;
    const int usable = pages - int(first);
    if (device->swd_vp->v_type == VREG)
        if (int error = sw_reg_attach(device, pages))
            return error;

    device->swd_nblocks = int(nblocks);
    // A new blist has nothing free, so the pages before `first` are not handed out. A disk of 1000
    // pages that is not the root frees pages 1 to 999: swd_drumsize is 1000, swd_npages 999.
    device->swd_blist = blist_create(std::uint32_t(pages));
    blist_free(device->swd_blist, std::uint32_t(first), std::uint32_t(usable));
    device->swd_drumsize = pages;
    device->swd_encbits = kmem_zalloc_array<std::uint32_t>(encryption_words(device));
    if (root > 0)
        printf("Preserved %d pages of miniroot leaving %d pages of swap\n", int(root), usable);
    // The device's own reference, as the caller gives back the one from its lookup. swap_off drops
    // it.
    vref(device->swd_vp);

    vmem_addr_t slot;
    // The skipped pages get slots as well, so that a slot less swd_drumoffset is the page on the
    // device. This may sleep and so comes before the data lock.
    if (vmem_alloc(swapmap, vmem_size_t(pages), VM_BESTFIT | VM_SLEEP, &slot) != 0)
        panic("swapdrum_add");
    // The flags are overwritten, which ends SWD_FAKE. From here on the device is taken for real,
    // so its offset and sizes must be set under the same hold of the lock.
    mutex_guard guard(uvm_swap_data_lock);
    device->swd_drumoffset = int(slot);
    device->swd_npages = usable;
    device->swd_flags = SWD_INUSE | SWD_ENABLED;
    uvmexp.swpages += usable;
    uvmexp.swpgavail += usable;
    return 0;
}

/* Pages take the place of whatever is there, so a file is asked as for any other writer. */
static int open_device(const swapdev *device, bool root, lwp *l)
{
    vnode *vp = device->swd_vp;

    // Opening is skipped for the root, but the right to write to the raw device is still asked
    // for.
    if (root) /* it is open */
        return kauth_authorize_device_spec(l->l_cred, KAUTH_REQ_DEVICE_RAWIO_SPEC_RW, vp);
    if (vp->v_type == VREG) {
        if (int error = veriexec_openchk(l, vp, device->swd_path, FREAD | FWRITE))
            return error;
        if (int error = vn_openchk(vp, l->l_cred, FREAD | FWRITE))
            return error;
    }
    if (vp->v_type == VCHR) /* its open may leave a descriptor */
        return ENXIO;
    return VOP_OPEN(vp, FREAD | FWRITE, l->l_cred);
}

static int swap_on(swapdev *device, lwp *l)
{
    const bool root = device->swd_vp == rootvp;

    if (int error = open_device(device, root, l))
        return error;
    const int error = lay_onto_drum(device, l);
    // The root was not opened here, and closing it would take it from the file system.
    if (error && !root)
        VOP_CLOSE(device->swd_vp, FREAD | FWRITE, l->l_cred);
    return error;
}

// The device must be off the lists. A plain memset could be dropped by the compiler, as the memory
// is freed right after; explicit_memset is not.
static void free_device(swapdev *device)
{
    if (device->swd_bufq)
        bufq_free(device->swd_bufq);
    if (device->swd_path)
        kmem_strfree(device->swd_path);
    explicit_memset(&device->swd_encsched, 0, sizeof(device->swd_encsched));
    explicit_memset(&device->swd_decsched, 0, sizeof(device->swd_decsched));
    kmem_delete(device);
}

/*
 * Is there room for what is nowhere else? If not, programs would have to end for it. What is gone
 * needs none.
 */
static bool fits_elsewhere(const swapdev *device)
{
    if (vn_is_revoked(device->swd_vp))
        return true;
    // Bad pages stay counted as in use, but there is nothing to read back from them.
    const int used = device->swd_npginuse - device->swd_npgbad;
    // Slots in use on other devices are taken off what is available. With 1000 available and 700
    // in use, 300 of them here, the others have 600 left. The result can fall below 0 and then
    // counts as none.
    const int other_swap = uvmexp.swpgavail - (uvmexp.swpginuse - device->swd_npginuse);
    const int room = uvm_availmem(false) + int(uvm_count_kinds().file) + max(other_swap, 0);
    // swpgonly covers the whole of swap, so the pages in use here limit it. With 500 there, 300
    // here and a free_target of 50, 350 pages of room are needed.
    return min(uvmexp.swpgonly, used) + uvmexp.free_target <= room;
}

/* Read back all that is there. With the data lock, which is released. */
static int empty_device(swapdev *device) RELEASES(uvm_swap_data_lock)
{
    const int start = device->swd_drumoffset, end = start + device->swd_drumsize;
    int error = 0;

    // It may have been disabled before, and a failure must put back what was found.
    const bool enabled = device->swd_flags & SWD_ENABLED;
    // Disabled first, or new pages would arrive while the old ones are read back. Reading them
    // sleeps, so the data lock cannot be kept.
    swap_enable(device, false);
    mutex_exit(&uvm_swap_data_lock);
    // The order matters: nothing is read back unless the rest has room for it. Either walk covers
    // the slots from `start` up to but not including `end`, and a failure in one stops the work.
    if (!fits_elsewhere(device) || uao_swap_off(start, end) || amap_swap_off(start, end))
        error = ENOMEM;
    /* Pages that nobody has any more may still be on their way there. */
    for (int ticks = LAST_TRANSFERS * hz;
         ticks > 0 && !error && uvmexp.paging > 0 && device->swd_npginuse > device->swd_npgbad;
         ticks--)
        kpause("swapoff", false, 1, nullptr);
    // Pages are left even after the wait, which ends early once there is no paging or just bad
    // pages remain.
    if (!error && device->swd_npginuse > device->swd_npgbad)
        error = EBUSY;
    if (error) {
        mutex_guard guard(uvm_swap_data_lock);
        swap_enable(device, enabled);
    }
    return error;
}

/* With the data lock, which is released; the vnode is locked, and held by the caller, too. */
static int swap_off(swapdev *device, lwp *l) RELEASES(uvm_swap_data_lock)
{
    vnode *vp = device->swd_vp;

    // Past this point nothing fails, and the device is taken apart for good.
    if (int error = empty_device(device))
        return error;
    if (vp->v_type == VREG)
        sw_reg_detach(device);
    // The caller's reference keeps the vnode alive for the close that follows.
    vrele(vp);
    if (vp != rootvp)
        VOP_CLOSE(vp, FREAD | FWRITE, l->l_cred);
    {
        mutex_guard guard(uvm_swap_data_lock);
        // Bad pages are what is still counted as in use, so they leave that total together with
        // the device.
        uvmexp.swpages -= device->swd_npages;
        uvmexp.swpginuse -= device->swd_npgbad;
        // With true, the search also takes the device off its list. The trim then drops a priority
        // that has no devices left.
        if (!swaplist_find(vp, true))
            panic("%s: swapdev not in list", "swap_off");
        swaplist_trim();
    }
    // Nobody can find the device any more, so the rest needs no data lock. The slots go back as
    // they were taken, skipped pages included.
    vmem_free(swapmap, vmem_addr_t(device->swd_drumoffset), vmem_size_t(device->swd_drumsize));
    blist_destroy(device->swd_blist);
    kmem_free_array(device->swd_encbits, encryption_words(device));
    free_device(device);
    return 0;
}

/* The device that a call names: its vnode, locked, and the path that it is known by. */
class named_device
{
public:
    /* Null: the root. */
    explicit named_device(const path_guard *path) { error_ = path ? look_up(*path) : find_root(); }
    ~named_device() { let_go(); }
    named_device(const named_device &) = delete;
    named_device &operator=(const named_device &) = delete;

    int error() const { return error_; }
    vnode *vp() const { return vp_; }
    const char *path() const { return path_; }
    // May be called early: the pointer is cleared, so the destructor does not unlock and release
    // the vnode again.
    void let_go()
    {
        if (vp_)
            vput(std::exchange(vp_, nullptr));
    }

private:
    int find_root()
    {
        // The name is set before anything can fail, because find_gone compares it even when no
        // vnode was found.
        strlcpy(path_, "miniroot", MAXPATHLEN);
        if (!rootvp)
            return ENXIO;
        vref(rootvp);
        // Without LK_RETRY the lock can fail, and then the reference just taken has to be dropped.
        if (vn_lock(rootvp, LK_EXCLUSIVE)) {
            vrele(rootvp);
            return EBUSY;
        }
        vp_ = rootvp;
        return 0;
    }

    int look_up(const path_guard &path)
    {
        // The buffer is shared by successive calls, and a path that could not be copied in must
        // not leave the previous name there.
        path_[0] = '\0';
        if (path.error())
            return path.error();
        pathbuf_copystring(path, path_, MAXPATHLEN);
        // LOCKLEAF hands back the vnode locked and referenced, which is what let_go undoes.
        nameidata nd(LOOKUP, FOLLOW | LOCKLEAF | TRYEMULROOT, path);
        if (int error = namei(&nd))
            return error;
        vp_ = nd.ni_vp;
        return 0;
    }

    /* Not on the stack. One at a time, under swap_syscall_lock. */
    static inline constinit char path_[MAXPATHLEN] = {};
    vnode *vp_ = nullptr;
    int error_;
};

// The device goes on the list as SWD_FAKE before it is opened. Opening sleeps without the data
// lock, and the entry makes a second attempt on the same vnode end with EBUSY. Both allocations
// may sleep as well, so they come before the lock.
int swap_add_device(vnode *vp, const char *path, int priority, lwp *l)
{
    auto *device = kmem_new<swapdev>();
    auto *record = kmem_new<swapprio>();
    std::size_t size;

    record->sp_swapdev.init();
    device->swd_flags = SWD_FAKE;
    device->swd_vp = vp;
    device->swd_dev = vp->v_type == VBLK ? spec_node_dev(vp) : NODEV;
    bufq_alloc(&device->swd_bufq, "disksort", BUFQ_SORT_RAWBLOCK);
    device->swd_path = kmem_strdupsize(path, &size, KM_SLEEP);
    device->swd_pathlen = int(size);
    {
        mutex_guard guard(uvm_swap_data_lock);
        if (swaplist_find(vp, false)) {
            kmem_delete(record);
            record = nullptr;
        } else {
            swaplist_insert(device, priority, record);
        }
    }
    // A null record says that the vnode was on the list already; the new device was not inserted
    // and can be freed directly.
    if (!record) {
        free_device(device);
        return EBUSY;
    }
    const int error = swap_on(device, l);
    if (error) {
        {
            // The entry must be off the list before its memory goes, or a walk under the data lock
            // would meet it.
            mutex_guard guard(uvm_swap_data_lock);
            swaplist_remove(device);
            swaplist_trim();
        }
        free_device(device);
    }
    return error;
}

int swap_remove_device(vnode *vp, lwp *l)
{
    mutex_enter(&uvm_swap_data_lock);
    swapdev *device = swaplist_find(vp, false);
    // swap_off releases the data lock itself, so this path must not do it again.
    if (device && (device->swd_flags & (SWD_INUSE | SWD_ENABLED)))
        return swap_off(device, l);
    mutex_exit(&uvm_swap_data_lock);
    // An entry that is neither in use nor enabled is still being added and gives EBUSY; an unknown
    // vnode gives ENXIO.
    return device ? EBUSY : ENXIO;
}

static int change_priority(const vnode *vp, int priority)
{
    auto *record = kmem_new<swapprio>();
    record->sp_swapdev.init();

    mutex_guard guard(uvm_swap_data_lock);
    // Taken off and put back under one hold of the lock, so nobody sees swap without the device.
    // Trimming comes last and drops the old priority if this was its last device.
    swapdev *device = swaplist_find(vp, true);
    if (!device) {
        kmem_delete(record);
        return ENOENT;
    }
    swaplist_insert(device, priority, record);
    swaplist_trim();
    return 0;
}

/* NODEV: nowhere. */
static void dump_to(dev_t device)
{
    dumpcdev = devsw_blk2chr(device);
    {
        mutex_guard guard(uvm_swap_data_lock);
        dumpdev = device;
    }
    // Runs after dumpdev is set, since the machine's dump setup goes by it.
    cpu_dumpconf();
}

static int set_dump_device(vnode *vp, const lwp *l)
{
    if (vp->v_type != VBLK)
        return ENOTBLK;
    /* A dump is written there, and who wants one has only to ask. */
    if (int error = kauth_authorize_device_spec(l->l_cred, KAUTH_REQ_DEVICE_RAWIO_SPEC_WRITE, vp))
        return error;
    const dev_t dev = spec_node_dev(vp);
    // A number without a driver turns dumping off, and the call still succeeds.
    dump_to(bdevsw_lookup(dev) ? dev : NODEV);
    return 0;
}

/* Its vnode is locked here, and so by nobody else. */
static int turn_off(swapdev *device, lwp *l) RELEASES(uvm_swap_data_lock)
{
    // The vnode lock may sleep, so the data lock is let go and taken again. Meanwhile the device
    // stays, because callers hold swap_syscall_lock as writers. LK_RETRY gets the lock even on a
    // revoked vnode, which has to be turned off too.
    vnode *vp = device->swd_vp;
    mutex_exit(&uvm_swap_data_lock);
    vref(vp);
    vn_lock(vp, LK_EXCLUSIVE | LK_RETRY);
    mutex_enter(&uvm_swap_data_lock);
    const int error = swap_off(device, l);
    vput(vp);
    return error;
}

/*
 * Its disk was pulled out, its volume unmounted by force, or the file deleted: its name leads to
 * something else now, or nowhere. A relative name may have been given in another folder: if it
 * leads to a file here, it means that one, or else a revoked device, to which no name leads any
 * more.
 */
static swapdev *find_gone(const named_device &named) REQUIRES(uvm_swap_data_lock)
{
    // An absolute name that leads to no swap device matches by name alone: if "/a" is a new file
    // now, the device added as "/a" is meant. If it leads to a swap device, or a relative name
    // leads to a file, just a revoked device can match.
    const bool is_swap = named.vp() && swaplist_find(named.vp(), false);
    const bool is_here = named.vp() && named.path()[0] != '/';
    if (is_swap && is_here)
        return nullptr;
    for (swapprio &priority : swap_priority)
        for (swapdev &device : priority.sp_swapdev)
            if (((!is_swap && !is_here) || vn_is_revoked(device.swd_vp)) &&
                strcmp(device.swd_path, named.path()) == 0)
                return &device;
    return nullptr;
}

static int change_swap(lwp *l, const sys_swapctl_args *uap)
{
    const path_guard path(uap->arg.as<const char>()); /* copied in before the lock is taken */
    rw_write_guard guard(swap_syscall_lock);
    // Declared after the guard and so destroyed before it: the vnode is let go and the shared path
    // is done with while the lock is still held.
    named_device named(uap->arg ? &path : nullptr);

    if (uap->cmd == SWAPCTL_OFF) {
        mutex_enter(&uvm_swap_data_lock);
        swapdev *gone = find_gone(named);
        mutex_exit(&uvm_swap_data_lock);
        /* A lookup that the disk's end overtakes still finds the vnode, and has it locked. */
        if (gone && gone->swd_vp != named.vp()) {
            named.let_go(); /* somebody may have both files locked, in the other order */
            mutex_enter(&uvm_swap_data_lock);
            return turn_off(gone, l);
        }
    }
    // Looked at after the search above, as the name of a device that is gone often leads nowhere
    // and yet must be able to turn it off.
    if (named.error())
        return named.error();
    switch (uap->cmd) {
    case SWAPCTL_ON:
        return swap_add_device(named.vp(), named.path(), uap->misc, l);
    case SWAPCTL_OFF:
        return swap_remove_device(named.vp(), l);
    case SWAPCTL_CTL:
        return change_priority(named.vp(), uap->misc);
    case SWAPCTL_DUMPDEV:
        return set_dump_device(named.vp(), l);
    default:
        return EINVAL;
    }
}

static void describe_swap(const swapdev &device, swapent *record)
{
    *record = {};
    record->se_dev = device.swd_dev;
    // Busy is not kept in the flags but worked out from the transfers under way.
    record->se_flags = device.swd_flags | (device.swd_nio > 0 ? int{SWD_BUSY} : 0);
    record->se_nblks = device.swd_nblocks;
    // Reported in blocks of 512 bytes, while the device counts pages.
    record->se_inuse = device.swd_npginuse * PAGE_BLOCKS;
    record->se_priority = device.swd_priority;
    KASSERT(device.swd_pathlen < int(sizeof(record->se_path)));
    strlcpy(record->se_path, device.swd_path, sizeof(record->se_path));
}

int uvm_swap_stats(user_ptr<char> to, int misc, void (*convert)(void *, const swapent *),
                   std::size_t length, register_t *retval)
{
    int error = 0, count = 0;

    if (length == 0)
        return ENOSYS;
    if (misc < 0)
        return EINVAL;
    KASSERT(length <= sizeof(swapent));
    // Read without the data lock, so the list may grow before the walk; the test of `count` keeps
    // the walk inside the array.
    const int room = min(misc, uvmexp.nswapdev);
    // One more than needed, so that the size is not 0 when there are no devices or none are asked
    // for.
    auto *records = kmem_alloc_array<swapent>(room + 1);
    {
        mutex_guard guard(uvm_swap_data_lock);
        for (const swapprio &priority : swap_priority)
            for (const swapdev &device : priority.sp_swapdev)
                if (count < room)
                    describe_swap(device, &records[count++]);
    }
    for (int i = 0; i < count && error == 0; i++) {
        // Converted in place: a converter gets the same address twice and must read a field before
        // it writes over it. The records lie `length` bytes apart for the program, and that may be
        // less than a swapent.
        if (convert)
            convert(&records[i], &records[i]);
        // Writing to the program's memory can fault and may need swap itself, so it happens
        // outside the data lock.
        error = copyout(&records[i], to + i * length, length);
    }
    kmem_free_array(records, room + 1);
    if (error == 0)
        *retval = count;
    return error;
}

static dev_t dump_device()
{
    mutex_guard guard(uvm_swap_data_lock);
    return dumpdev;
}

int sys_swapctl(lwp *l, const sys_swapctl_args *uap, register_t *retval)
{
    if (uap->cmd == SWAPCTL_NSWAP) {
        *retval = uvmexp.nswapdev;
        return 0;
    }
    // What just reports is answered before the privilege check below; everything that falls
    // through needs the privilege.
    switch (uap->cmd) {
    case SWAPCTL_GETDUMPDEV: {
        const dev_t device = dump_device();
        return copyout(&device, uap->arg, sizeof(device));
    }
    case SWAPCTL_STATS:
        return uvm_swap_stats(uap->arg.as<char>(), uap->misc, nullptr, sizeof(swapent), retval);
    case SWAPCTL_STATS13:
        return uvm_swap_stats13.call(ENOSYS, uap, retval);
    case SWAPCTL_STATS50:
        return uvm_swap_stats50.call(ENOSYS, uap, retval);
    }
    if (int error = kauth_authorize_system(l->l_cred, KAUTH_SYSTEM_SWAPCTL))
        return error;
    // Turning dumps off names no device, so there is no path to look up.
    if (uap->cmd != SWAPCTL_DUMPOFF)
        return change_swap(l, uap);
    rw_write_guard guard(swap_syscall_lock);
    dump_to(NODEV);
    return 0;
}

/* The first one behind a slot, wherever it stands in the lists: there they take turns. */
static swapdev *next_on_drum(int slot) REQUIRES(uvm_swap_data_lock)
{
    swapdev *next = nullptr;
    for (swapprio &priority : swap_priority)
        for (swapdev &device : priority.sp_swapdev)
            if (!(device.swd_flags & SWD_FAKE) && device.swd_drumoffset > slot &&
                (!next || device.swd_drumoffset < next->swd_drumoffset))
                next = &device;
    return next;
}

void uvm_swap_shutdown(lwp *l)
{
    if (!uvm_swap_init_done || uvmexp.nswapdev == 0)
        return;
    printf("turning off swap...");
    rw_write_guard guard(swap_syscall_lock);
    mutex_enter(&uvm_swap_data_lock);
    int slot = 0;
    while (swapdev *device = next_on_drum(slot)) {
        // Remembered before the device is turned off, as success frees it. The slot grows with
        // each round, so a device that fails is passed over and not tried forever. A place in the
        // lists would not do, since they can change while the lock is released.
        slot = device->swd_drumoffset;
        const int error = turn_off(device, l);
        // turn_off comes back without the lock, and the next search needs it. After an error the
        // device still exists, so its path can be printed.
        mutex_enter(&uvm_swap_data_lock);
        /* Programs that are still there have pages on it, and the page daemon writes more. */
        if (error)
            printf("stopping swap on %s failed with error %d\n", device->swd_path, error);
    }
    mutex_exit(&uvm_swap_data_lock);
    printf(" done\n");
}

void uvm_swap_end_writing()
{
    {
        // Each device is disabled first, so that no new writes begin and the wait below has an
        // end. The pages already there stay where they are.
        mutex_guard guard(uvm_swap_data_lock);
        for (swapprio &priority : swap_priority)
            for (swapdev &device : priority.sp_swapdev)
                swap_enable(&device, false);
    }
    // Checked once a tick: with hz at 100 that is at most 500 rounds, or 5 seconds, after which it
    // goes on regardless.
    for (int ticks = LAST_TRANSFERS * hz; ticks > 0 && uvmexp.paging > 0; ticks--)
        kpause("swapend", false, 1, nullptr);
}

void sysctl_uvmswap_setup(sysctllog **)
{
    static const sysctl_item items[] = {{.number = CTL_CREATE,
                                         .name = "swap_encrypt",
                                         .type = CTLTYPE_BOOL,
                                         .flags = CTLFLAG_READWRITE,
                                         .data = &uvm_swap_encrypt}};
    sysctl_create_items(CTL_VM, items);
}
