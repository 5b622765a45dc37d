/*
 * Checks anonymous objects from the slot tables up to reads through the buffer cache. The first
 * tests set made-up slots directly and compare the answers with what they expect, for sizes on
 * both sides of the change from array to hash table. The others go through the pager's get and
 * put: write_pages() fetches pages and marks them, put() gives them up, and uo_npages tells what
 * is left. Tests with a second thread share the object through `awaited`, which has to be set
 * before the thread starts.
 */
#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "machine/pmap_md.h"
#include "uvm/amap/anon.h"
#include "uvm/map/map.h"
#include "uvm/object/aobj.h"
#include "uvm/object/aobj_impl.h"
#include "uvm/page/page.h"
#include "uvm/pager/ubc.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uio.h"

/* Small objects keep their slots in an array, larger ones in a hash table. */
KTEST(every_page_has_its_swap_slot)
{
    static constexpr int MAXIMUM = 600;
    // 64 pages are the most that an array takes, and 65 the fewest that need the hash table.
    static constexpr int sizes[] = {1, 64, 65, MAXIMUM};
    // What the object should hold. The clearing pass below leaves it all zero for the next size.
    static constinit int slots[MAXIMUM] = {};

    for (int size : sizes) {
        uvm_object *uobj = uao_create(ptoa(size), 0);
        rw_enter(uobj->vmobjlock, RW_WRITER);
        for (int step = 0; step < 3000; step++) {
            int page = int(ktest_random() % size);
            // Half of the steps or slightly more clear the entry, so that clusters come and go all
            // the time.
            int slot = ktest_random() % 2 ? int(ktest_random() % 1000) : 0;
            KREQUIRE(uao_set_swslot(uobj, page, slot) == slots[page]);
            slots[page] = slot;
            page = int(ktest_random() % size);
            KREQUIRE(uao_find_swslot(uobj, page) == slots[page]);
        }
        // The slots were never allocated from swap, so none may be left when the object is
        // detached.
        for (int page = 0; page < size; page++) {
            KCHECK_EQ(uao_set_swslot(uobj, page, 0), slots[page]);
            slots[page] = 0;
        }
        // Each cluster has to go with its last slot, so a bucket that still has one shows a wrong
        // count.
        if (size > int(UAO_ARRAY_MAX)) {
            const aobj *ao = uao_of(uobj);
            for (unsigned long i = 0; i <= ao->u_slothashmask; i++)
                KCHECK(ao->u_slothash[i].empty());
        }
        rw_exit(uobj->vmobjlock);
        uao_detach(uobj);
    }
}

/* Slots that cannot be read: any others would have to be given back to swap. */
KTEST(a_range_forgets_its_swap_slots)
{
    static constexpr int sizes[] = {40, 600};

    for (int size : sizes) {
        uvm_object *uobj = uao_create(ptoa(size), 0);
        rw_enter(uobj->vmobjlock, RW_WRITER);
        for (int round = 0; round < 30; round++) {
            const int first = int(ktest_random() % size);
            // At least one page and never past the end: with 600 pages and a first of 590, the end
            // lies in 591 to 600.
            const int end = first + 1 + int(ktest_random() % (size - first));
            // Fills the gap that the round before has left.
            for (int page = 0; page < size; page++)
                uao_set_swslot(uobj, page, SWSLOT_BAD);
            // An end of 0 has to mean the same as the object's size, so that way is tried whenever
            // the range reaches it.
            uao_dropswap_range(uobj, first, end == size ? 0 : end);
            for (int page = 0; page < size; page++)
                KREQUIRE(uao_find_swslot(uobj, page) ==
                         (page >= first && page < end ? 0 : SWSLOT_BAD));
        }
        rw_exit(uobj->vmobjlock);
        uao_detach(uobj);
    }
}

/* Fetch pages, which must be zeroes, and write to them. */
static void write_pages(uvm_object *uobj, int first, int count)
{
    // The array limits the count to 8.
    vm_page *pages[8] = {};

    rw_enter(uobj->vmobjlock, RW_WRITER);
    KREQUIRE(uobj->pgops->pgo_get(uobj, voff_t(ptoa(first)), pages, &count, 0,
                                  VM_PROT_READ | VM_PROT_WRITE, 0, PGO_SYNCIO) == 0);
    // The get has given up the lock, but the pages are busy and so stay ours until they are
    // released below.
    rw_enter(uobj->vmobjlock, RW_WRITER);
    for (int i = 0; i < count; i++) {
        auto *data =
            reinterpret_cast<unsigned char *>(pmap_md_pool_phystov(uvm_vm_page_to_phys(pages[i])));
        KCHECK_EQ(data[PAGE_SIZE - 1], 0);
        // The mark makes the check above fail if a page given up earlier comes back with its old
        // contents.
        data[PAGE_SIZE - 1] = 1;
        with_page_locked(pages[i], uvm_pageactivate);
    }
    uvm_page_unbusy(pages, count);
    rw_exit(uobj->vmobjlock);
}

// The lock is taken here and given up by the pager, so callers must not hold it.
static int put(uvm_object *uobj, int first, int end, int flags)
{
    rw_enter(uobj->vmobjlock, RW_WRITER);
    return uobj->pgops->pgo_put(uobj, voff_t(ptoa(first)), voff_t(ptoa(end)), flags);
}

KTEST(pages_come_as_zeroes_and_stay)
{
    uvm_object *uobj = uao_create(100 * PAGE_SIZE - 5, 0);

    write_pages(uobj, 10, 4);
    write_pages(uobj, 20, 1);
    KCHECK_EQ(uobj->uo_npages, 5);

    /* What is resident, without the one that the caller has no use for. */
    vm_page *pages[8] = {nullptr, nullptr, PGO_DONTCARE};
    int count = 8;
    rw_enter(uobj->vmobjlock, RW_READER);
    // The window covers pages 9 to 16, and 10 to 13 are resident. Entry 5, the one that must be
    // there, is page 14, hence EBUSY. Entry 2, page 11, is not wanted, which leaves 10, 12 and 13:
    // three.
    KCHECK_EQ(
        uobj->pgops->pgo_get(uobj, voff_t(ptoa(9)), pages, &count, 5, VM_PROT_READ, 0, PGO_LOCKED),
        EBUSY);
    KCHECK_EQ(count, 3);
    KCHECK(!pages[0] && pages[1] && pages[2] == PGO_DONTCARE && pages[3] && pages[4] && !pages[5]);
    // With PGO_LOCKED the get keeps the lock.
    rw_exit(uobj->vmobjlock);

    /* Given up, but not while others have the object too. */
    uao_reference(uobj);
    KCHECK_EQ(put(uobj, 0, 12, PGO_FREE), 0);
    KCHECK_EQ(uobj->uo_npages, 5);
    uao_detach(uobj);
    // Now the only reference: pages 10 and 11 go, while 12, 13 and 20 stay.
    KCHECK_EQ(put(uobj, 0, 12, PGO_FREE), 0);
    KCHECK_EQ(uobj->uo_npages, 3);
    write_pages(uobj, 11, 1); /* as zeroes again */
    // Takes page 20 of the four there are now; the range may end far behind the object's 100
    // pages.
    KCHECK_EQ(put(uobj, 20, 1000, PGO_FREE), 0);
    KCHECK_EQ(uobj->uo_npages, 3);

    // Page 12, found by the get above and resident ever since.
    vm_page *left = pages[3];
    KCHECK(!(left->flags & PG_FREE));
    uao_detach(uobj);
    KCHECK(left->flags & PG_FREE);
}

static uvm_object *awaited;

static void fetch_pages(void *)
{
    vm_page *pages[3] = {};
    int count = 3;

    rw_enter(awaited->vmobjlock, RW_WRITER);
    KCHECK_EQ(awaited->pgops->pgo_get(awaited, 0, pages, &count, 0, VM_PROT_READ, 0, PGO_SYNCIO),
              0);
    rw_enter(awaited->vmobjlock, RW_WRITER);
    // All three have to come, in order and busy, although the thread slept at the middle one.
    for (int i = 0; i < 3; i++)
        KCHECK(pages[i]->offset == voff_t(ptoa(i)) && (pages[i]->flags & PG_BUSY));
    uvm_page_unbusy(pages, 3);
    rw_exit(awaited->vmobjlock);
    kthread_exit(0);
}

static void give_up_pages(void *)
{
    KCHECK_EQ(put(awaited, 0, 3, PGO_FREE), 0);
    kthread_exit(0);
}

KTEST(a_busy_page_is_waited_for)
{
    static constexpr struct {
        void (*work)(void *);
        int pages_left;
    } cases[] = {{fetch_pages, 3}, {give_up_pages, 0}};

    for (const auto &each : cases) {
        awaited = uao_create(3 * PAGE_SIZE, 0);
        write_pages(awaited, 0, 3);
        rw_enter(awaited->vmobjlock, RW_WRITER);
        vm_page *pg = uvm_pagelookup(awaited, PAGE_SIZE);
        // Stands in for somebody at work on the middle page, with one page before it and one
        // behind.
        pg->flags |= PG_BUSY;
        rw_exit(awaited->vmobjlock);

        test_threads threads;
        // Releasing the page only after the thread sleeps on it makes sure that the waiting is
        // really tried.
        KCHECK(wait_until_asleep_on(threads.start(each.work, nullptr), pg));
        rw_enter(awaited->vmobjlock, RW_WRITER);
        uvm_page_unbusy(&pg, 1);
        rw_exit(awaited->vmobjlock);
        // The thread still uses the object until it ends, so it is counted and detached only
        // afterwards.
        threads.join();
        KCHECK_EQ(awaited->uo_npages, each.pages_left);
        uao_detach(awaited);
    }
}

static void take_pages(void *)
{
    // Leaves out page 3, so the other side has at least one page to give up itself.
    uao_forget_range(awaited, 0, voff_t(ptoa(3)));
    kthread_exit(0);
}

/* As the page daemon may, while whoever gives up many pages lets others run. */
KTEST(others_take_pages_that_are_being_given_up)
{
    static constexpr void (*ways[])(uvm_object *) = {
        [](uvm_object *uobj) {
            // Whoever takes which page, none may be left or counted twice.
            KCHECK_EQ(put(uobj, 0, 4, PGO_FREE), 0);
            KCHECK_EQ(uobj->uo_npages, 0);
            uao_detach(uobj);
        },
        uao_detach,
    };

    for (const auto give_up : ways) {
        awaited = uao_create(4 * PAGE_SIZE, 0);
        write_pages(awaited, 0, 4);
        test_threads threads;
        threads.start(take_pages, nullptr);
        give_up(awaited);
    }
}

/* Who reads in windows asks for more than there is. */
KTEST(an_object_has_no_pages_behind_its_end)
{
    // One size with an array of slots and one with a hash table.
    for (const unsigned npages : {1, 65}) {
        uvm_object *uobj = uao_create(ptoa(npages), 0);
        char last = 1;
        // One byte, the very last of the object. It starts as 1 above, so a 0 must have been read.
        buffer_uio uio(UIO_READ, &last, 1, off_t(ptoa(npages)) - 1);
        KCHECK_EQ(ubc_uiomove(uobj, &uio, 1, UVM_ADVICE_NORMAL, UBC_READ), 0);
        KCHECK_EQ(last, 0);
        // Only the page that was read may exist, whatever else the window covers.
        KCHECK_EQ(uobj->uo_npages, 1);
        uao_detach(uobj);
    }
}
