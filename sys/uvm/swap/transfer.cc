/*
 * Pages on their way to swap and back.
 *
 * They are encrypted where they are, so that no memory is needed to get some back. The key of a
 * device is drawn when the first page goes there, and is nowhere but in the device's record: what
 * is left on a disk cannot be read after the next start.
 */
#include "abi/errno.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/open_flags.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/entropy/cprng.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/thread/head.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "uvm/amap/anon.h"
#include "uvm/object/object.h"
#include "uvm/pager/pager.h"
#include "uvm/pager/swap.h"
#include "uvm/swap/device.h"
#include "uvm/swap/driver.h"
#include "uvm/uvm.h"
#include "vfs/vnode/vnode.h"

constinit bool uvm_swap_encrypt = true;
constinit vnode *swapdev_vp = nullptr;

/* The same data looks different in every slot. */
static void make_iv(const swapdev *device, int index, std::uint8_t iv[16])
{
    std::uint8_t plain[16] = {std::uint8_t(index), std::uint8_t(index >> 8),
                              std::uint8_t(index >> 16), std::uint8_t(index >> 24)};
    aes_enc(&device->swd_encsched, plain, iv, AES_256_ROUNDS);
}

/*
 * The page daemon is urgent, and this takes long. So others get as much time as it took, for as
 * long as they want it.
 */
static void share_time(unsigned *began)
{
    for (unsigned taken = getticks() - *began; taken > 0 && sched_curcpu_runnable_p(); taken--)
        kpause("encrypt", false, 1, nullptr);
    *began = getticks();
}

/* Two pages take hardly longer than one. */
static void encrypt_pages(const swapdev *device, std::uint8_t *first, int index, int npages)
{
    std::uint8_t ivs[2][16];
    unsigned began = getticks();
    int i = 0;

    for (; i + 2 <= npages; i += 2) {
        std::uint8_t *const pages[] = {first + ptoa(i), first + ptoa(i + 1)};
        make_iv(device, index + i, ivs[0]);
        make_iv(device, index + i + 1, ivs[1]);
        aes_cbc_enc_two(&device->swd_encsched, pages, PAGE_SIZE, ivs, AES_256_ROUNDS);
        share_time(&began);
    }
    if (i < npages) {
        std::uint8_t *page = first + ptoa(i);
        make_iv(device, index + i, ivs[0]);
        aes_cbc_enc(&device->swd_encsched, page, page, PAGE_SIZE, ivs[0], AES_256_ROUNDS);
    }
    explicit_memset(ivs, 0, sizeof(ivs));
}

static void decrypt_page(const swapdev *device, std::uint8_t *page, int index)
{
    std::uint8_t iv[16];
    make_iv(device, index, iv);
    aes_cbc_dec(&device->swd_decsched, page, page, PAGE_SIZE, iv, AES_256_ROUNDS);
    explicit_memset(iv, 0, sizeof(iv));
}

static void draw_key(swapdev *device)
{
    std::uint8_t key[32];

    KASSERT(!device->swd_keyready);
    cprng_strong(kern_cprng, key, sizeof(key), 0);
    aes_setenckey256(&device->swd_encsched, key);
    aes_setdeckey256(&device->swd_decsched, key);
    explicit_memset(key, 0, sizeof(key));
    device->swd_keyready = true;
}

/* The device stays while slots of it are in use. Null: nothing there was ever encrypted. */
static swapdev *device_with_key(int slot, bool encrypt)
{
    mutex_guard guard(uvm_swap_data_lock);
    swapdev *device = swapdrum_getsdp(slot);
    KASSERT(device != NULL);
    if (!device->swd_keyready) {
        if (!encrypt)
            return nullptr;
        draw_key(device);
    }
    return device;
}

static void protect_pages(int startslot, vaddr_t kva, int npages, bool encrypt)
{
    swapdev *device = device_with_key(startslot, encrypt);
    if (!device)
        return;
    const int first = startslot - device->swd_drumoffset;
    KASSERT(first >= 0 && first + npages <= device->swd_drumsize);
    if (encrypt)
        encrypt_pages(device, reinterpret_cast<std::uint8_t *>(kva), first, npages);
    for (int index = first; index < first + npages; index++) {
        volatile std::uint32_t *word = &device->swd_encbits[index / 32];
        const std::uint32_t bit = std::uint32_t{1} << index % 32;
        if (encrypt)
            atomic_or_32(word, bit);
        else
            atomic_and_32(word, ~bit);
    }
}

void uvm_swap_undo_encryption(int startslot, vaddr_t kva, int npages)
{
    const swapdev *device = device_with_key(startslot, false);
    if (!device)
        return;
    for (int i = 0; i < npages; i++) {
        const int index = startslot + i - device->swd_drumoffset;
        if (device->swd_encbits[index / 32] >> index % 32 & 1)
            decrypt_page(device, reinterpret_cast<std::uint8_t *>(kva + ptoa(i)), index);
    }
}

/*
 * Writing pages out must not take memory that only comes from writing pages out: one buffer is
 * always kept for the page daemon.
 */
static constinit buf *volatile reserved_buffer = nullptr;

void swap_reserve_buffer(bool wait)
{
    if (reserved_buffer)
        return;
    buf *fresh = getiobuf(swapdev_vp, wait);
    if (fresh && atomic_cas_ptr(&reserved_buffer, nullptr, fresh))
        putiobuf(fresh);
}

static buf *get_buffer(bool wait)
{
    swap_reserve_buffer(false);
    if (buf *bp = getiobuf(swapdev_vp, wait))
        return bp;
    return static_cast<buf *>(atomic_swap_ptr(&reserved_buffer, nullptr));
}

static int uvm_swap_io(vm_page **pps, int startslot, int npages, unsigned flags)
{
    const bool write = !(flags & B_READ), async = flags & B_ASYNC;
    const bool pagedaemon = curlwp == uvm.pagedaemon_lwp;
    const bool encrypt = write && uvm_swap_encrypt;

    KASSERT_TEXT(!pagedaemon || (write && async),
                 "curlwp != uvm.pagedaemon_lwp || (write && async)");
    buf *bp = get_buffer(!pagedaemon);
    if (!bp) {
        uvm_aio_aiodone_pages(pps, npages, true, ENOMEM);
        return ENOMEM;
    }
    const vaddr_t kva =
        uvm_pagermapin(pps, npages, PAGERMAP_WAITOK | (!write || encrypt ? int{PAGERMAP_READ} : 0));
    if (write)
        protect_pages(startslot, kva, npages, encrypt);

    buf_set_flags(bp, BC_BUSY | BC_NOCACHE);
    bp->b_flags = flags;
    bp->b_data = reinterpret_cast<void *>(kva);
    bp->b_blkno = daddr_t{startslot} * PAGE_BLOCKS;
    bp->b_bufsize = bp->b_bcount = bp->b_resid = int(ptoa(npages));
    if (write) {
        mutex_guard guard(*swapdev_vp->v_interlock);
        swapdev_vp->v_numoutput++;
    }
    /* On a slow disk the page daemon writes for half a minute, and all others want to read. */
    bp->b_iopri = async ? BPRIO_TIMELIMITED : BPRIO_TIMECRITICAL;
    bp->b_iodone = async ? uvm_aio_aiodone : nullptr;
    VOP_STRATEGY(swapdev_vp, bp);
    if (async)
        return 0;
    const int error = biowait(bp);
    if (!write && error == 0)
        uvm_swap_undo_encryption(startslot, kva, npages);
    uvm_pagermapout(kva, npages);
    putiobuf(bp);
    return error;
}

int uvm_swap_put(int startslot, vm_page **pps, int npages, int flags)
{
    return uvm_swap_io(pps, startslot, npages, flags & PGO_SYNCIO ? 0 : unsigned{B_ASYNC});
}

int uvm_swap_get(vm_page *pg, int slot, int flags)
{
    uvmexp_add(&uvmexp.nswget, 1);
    KASSERT(flags & PGO_SYNCIO);
    if (slot == SWSLOT_BAD)
        return EIO;
    const int error = uvm_swap_io(&pg, slot, 1, B_READ);
    if (error)
        return EIO; /* whatever the disk says, the page is lost */
    KASSERT(uvmexp.swpgonly > 0);
    uvmexp_add(&uvmexp.swpgonly, -1);
    return 0;
}

/* The drum as a device: only the kernel itself opens it. */
static int swopen(dev_t, int, int, lwp *)
{
    static constinit bool opened = false;
    if (opened)
        return ENODEV;
    opened = true;
    return 0;
}

/* Null: none, or not for all of it. */
static swapdev *device_of_transfer(const buf *bp)
{
    const daddr_t last = (bp->b_blkno + (bp->b_bcount - 1) / DEV_BSIZE) / PAGE_BLOCKS;

    mutex_guard guard(uvm_swap_data_lock);
    swapdev *device = swapdrum_getsdp(bp->b_blkno / PAGE_BLOCKS);
    return device && last < device->swd_drumoffset + device->swd_drumsize ? device : nullptr;
}

/* From here on the transfer is one of the disk's. */
static void redirect_to_disk(buf *bp, vnode *vp)
{
    if (!(bp->b_flags & B_READ)) {
        {
            mutex_guard guard(*bp->b_objlock);
            vwakeup(bp);
        }
        mutex_guard guard(*vp->v_interlock);
        vp->v_numoutput++;
    }
    bp->b_vp = vp;
    bp->b_objlock = vp->v_interlock;
}

static void swstrategy(buf *bp)
{
    swapdev *device = device_of_transfer(bp);
    if (!device) {
        bp->b_error = EINVAL;
        bp->b_resid = bp->b_bcount;
        biodone(bp);
        return;
    }
    const daddr_t block = bp->b_blkno - daddr_t{device->swd_drumoffset} * PAGE_BLOCKS;
    switch (device->swd_vp->v_type) {
    case VBLK:
        redirect_to_disk(bp, device->swd_vp);
        bp->b_blkno = block;
        bp->b_dev = device->swd_dev;
        VOP_STRATEGY(bp->b_vp, bp);
        return;
    case VREG:
        sw_reg_strategy(device, bp, block);
        return;
    default:
        panic("%s: vnode type 0x%x", "swstrategy", unsigned(device->swd_vp->v_type));
    }
}

static int swread(dev_t dev, uio *uio, int)
{
    return physio(swstrategy, nullptr, dev, B_READ, minphys, uio);
}

static int swwrite(dev_t dev, uio *uio, int)
{
    return physio(swstrategy, nullptr, dev, 0, minphys, uio);
}

constinit const bdevsw swap_bdevsw = {
    .d_open = swopen,
    .d_close = no_entry,
    .d_strategy = swstrategy,
    .d_ioctl = no_entry,
    .d_dump = no_entry,
    .d_discard = no_entry,
    .d_flag = D_OTHER | D_MPSAFE,
};

/* It is memory that has no room in memory. */
static int open_swapped(dev_t, int flags, int, lwp *l)
{
    return flags & FWRITE ? kauth_authorize_machdep(cred_of(l), KAUTH_MACHDEP_DEVMEM) : 0;
}

constinit const cdevsw swap_cdevsw = {
    .d_open = open_swapped,
    .d_close = null_entry,
    .d_read = swread,
    .d_write = swwrite,
    .d_ioctl = no_entry,
    .d_stop = nostop,
    .d_poll = seltrue,
    .d_mmap = nommap,
    .d_kqfilter = seltrue_kqfilter,
    .d_discard = no_entry,
    .d_flag = D_OTHER | D_MPSAFE,
};
