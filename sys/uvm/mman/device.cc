/*
 * Devices in memory. A device's object has no pages: a fault asks the driver which physical page
 * stands at an offset, and enters that.
 *
 * There is one object for each device number, on `udv_list` from the first mapping to the last.
 * Whoever attaches to it finds it without its lock, so UDV_HELD keeps it until it has been counted.
 * Lock order: an object's lock, `udv_lock`.
 */
#include "uvm/pager/device.h"
#include "abi/errno.h"
#include "dev/switch/devsw.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "uvm/fault/fault.h"
#include "uvm/map/map.h"
#include "uvm/pmap/pmap.h"
#include <limits>

enum : int {
    UDV_HELD = 0x1,
    UDV_WANTED = 0x2, /* somebody sleeps until it is held no more */
};

static constinit kmutex udv_lock = {};

struct udv {
    uvm_object udv_uobj; /* first: a record is found from it */
    int udv_flags GUARDED_BY(udv_lock);
    dev_t udv_dev;
    list_link<udv> udv_link;
};

static constinit list<udv, &udv::udv_link> udv_list GUARDED_BY(udv_lock);

static void udv_init()
{
    mutex_init(&udv_lock, MUTEX_DEFAULT, IPL_NONE);
}

static const cdevsw *mappable_device(dev_t dev)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    return sw && sw->d_mmap && sw->d_mmap != nommap ? sw : nullptr;
}

/* Does the driver agree to every page? */
static bool may_map(dev_t dev, vm_prot_t prot, voff_t offset, vsize_t size)
{
    constexpr voff_t LAST = std::numeric_limits<voff_t>::max();
    const cdevsw *sw = mappable_device(dev);
    if (!sw)
        return false;
    const bool any_offset = sw->d_flag & D_NEGOFFSAFE;
    if (!any_offset && (offset < 0 || offset > LAST - voff_t(size)))
        return false;

    KASSERTMSG_TEXT((offset & voff_t{PAGE_MASK}) == 0, "(off % PAGE_SIZE) == 0", "off=%jd",
                    std::intmax_t(offset));
    KASSERTMSG(size >= PAGE_SIZE, "size=%u", unsigned(size));
    for (vsize_t at = 0; at < size; at += PAGE_SIZE) {
        const auto there = voff_t(std::uint64_t(offset) + at);
        if (cdev_mmap(dev, there, prot) == -1 || killed_at_preempt_point())
            return false;
    }
    return true;
}

static udv *find_device(dev_t dev) REQUIRES(udv_lock)
{
    for (udv &each : udv_list)
        if (each.udv_dev == dev)
            return &each;
    return nullptr;
}

static void wait_for_holder(udv *device, const char *wmesg) RELEASES(udv_lock)
{
    device->udv_flags |= UDV_WANTED;
    mtsleep_unlock(device, PVM, wmesg, 0, &udv_lock);
}

static void udv_reference(uvm_object *uobj)
{
    rw_write_guard guard(*uobj->vmobjlock);
    uobj->uo_refs++;
}

/* Null: look again. */
static uvm_object *attach_found(udv *device) RELEASES(udv_lock)
{
    if (device->udv_flags & UDV_HELD) {
        wait_for_holder(device, "udv_attach");
        return nullptr;
    }
    device->udv_flags |= UDV_HELD;
    mutex_exit(&udv_lock);
    udv_reference(&device->udv_uobj);

    mutex_guard guard(udv_lock);
    if (device->udv_flags & UDV_WANTED)
        wakeup(device);
    device->udv_flags = 0;
    return &device->udv_uobj;
}

/* Null: somebody else was faster. */
static uvm_object *attach_new(dev_t dev)
{
    auto *device = kmem_new<udv>();
    uvm_obj_init(&device->udv_uobj, &uvm_deviceops, true, 1);
    device->udv_dev = dev;
    {
        mutex_guard guard(udv_lock);
        if (!find_device(dev)) {
            udv_list.push_front(device);
            return &device->udv_uobj;
        }
    }
    uvm_obj_destroy(&device->udv_uobj, true);
    kmem_delete(device);
    return nullptr;
}

uvm_object *udv_attach(dev_t dev, vm_prot_t prot, voff_t offset, vsize_t size)
{
    KASSERT(size > 0);
    if (!may_map(dev, prot, offset, size))
        return nullptr;
    for (;;) {
        uvm_object *uobj;
        mutex_enter(&udv_lock);
        if (udv *device = find_device(dev)) {
            uobj = attach_found(device);
        } else {
            mutex_exit(&udv_lock);
            uobj = attach_new(dev);
        }
        if (uobj)
            return uobj;
    }
}

static void udv_detach(uvm_object *uobj)
{
    auto *device = reinterpret_cast<udv *>(uobj);

    for (;;) {
        rw_enter(uobj->vmobjlock, RW_WRITER);
        if (uobj->uo_refs > 1) {
            uobj->uo_refs--;
            rw_exit(uobj->vmobjlock);
            return;
        }
        mutex_enter(&udv_lock);
        if (!(device->udv_flags & UDV_HELD))
            break;
        rw_exit(uobj->vmobjlock);
        wait_for_holder(device, "udv_detach");
    }
    udv_list.remove(device);
    if (device->udv_flags & UDV_WANTED)
        wakeup(device);
    mutex_exit(&udv_lock);
    rw_exit(uobj->vmobjlock);
    uvm_obj_destroy(uobj, true);
    kmem_delete(device);
}

/* What is locked goes with the record of the fault. */
static int udv_fault(fault_lookup *ufi, vaddr_t va, vm_page **pages, int npages, int center,
                     vm_prot_t access, int flags)
{
    const vm_map_entry *entry = ufi->entry;
    const auto *device = reinterpret_cast<const udv *>(entry->object.uvm_obj);
    pmap *const map = ufi->orig_map->pmap;
    const vm_prot_t prot = entry->protection | VM_PROT_READ;
    const unsigned how =
        PMAP_CANFAIL | unsigned(prot) | (VM_MAPENT_ISWIRED(entry) ? unsigned{PMAP_WIRED} : 0);

    /* Nobody can have a copy of a device. */
    if ((entry->entry_type & UVM_ET_COPYONWRITE) || !cdevsw_lookup(device->udv_dev))
        return EIO;

    int error = 0;
    for (int i = 0; i < npages && error == 0; i++, va += PAGE_SIZE) {
        if ((i != center && !(flags & PGO_EVERYPAGE)) || pages[i] == PGO_DONTCARE)
            continue;
        const std::int64_t frame =
            cdev_mmap(device->udv_dev, entry->offset + voff_t(va - entry->start), access);
        if (frame == -1)
            error = EIO;
        else if (pmap_enter(map, va, ptoa(std::uint64_t(frame)), prot, how) != 0)
            error = ENOMEM;
    }
    pmap_update(map);
    return error;
}

constinit const uvm_pagerops uvm_deviceops = {
    .pgo_init = udv_init,
    .pgo_reference = udv_reference,
    .pgo_detach = udv_detach,
    .pgo_fault = udv_fault,
};
