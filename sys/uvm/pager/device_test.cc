/*
 * Checks how the memory of a character device gets into programs, with a driver made for the
 * purpose. While a memory_device lives, its pages stand in `memory`, and map_memory() answers for
 * them by frame number. The array is shared, so there can be only one such device at a time. What
 * udv_attach() returns is a reference, which goes back through pgo_detach() or with the mapping
 * that took it over, and that has to happen before the device goes. The last two tests do so from
 * several threads, to meet the moment at which the last reference goes.
 */
#include "abi/errno.h"
#include "abi/fcntl.h"
#include "abi/mman.h"
#include "dev/switch/devsw.h"
#include "io/descriptor/file.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "kern/test/user_memory.h"
#include "uvm/glue.h"
#include "uvm/page/page.h"
#include "uvm/pager/device.h"
#include "vfs/file/vnops.h"
#include "vfs/vnode/vnode.h"

static constexpr int PAGES = 6;     /* of the device; the last one cannot be written */
static constexpr int DATA_PAGE = 4; /* that cannot be executed */
static constexpr vaddr_t BASE = 0x400000;

static constinit vm_page *memory[PAGES] = {};

static std::int64_t map_memory(dev_t, off_t offset, int protection)
{
    // Unsigned, so that a negative offset becomes a huge page number and the one comparison with
    // PAGES refuses it too.
    const auto page = std::uint64_t(offset) >> PAGE_SHIFT;

    if (page >= PAGES || (page == PAGES - 1 && (protection & VM_PROT_WRITE)) ||
        (page == DATA_PAGE && (protection & VM_PROT_EXECUTE)))
        return -1;
    // A frame number and not an address: -1 is what says no.
    return std::int64_t(atop(uvm_vm_page_to_phys(memory[page])));
}

namespace
{

/* A device whose memory are some free pages. */
class memory_device
{
public:
    memory_device()
    {
        int bmajor = -1, cmajor = -1;
        for (vm_page *&pg : memory)
            pg = uvm_pagealloc(nullptr, 0, nullptr, PGA_ZERO);
        // Majors of -1 ask for free ones. The one chosen comes back in `cmajor`, so `dev` can be
        // made only after this.
        const int error = devsw_attach("testmem", nullptr, &bmajor, &driver_, &cmajor);
        KASSERT(error == 0);
        dev = makedev(cmajor, 0);
    }
    ~memory_device()
    {
        // The driver goes first, so that nobody can ask map_memory() for pages that are free
        // already.
        devsw_detach(nullptr, &driver_);
        for (vm_page *pg : memory)
            uvm_pagefree(pg);
    }

    dev_t dev;

private:
    static constexpr cdevsw driver_ = {
        .d_open = null_entry,
        .d_close = null_entry,
        .d_read = no_entry,
        .d_write = no_entry,
        .d_ioctl = no_entry,
        .d_stop = nostop,
        .d_poll = seltrue,
        .d_mmap = map_memory,
        .d_kqfilter = seltrue_kqfilter,
        .d_discard = no_entry,
        .d_flag = D_OTHER | D_MPSAFE,
    };
};

} // namespace

// `va` is this function's own copy: uvm_map() wants an address to write to, though UVM_FLAG_FIXED
// leaves it no choice of place.
static int map_device(vmspace *vm, uvm_object *uobj, voff_t offset, vaddr_t va, uvm_flag_t flags)
{
    return uvm_map(&vm->vm_map_, &va, 2 * PAGE_SIZE, uobj, offset, 0,
                   UVM_MAPFLAG(VM_PROT_READ | VM_PROT_WRITE, VM_PROT_ALL, UVM_INHERIT_SHARE,
                               UVM_ADVICE_RANDOM, UVM_FLAG_FIXED | flags));
}

KTEST(programs_see_the_memory_of_a_device)
{
    memory_device device;
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vmspace *vm = uvmspace_alloc(PAGE_SIZE, VM_MAXUSER_ADDRESS, false);
    vm_map *map = &vm->vm_map_;

    // There is one object for the device, not one for each range: both calls return the same, with
    // a reference each. The mappings take these over, so uvmspace_free() gives them back and the
    // test detaches nothing.
    uvm_object *first = udv_attach(device.dev, rw, PAGE_SIZE, 2 * PAGE_SIZE);
    uvm_object *second = udv_attach(device.dev, rw, 0, 2 * PAGE_SIZE);
    KREQUIRE(first && first == second);
    KCHECK_EQ(map_device(vm, first, PAGE_SIZE, BASE, 0), 0);
    KCHECK_EQ(map_device(vm, second, 0, BASE + 4 * PAGE_SIZE, UVM_FLAG_COW), 0);

    KCHECK(user_store(vm, BASE + PAGE_SIZE + 7, 'x')); /* the device's page 2 */
    // Read at the kernel's own address of the page, which shows that the store reached the
    // device's memory and not a copy. The mapping begins at device page 1, so its second page is
    // `memory[2]`.
    const auto *page =
        reinterpret_cast<char *>(pmap_md_pool_phystov(uvm_vm_page_to_phys(memory[2])));
    KCHECK_EQ(page[7], 'x');
    // A copy-on-write mapping of a device can be made, but a fault in it fails, even one that only
    // reads.
    KCHECK_EQ(uvm_fault_internal(map, BASE + 4 * PAGE_SIZE, VM_PROT_READ, 0), EIO);

    // Wired, and then unwired with `true`: both have to work for memory that the object keeps no
    // pages of.
    KCHECK_EQ(uvm_map_pageable(map, BASE, BASE + 2 * PAGE_SIZE, false, 0), 0);
    KCHECK_EQ(uvm_map_pageable(map, BASE, BASE + 2 * PAGE_SIZE, true, 0), 0);
    KCHECK_EQ(uvm_map_willneed(map, BASE, BASE + 2 * PAGE_SIZE), 0);

    /* There is nobody to hold these pages for a transfer. */
    auto *buffer = reinterpret_cast<void *>(BASE);
    KREQUIRE(uvm_vslock(vm, buffer, PAGE_SIZE, rw) == 0);
    KCHECK(!uvm_vslock_kenter(vm, buffer, PAGE_SIZE, 0));
    uvm_vsunlock(vm, buffer, PAGE_SIZE);
    uvmspace_free(vm);
}

KTEST(a_device_refuses_what_it_does_not_have)
{
    memory_device device;
    // The range is checked page by page with the protection asked for. Writing to all 6 pages
    // fails because of page 5, while the first 5 are granted. The last case is about overflow:
    // with pages of 4 KB its end would be 0x8000000000000000, one more than a signed offset can
    // hold.
    static constexpr struct {
        vm_prot_t prot;
        voff_t offset;
        vsize_t size;
        bool good;
    } cases[] = {
        {VM_PROT_READ, 0, PAGES * PAGE_SIZE, true},
        {VM_PROT_READ, 0, (PAGES + 1) * PAGE_SIZE, false},
        {VM_PROT_READ | VM_PROT_WRITE, 0, PAGES * PAGE_SIZE, false},
        {VM_PROT_READ | VM_PROT_WRITE, 0, (PAGES - 1) * PAGE_SIZE, true},
        {VM_PROT_READ, -voff_t{PAGE_SIZE}, PAGE_SIZE, false},
        {VM_PROT_READ, 0x7fffffffffffe000, 2 * PAGE_SIZE, false},
    };

    for (const auto &each : cases) {
        uvm_object *uobj = udv_attach(device.dev, each.prot, each.offset, each.size);
        KCHECK_EQ(uobj != nullptr, each.good);
        if (uobj)
            uobj->pgops->pgo_detach(uobj);
    }
    KCHECK_EQ(udv_attach(makedev(4000, 0), VM_PROT_READ, 0, PAGE_SIZE), nullptr);
}

/* Where the device allows less than the file, neither is exceeded. */
KTEST(a_mapping_has_what_both_file_and_device_allow)
{
    memory_device device;
    vnode *vp;
    KREQUIRE(cdevvp(device.dev, &vp) == 0);
    // Without FWRITE the file rules out writing, and the device rules out executing page 4. Only
    // reading is left for `maxprot`.
    file opened = {.f_data = vp, .f_flag = FREAD};
    off_t offset = DATA_PAGE * PAGE_SIZE;
    int flags = MAP_SHARED, advice, maxprot;
    uvm_object *uobj;
    KREQUIRE(vn_mmap(&opened, &offset, PAGE_SIZE, VM_PROT_READ, &flags, &advice, &uobj, &maxprot) ==
             0);
    KCHECK_EQ(maxprot, VM_PROT_READ);
    uobj->pgops->pgo_detach(uobj);
    vrele(vp);
}

/* A thread has found the object and is about to count itself when the last reference goes. */
KTEST(a_device_that_is_being_taken_is_not_freed)
{
    // Static, because the threads' functions capture nothing and could not reach locals.
    static constinit uvm_object *object = nullptr, *taken = nullptr;
    static constinit dev_t dev = 0;
    memory_device device;

    dev = device.dev;
    object = udv_attach(dev, VM_PROT_READ, 0, PAGE_SIZE);
    krwlock *const lock = object->vmobjlock;
    {
        test_threads threads;
        // With the lock held here, the first thread gets stuck in giving up the only reference,
        // and the second in taking one. The pauses let each come that far, in this order, before
        // rw_exit() lets both go on.
        rw_enter(lock, RW_WRITER);
        threads.start(
            [](void *) {
                object->pgops->pgo_detach(object);
                kthread_exit(0);
            },
            nullptr);
        kpause("test", false, 2, nullptr);
        threads.start(
            [](void *) {
                taken = udv_attach(dev, VM_PROT_READ, 0, PAGE_SIZE);
                kthread_exit(0);
            },
            nullptr);
        kpause("test", false, 2, nullptr);
        rw_exit(lock);
    }
    KREQUIRE(taken != nullptr);
    // One reference, whether the old object was kept or a new one was made: the first thread's is
    // gone and the second's counts.
    KCHECK_EQ(taken->uo_refs, 1);
    taken->pgops->pgo_detach(taken);
}

/* The last one to let go frees the object, while others are about to take it. */
KTEST(devices_come_and_go_under_many_hands)
{
    static constinit dev_t dev = 0;
    memory_device device;
    // Declared after the device, so that it is destroyed before it.
    test_threads threads;

    dev = device.dev;
    for (int i = 0; i < 6; i++)
        threads.start(
            [](void *) {
                for (int round = 0; round < 300; round++) {
                    uvm_object *uobj = udv_attach(dev, VM_PROT_READ, 0, PAGE_SIZE);
                    // The thread's own reference makes it at least 1. Six threads with one each
                    // make it at most 6.
                    KCHECK(uobj && uobj->uo_refs >= 1 && uobj->uo_refs <= 6);
                    // Holding on for a while only now and then lets references overlap in some
                    // rounds and the count fall to nothing in others.
                    if (ktest_random() % 2)
                        yield();
                    uobj->pgops->pgo_detach(uobj);
                }
                kthread_exit(0);
            },
            nullptr);
}
