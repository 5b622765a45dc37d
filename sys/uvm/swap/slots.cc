/* Slots: which device has them, and which are free. */
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "lib/container/blist.h"
#include "uvm/amap/anon.h"
#include "uvm/pager/swap.h"
#include "uvm/swap/device.h"
#include "uvm/uvm.h"
#include "vfs/vnode/vnode.h"

/* Of all that is used, so many percent may hold the only copy of a page. */
static constexpr unsigned uvm_swapisfull_factor = 99;
// With single pages, the 256th loss leaves a device open and the 257th closes it.
static constexpr int MOST_BAD = 256; /* pages */

constinit decltype(swap_priority) swap_priority;
constinit kmutex uvm_swap_data_lock = {};

// A device covers the slots from swd_drumoffset up to, but not including, swd_drumoffset +
// swd_drumsize: offset 1025 and size 1024 mean 1025 to 2048. While it is SWD_FAKE its offset does
// not count yet.
swapdev *swapdrum_getsdp(daddr_t slot)
{
    KASSERT(mutex_owned(&uvm_swap_data_lock));
    for (swapprio &priority : swap_priority)
        for (swapdev &device : priority.sp_swapdev)
            if (!(device.swd_flags & SWD_FAKE) && slot >= device.swd_drumoffset &&
                slot < device.swd_drumoffset + device.swd_drumsize)
                return &device;
    return nullptr;
}

/* Where a priority belongs: the last record before it, if there is one. */
static swapprio *record_before(int priority) REQUIRES(uvm_swap_data_lock)
{
    swapprio *before = nullptr;
    for (swapprio &each : swap_priority) {
        // Equality stops the walk too, so a record that has this priority already comes right
        // after the result.
        if (each.sp_priority >= priority)
            break;
        before = &each;
    }
    return before;
}

// Takes over the fresh record either way: it is linked in, or deleted when the priority has one.
// With records 0 and 5, priority 3 goes between them. The device joins the end of its queue.
void swaplist_insert(swapdev *device, int priority, swapprio *fresh)
{
    KASSERT(mutex_owned(&uvm_swap_data_lock));
    swapprio *before = record_before(priority);
    swapprio *record = before ? swap_priority.next(before) : swap_priority.first();

    if (record && record->sp_priority == priority) {
        kmem_delete(fresh);
    } else {
        record = fresh;
        record->sp_priority = priority;
        if (before)
            swap_priority.insert_after(before, record);
        else
            swap_priority.push_front(record);
    }
    device->swd_priority = priority;
    record->sp_swapdev.push_back(device);
    uvmexp.nswapdev++;
}

// The record is found by swd_priority, which must be as swaplist_insert left it. An emptied record
// stays until swaplist_trim.
void swaplist_remove(swapdev *device)
{
    for (swapprio &priority : swap_priority)
        if (priority.sp_priority == device->swd_priority)
            priority.sp_swapdev.remove(device);
    uvmexp.nswapdev--;
}

swapdev *swaplist_find(const vnode *vp, bool remove)
{
    KASSERT(mutex_owned(&uvm_swap_data_lock));
    for (swapprio &priority : swap_priority) {
        for (swapdev &device : priority.sp_swapdev) {
            if (device.swd_vp != vp)
                continue;
            if (remove)
                swaplist_remove(&device);
            return &device;
        }
    }
    return nullptr;
}

void swaplist_trim()
{
    for (swapprio &priority : swap_priority) {
        if (!priority.sp_swapdev.empty())
            continue;
        swap_priority.remove(&priority);
        kmem_delete(&priority);
    }
}

/* Devices of one priority take turns. */
static int take_slots(int nslots) REQUIRES(uvm_swap_data_lock)
{
    for (swapprio &priority : swap_priority) {
        for (swapdev &device : priority.sp_swapdev) {
            if (!(device.swd_flags & SWD_ENABLED) ||
                device.swd_npginuse + nslots > device.swd_npages)
                continue;
            // Enough free slots may still not lie together; then the next device is asked.
            const std::uint32_t index = blist_alloc(device.swd_blist, std::uint32_t(nslots));
            if (index == BLIST_NONE)
                continue;
            KASSERT(index < std::uint32_t(device.swd_drumsize));
            // The device goes to the end, so the next request begins with its equals. The return
            // below keeps the loop from walking on over the changed queue.
            priority.sp_swapdev.remove(&device);
            priority.sp_swapdev.push_back(&device);
            device.swd_npginuse += nslots;
            uvmexp.swpginuse += nslots;
            return device.swd_drumoffset + int(index);
        }
    }
    return 0;
}

// Zero means that there are no slots. With less_ok the caller must look at nslots again: 40
// becomes 32 where BLIST_MAX_ALLOC is 32, and 1 if no such run is free.
int uvm_swap_alloc(int *nslots, bool less_ok)
{
    constexpr int MOST = BLIST_MAX_ALLOC;

    if (uvmexp.nswapdev < 1)
        return 0;
    if (*nslots > MOST) {
        if (!less_ok)
            return 0;
        *nslots = MOST;
    }
    mutex_guard guard(uvm_swap_data_lock);
    int slot = take_slots(*nslots);
    if (slot == 0 && *nslots > 1 && less_ok) {
        *nslots = 1;
        slot = take_slots(1);
    }
    return slot;
}

// Only the first slot is looked up, so the whole run must lie on one device. SWD_ENABLED does not
// matter: a device that is being emptied takes its slots back.
void uvm_swap_free(int startslot, int nslots)
{
    if (startslot == SWSLOT_BAD)
        return;
    mutex_guard guard(uvm_swap_data_lock);
    swapdev *device = swapdrum_getsdp(startslot);
    KASSERT(uvmexp.nswapdev >= 1);
    KASSERT(device != NULL);
    KASSERT(device->swd_npginuse >= nslots);
    blist_free(device->swd_blist, std::uint32_t(startslot - device->swd_drumoffset),
               std::uint32_t(nslots));
    device->swd_npginuse -= nslots;
    uvmexp.swpginuse -= nslots;
}

// swpgavail changes only together with the flag, so a repeated call counts nothing twice.
void swap_enable(swapdev *device, bool enable)
{
    const int pages = device->swd_npages;

    if (enable == bool(device->swd_flags & SWD_ENABLED))
        return;
    device->swd_flags ^= SWD_ENABLED;
    uvmexp.swpgavail += enable ? pages : -pages;
}

// The slots stay taken in the blist and in swd_npginuse, which keeps them from being given out
// again.
void uvm_swap_markbad(int startslot, int nslots)
{
    mutex_guard guard(uvm_swap_data_lock);
    swapdev *device = swapdrum_getsdp(startslot);
    KASSERT(device != NULL);
    KASSERT(uvmexp.swpgonly >= nslots);
    uvmexp_add(&uvmexp.swpgonly, -nslots);
    device->swd_npgbad += nslots;
    /* Was it pulled out, or is it broken? Each try takes as long as a page that gets there. */
    if (vn_is_revoked(device->swd_vp) || device->swd_npgbad > MOST_BAD)
        swap_enable(device, false);
}

// Of 1000 available slots, 990 used ones make swap full, as 99000 / 99 = 1000; 989 give 998 and do
// not. With all devices disabled swpgavail is 0, and the answer is yes.
bool uvm_swapisfull()
{
    if (uvmexp.swpages == 0)
        return true;
    mutex_guard guard(uvm_swap_data_lock);
    KASSERT(uvmexp.swpgonly <= uvmexp.swpages);
    return std::uint64_t(uvmexp.swpgonly) * 100 / uvm_swapisfull_factor >=
           std::uint64_t(uvmexp.swpgavail);
}
