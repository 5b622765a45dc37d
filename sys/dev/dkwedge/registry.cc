/* Which wedges there are. */
#include "abi/errno.h"
#include "dev/dkwedge/dkwedge.h"
#include "dev/power/pmf.h"
#include "dev/tree/deviter.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/uio.h"
#include "vfs/buffer/bufq.h"
#include "vfs/vnode/vnode.h"

// Keeps the table of wedges and takes them through their lives. dkwedge_add first tries to enlarge
// an existing wedge; otherwise it makes a new one, puts it on the parent's list, where overlaps
// are refused, then in the table, where names are unique and the index becomes the unit, and then
// attaches a device. dkwedge_detach goes the other way: it stops transfers, has the openers
// closed, and then takes the wedge off the list and out of the table before it frees it. The table
// is guarded by dkwedges_lock, each parent's list by that disk's dk_openlock.
static constexpr unsigned REGISTRY_STEP = 16;
// A table smaller than this can take one more step and its size still fits an int, as which
// dkwedge_detach handles units.
static constexpr unsigned MOST_WEDGES = 0x7fffffef;

static constinit dkwedge_softc **dkwedges = nullptr; /* by unit; null where one is free */
static constinit unsigned ndkwedges = 0;
static constinit krwlock dkwedges_lock = {};

using wedge_list = decltype(disk::dk_wedges);

// The lock is free again on return, so it does not keep the wedge. Whoever goes on using the
// pointer needs another hold on it, such as having the device open.
dkwedge_softc *dkwedge_lookup(dev_t dev)
{
    rw_read_guard guard(dkwedges_lock);
    return minor(dev) < ndkwedges ? dkwedges[minor(dev)] : nullptr;
}

std::uint64_t dkwedge_size(dkwedge_softc *sc)
{
    rw_read_guard guard(sc->sc_sizelock);
    return sc->sc_size;
}

void dkwedge_describe(dkwedge_softc *sc, dkwedge_info *info)
{
    *info = {};
    // Needs a wedge that has its device; dkwedge_list therefore describes running ones only.
    strlcpy(info->devname, device_xname(sc->sc_dev), sizeof(info->devname));
    strlcpy(info->wname, sc->sc_wname, sizeof(info->wname));
    strlcpy(info->parent, sc->sc_parent->dk_name, sizeof(info->parent));
    info->offset = sc->sc_offset;
    info->size = dkwedge_size(sc);
    strlcpy(info->ptype, sc->sc_ptype, sizeof(info->ptype));
}

int dkwedge_compute_pdev(const char *name, dev_t *dev, bool block)
{
    char driver[16];
    const int major = block ? devsw_name2blk(name, driver, sizeof(driver))
                            : devsw_name2chr(name, driver, sizeof(driver));
    if (major == -1)
        return ENXIO;
    // The lookup has left the driver's name in the buffer, and the unit follows it: "sd12" gives
    // "sd" and 12. A name without a digit there is refused.
    const char *unit = name + strlen(driver);
    if (*unit < '0' || *unit > '9')
        return ENXIO;
    *dev = MAKEDISKDEV(unsigned(major), int(strtoul(unit, nullptr, 10)), RAW_PART);
    return 0;
}

/* Creating. */

static void dk_set_geometry(dkwedge_softc *sc, const disk *parent) REQUIRES(parent->dk_openlock)
{
    const std::uint64_t size = dkwedge_size(sc);
    disk_geom &dg = sc->sc_dk.dk_geom;
    dg.dg_secperunit = std::int64_t(size);
    dg.dg_secsize = unsigned{DEV_BSIZE} << parent->dk_blkshift;
    dg.dg_nsectors = 32;
    dg.dg_ntracks = 64;
    // The geometry is made up: 32 * 64 = 2048 sectors to a cylinder. A wedge of 10000 sectors gets
    // 4 cylinders, and the 1808 left over show only in dg_secperunit.
    dg.dg_ncylinders = std::uint32_t(size / (32 * 64));
    disk_set_info(sc->sc_dev, &sc->sc_dk, nullptr);
}

/* The wedge itself may have been deleted since. */
static void announce_wedge(const dkwedge_info *info)
{
    aprint_normal("%s at %s: \"%s\", %llu blocks at %lld, type: %s\n", info->devname, info->parent,
                  info->wname, static_cast<unsigned long long>(info->size),
                  static_cast<long long>(info->offset), info->ptype[0] ? info->ptype : "<unknown>");
}

/* Whether bytes of the range have numbers, too. */
static bool range_is_valid(const disk *parent, const dkwedge_info *info)
{
    // The highest sector count whose bytes fit a signed 64-bit number. For sectors of 512 bytes
    // the shift is 9 and the result 2^54 - 1.
    const std::uint64_t most = std::uint64_t{INT64_MAX} >> (parent->dk_blkshift + 9);
    // The order matters: a negative offset is out before it is made unsigned, and one beyond the
    // limit before it is subtracted. Comparing with the difference avoids a sum that could wrap.
    return info->offset >= 0 && info->size > 0 && std::uint64_t(info->offset) <= most &&
           info->size <= most - std::uint64_t(info->offset);
}

/* The first wedge of the disk, but for one, that has a sector of the range; or null. */
static dkwedge_softc *find_overlap(const disk *parent, const dkwedge_info *info,
                                   const dkwedge_softc *except) REQUIRES(parent->dk_openlock)
{
    const auto first = std::uint64_t(info->offset);
    for (dkwedge_softc &sc : parent->dk_wedges) {
        const auto start = std::uint64_t(sc.sc_offset);
        // Ranges are half open, so neighbours may touch: a wedge of 100 sectors at 0 does not
        // collide with one at 100. range_is_valid has seen to it that the sums do not wrap.
        if (&sc != except && first < start + dkwedge_size(&sc) && start < first + info->size)
            return &sc;
    }
    return nullptr;
}

static bool is_same(const dkwedge_softc *sc, const dkwedge_info *info)
{
    return strncmp(sc->sc_wname, info->wname, sizeof(sc->sc_wname) - 1) == 0 &&
           strncmp(sc->sc_ptype, info->ptype, sizeof(sc->sc_ptype) - 1) == 0;
}

/* A wedge that there is already may be made larger. False: this is no such case. */
static bool grow_wedge(disk *parent, dkwedge_info *info, int *error)
{
    mutex_guard guard(parent->dk_openlock);
    dkwedge_softc *sc = parent->dk_wedges.first();
    // At most one wedge can start at an offset, as overlaps are refused, so the first hit is the
    // one.
    while (sc && sc->sc_offset != info->offset)
        sc = wedge_list::next(sc);
    if (!sc || sc->sc_state != DKW_STATE_RUNNING || !is_same(sc, info) ||
        info->size < dkwedge_size(sc))
        return false;
    *error = find_overlap(parent, info, sc) ? EINVAL : 0;
    if (*error == 0) {
        {
            // Transfers read the size without the parent's dk_openlock, so that lock alone would
            // not do. The block ends before dk_set_geometry, which takes the same lock for
            // reading.
            rw_write_guard size_guard(sc->sc_sizelock);
            sc->sc_size = info->size;
        }
        dk_set_geometry(sc, parent);
        strlcpy(info->devname, device_xname(sc->sc_dev), sizeof(info->devname));
    }
    // Also true when the size is unchanged, so adding a running wedge again with the same data
    // succeeds. A smaller size was turned away above and then fails in join_parent as an overlap.
    return true;
}

static dkwedge_softc *create_wedge(disk *parent, dev_t pdev, const dkwedge_info *info) HAS_IT_ALONE
{
    // Nobody else can reach the wedge yet, which is why the size is written without its lock.
    auto *sc = kmem_new<dkwedge_softc>();
    sc->sc_state = DKW_STATE_LARVAL;
    sc->sc_parent = parent;
    sc->sc_pdev = pdev;
    sc->sc_offset = info->offset;
    sc->sc_size = info->size;
    strlcpy(sc->sc_wname, info->wname, sizeof(sc->sc_wname));
    strlcpy(sc->sc_ptype, info->ptype, sizeof(sc->sc_ptype));
    bufq_alloc(&sc->sc_bufq, "fcfs", 0);
    callout_init(&sc->sc_restart, CALLOUT_MPSAFE);
    callout_setfunc(&sc->sc_restart, dkrestart, sc);
    mutex_init(&sc->sc_iolock, MUTEX_DEFAULT, IPL_VM);
    rw_init(&sc->sc_sizelock);
    return sc;
}

static void destroy(dkwedge_softc *sc)
{
    // The callout must be at rest by now. dkwedge_detach has halted it; a wedge that failed to be
    // added has had no transfer to schedule it.
    callout_destroy(&sc->sc_restart);
    bufq_free(sc->sc_bufq);
    mutex_destroy(&sc->sc_iolock);
    rw_destroy(&sc->sc_sizelock);
    kmem_delete(sc);
}

static int join_parent(dkwedge_softc *sc, const dkwedge_info *info)
{
    disk *parent = sc->sc_parent;
    mutex_guard guard(parent->dk_openlock);
    // Someone has an ordinary partition of the disk open, and wedges could cover the same sectors.
    // The raw partition is left out of the test, because wedges themselves work through it.
    if (parent->dk_openmask & ~(1u << RAW_PART))
        return EBUSY;
    // EEXIST means that the other has the same place, size and name; a collision of another kind
    // is EINVAL. The test and the insertion share one hold of the lock, so two overlapping wedges
    // cannot both get in.
    if (dkwedge_softc *other = find_overlap(parent, info, nullptr))
        return other->sc_offset == sc->sc_offset && dkwedge_size(other) == info->size &&
                       strcmp(other->sc_wname, sc->sc_wname) == 0
                   ? EEXIST
                   : EINVAL;
    parent->dk_nwedges++;
    // New ones go in front, so dkwedge_list reports the youngest first.
    parent->dk_wedges.push_front(sc);
    return 0;
}

static void leave_parent(dkwedge_softc *sc)
{
    mutex_guard guard(sc->sc_parent->dk_openlock);
    sc->sc_parent->dk_nwedges--;
    wedge_list::remove(sc);
}

static int grow_registry() LETS_GO(dkwedges_lock)
{
    // Remembered to see after the allocation whether another thread has enlarged the table.
    const unsigned count = ndkwedges, wanted = count + REGISTRY_STEP;
    if (count >= MOST_WEDGES)
        return ENFILE;
    // The allocation may sleep, so the lock is given up for it. What the caller learned about the
    // table before is then out of date.
    rw_exit(&dkwedges_lock);
    auto **larger = kmem_zalloc_array<dkwedge_softc *>(wanted);
    rw_enter(&dkwedges_lock, RW_WRITER);
    if (ndkwedges != count) {
        kmem_free_array(larger, wanted); /* somebody was faster */
        return 0;
    }
    dkwedge_softc **old = dkwedges;
    if (old) {
        // The new part is zeroed, which marks its slots as free.
        memcpy(larger, old, count * sizeof(*old));
        kmem_free_array(old, count);
    }
    dkwedges = larger;
    ndkwedges = wanted;
    return 0;
}

static int enter_registry(dkwedge_softc *sc)
{
    rw_write_guard guard(dkwedges_lock);
    for (;;) {
        unsigned slot = ndkwedges;
        // Runs through the whole table, because a duplicate name may stand anywhere. Going
        // downwards leaves the lowest free slot: with units 0 and 2 taken, slot ends as 1. If it
        // still equals ndkwedges, the table is full or empty of slots.
        for (unsigned i = ndkwedges; i-- > 0;) {
            if (!dkwedges[i])
                slot = i;
            else if (strcmp(dkwedges[i]->sc_wname, sc->sc_wname) == 0)
                return EEXIST;
        }
        if (slot < ndkwedges) {
            sc->sc_cfdata.cf_name = sc->sc_cfdata.cf_atname = dk_cd.cd_name;
            sc->sc_cfdata.cf_unit = slot;
            sc->sc_cfdata.cf_fstate = FSTATE_STAR;
            // From here on the unit and the name are taken, although the wedge is larval and has
            // no device. Lookups for devices skip it by its null sc_dev, and dkopen refuses it by
            // its state.
            dkwedges[slot] = sc;
            return 0;
        }
        // After growing, the search starts anew: while the lock was free, somebody may have taken
        // a slot or this very name.
        if (int error = grow_registry())
            return error;
    }
}

static void leave_registry(dkwedge_softc *sc)
{
    const unsigned slot = sc->sc_cfdata.cf_unit;
    rw_write_guard guard(dkwedges_lock);
    // The slot is written by its own wedge's number, so a mismatch would throw out another wedge.
    KASSERT(dkwedges[slot] == sc);
    dkwedges[slot] = nullptr;
    sc->sc_state = DKW_STATE_DEAD;
}

static int attach_device(dkwedge_softc *sc, dkwedge_info *info)
{
    sc->sc_dev = config_attach_pseudo(&sc->sc_cfdata);
    if (!sc->sc_dev) {
        aprint_error("%s%u: unable to attach pseudo-device\n", sc->sc_cfdata.cf_name,
                     unsigned(sc->sc_cfdata.cf_unit));
        // Undoes the step before; the caller takes the wedge off the parent's list and frees it.
        leave_registry(sc);
        return ENOMEM;
    }
    disk_init(&sc->sc_dk, device_xname(sc->sc_dev), nullptr);
    {
        // dk_set_geometry requires the parent's dk_openlock.
        mutex_guard guard(sc->sc_parent->dk_openlock);
        dk_set_geometry(sc, sc->sc_parent);
        strlcpy(info->devname, device_xname(sc->sc_dev), sizeof(info->devname));
    }
    disk_attach(&sc->sc_dk);
    // Comes last: dkopen accepts the wedge from this moment, so its disk has to be attached.
    sc->sc_state = DKW_STATE_RUNNING;
    return 0;
}

int dkwedge_add(dkwedge_info *info)
{
    dev_t pdev;
    int error = 0;

    // The strings come from the caller and may fill their arrays; without the ends set here, the
    // comparisons could run past them.
    info->parent[sizeof(info->parent) - 1] = '\0';
    info->wname[sizeof(info->wname) - 1] = '\0';
    info->ptype[sizeof(info->ptype) - 1] = '\0';
    disk *parent = disk_find(info->parent);
    if (!parent)
        return ENXIO;
    if ((error = dkwedge_compute_pdev(parent->dk_name, &pdev, true)) != 0)
        return error;
    /* Sectors smaller than a block cannot be addressed one by one. */
    if (parent->dk_blkshift < 0 || !range_is_valid(parent, info))
        return EINVAL;
    if (grow_wedge(parent, info, &error)) {
        if (error == 0)
            announce_wedge(info);
        return error;
    }

    dkwedge_softc *sc = create_wedge(parent, pdev, info);
    // The list comes before the table. A failure in enter_registry or attach_device leaves just
    // this step to undo here, as both clean up after themselves.
    error = join_parent(sc, info);
    if (error == 0) {
        error = enter_registry(sc);
        if (error == 0)
            error = attach_device(sc, info);
        if (error != 0)
            leave_parent(sc);
    }
    if (error != 0) {
        destroy(sc);
        return error;
    }
    announce_wedge(info);
    return 0;
}

/* Deleting. */

static dkwedge_softc *find_by_device(device *self)
{
    // The caller holds dkwedges_lock, and the result is good for as long as something keeps the
    // wedge.
    for (unsigned i = 0; i < ndkwedges; i++)
        if (dkwedges[i] && dkwedges[i]->sc_dev == self)
            return dkwedges[i];
    return nullptr;
}

static int dkwedge_detach(device *self, int flags)
{
    dkwedge_softc *sc;
    {
        rw_read_guard guard(dkwedges_lock);
        sc = find_by_device(self);
    }
    // A larval wedge is still in the hands of dkwedge_add.
    if (!sc || sc->sc_state == DKW_STATE_LARVAL)
        return ENXIO;
    /* Without the lock, which swap needs: whoever is opening the wedge may wait for memory. */
    if (int error = disk_begindetach(&sc->sc_dk, nullptr, self, flags))
        return error;
    {
        rw_write_guard guard(dkwedges_lock);
        // New opens fail from here on, while dkclose still works, which the steps below depend on.
        sc->sc_state = DKW_STATE_DYING;
    }
    pmf_device_deregister(self);
    {
        mutex_guard guard(sc->sc_iolock);
        // Must be set before the callout is halted. Otherwise take_next could schedule it again,
        // and it would run on a wedge that has been freed.
        sc->sc_iostop = true;
    }
    callout_halt(&sc->sc_restart, nullptr);
    dkrestart(sc); /* what waits fails */
    // Transfers already passed to the parent are not called back; this looks once a tick until
    // dkiodone has counted off the last.
    while (disk_isbusy(&sc->sc_dk))
        kpause("dkbusy", false, 1, nullptr);

    const int unit = int(sc->sc_cfdata.cf_unit);
    // Closes the wedge for those who still have it open, first as block and then as character
    // device. Those closes clear dk_openmask, which is checked below, and give up the parent's
    // vnode.
    vdevgone(bdevsw_lookup_major(&dk_bdevsw), unit, unit, VBLK);
    vdevgone(cdevsw_lookup_major(&dk_cdevsw), unit, unit, VCHR);
    KASSERT(sc->sc_dk.dk_openmask == 0);
    KASSERT(bufq_peek(sc->sc_bufq) == NULL);

    aprint_normal("%s at %s (%s) deleted\n", device_xname(self), sc->sc_parent->dk_name,
                  sc->sc_wname);
    // Up to here the wedge was on the list, so no new one could take its sectors while it was
    // still in use.
    leave_parent(sc);
    disk_detach(&sc->sc_dk);
    disk_destroy(&sc->sc_dk);
    // Frees the unit and the name, and makes the wedge impossible to look up, which has to happen
    // before its memory goes.
    leave_registry(sc);
    destroy(sc);
    return 0;
}

/* The device of a wedge by its name and its parent's, as programs say it. */
static device *dkwedge_find(const char *name, const char *parent)
{
    rw_read_guard guard(dkwedges_lock);
    for (unsigned i = 0; i < ndkwedges; i++) {
        const dkwedge_softc *sc = dkwedges[i];
        // A wedge that is being added may be in the table without a device, and so without a name
        // to compare.
        if (sc && sc->sc_dev && strcmp(device_xname(sc->sc_dev), name) == 0 &&
            strcmp(sc->sc_parent->dk_name, parent) == 0)
            return sc->sc_dev;
    }
    return nullptr;
}

static int detach_wedge(const char *name, const char *parent, int flags)
{
    const all_devices walk; /* keeps the record, also when another thread is faster */
    device *dev = dkwedge_find(name, parent);
    return dev ? config_detach(dev, flags) : ESRCH;
}

int dkwedge_del(dkwedge_info *info)
{
    info->devname[sizeof(info->devname) - 1] = '\0';
    info->parent[sizeof(info->parent) - 1] = '\0';
    return detach_wedge(info->devname, info->parent, 0);
}

/* Detaching takes the parent's locks, so each wedge is remembered by name while they are free. */
static void delete_wedges(disk *parent, bool idle_only)
{
    for (;;) {
        char name[sizeof(dkwedge_info::devname)];
        {
            // dkopen and dkclose change a wedge's open mask under the parent's dk_rawlock, so the
            // idle test needs it; the list needs dk_openlock. The order is that of the other
            // users.
            mutex_guard raw_guard(parent->dk_rawlock);
            mutex_guard guard(parent->dk_openlock);
            dkwedge_softc *sc = parent->dk_wedges.first();
            // Wedges being created or already being deleted are passed over, so the loop does not
            // stop at one that another thread is removing.
            while (sc &&
                   (sc->sc_state != DKW_STATE_RUNNING || (idle_only && sc->sc_dk.dk_openmask != 0)))
                sc = wedge_list::next(sc);
            if (!sc)
                return;
            strlcpy(name, device_xname(sc->sc_dev), sizeof(name));
        }
        // The search then begins at the front again, as the list may have changed. An idle wedge
        // opened in between is not forced; the next round finds its mask set and passes it by.
        detach_wedge(name, parent->dk_name, idle_only ? DETACH_QUIET : DETACH_FORCE | DETACH_QUIET);
    }
}

void dkwedge_delall(disk *parent)
{
    delete_wedges(parent, false);
}

void dkwedge_delidle(disk *parent)
{
    delete_wedges(parent, true);
}

/* Looking up. */

int dkwedge_list(disk *parent, dkwedge_listbuf *list, lwp *l)
{
    KASSERT(l == curlwp);
    // Read without the lock, so the number of wedges may change before the copy. The loop
    // therefore checks the room for each record.
    const unsigned room =
        min<unsigned>(list->bufsize / sizeof(dkwedge_info), unsigned(parent->dk_nwedges));
    // One more than needed, so that a disk without wedges or a buffer without room does not ask
    // for zero bytes.
    auto *records = kmem_alloc_array<dkwedge_info>(room + 1);

    list->ncopied = 0;
    {
        mutex_guard guard(parent->dk_openlock);
        for (dkwedge_softc &sc : parent->dk_wedges)
            if (sc.sc_state == DKW_STATE_RUNNING && list->ncopied < room)
                dkwedge_describe(&sc, &records[list->ncopied++]);
        // The full count, which may be more than was copied: with room for 2 records and 5 running
        // wedges, ncopied is 2 and nwedges 5.
        list->nwedges = parent->dk_nwedges;
    }
    // Copied from our own records after the lock is released, because touching the program's
    // memory may sleep.
    const int error = copyout_vmspace(curproc()->p_vmspace, records, user_ptr<void>(list->buf),
                                      list->ncopied * sizeof(*records));
    kmem_free_array(records, room + 1);
    return error;
}

/* The first one, by unit. More of them are worth a warning. */
template <class Test>
static device *find_one(Test test, void (*warn)(const char *first, const char *other))
{
    rw_read_guard guard(dkwedges_lock);
    device *found = nullptr;
    for (unsigned i = 0; i < ndkwedges; i++) {
        dkwedge_softc *sc = dkwedges[i];
        if (!sc || !sc->sc_dev || !test(sc))
            continue;
        // The lowest unit stays the answer, and each further match is reported against it.
        if (found)
            warn(device_xname(found), device_xname(sc->sc_dev));
        else
            found = sc->sc_dev;
    }
    return found;
}

device *dkwedge_find_by_wname(const char *name)
{
    return find_one([=](const dkwedge_softc *sc) { return strcmp(sc->sc_wname, name) == 0; },
                    [](const char *first, const char *other) {
                        printf("WARNING: double match for wedge name (%s, %s)\n", first, other);
                    });
}

device *dkwedge_find_partition(device *parent, daddr_t start, std::uint64_t blocks)
{
    return find_one(
        [=](dkwedge_softc *sc) {
            // A device and a disk are different records, so they are matched by name. Start and
            // size must be equal to the wedge's own numbers, which count the parent's sectors.
            return strcmp(sc->sc_parent->dk_name, device_xname(parent)) == 0 &&
                   sc->sc_offset == start && dkwedge_size(sc) == blocks;
        },
        [](const char *first, const char *other) {
            printf("WARNING: double match for boot wedge (%s, %s)\n", first, other);
        });
}

device *dkwedge_find_by_parent(const char *name, std::size_t *index)
{
    rw_read_guard guard(dkwedges_lock);
    // Leaves *index at the unit found, so a caller who wants the next one must raise it first. At
    // the end it is no less than ndkwedges, and the answer is null.
    for (; *index < ndkwedges; ++*index) {
        const dkwedge_softc *sc = dkwedges[*index];
        if (sc && sc->sc_dev && strcmp(sc->sc_parent->dk_name, name) == 0)
            return sc->sc_dev;
    }
    return nullptr;
}

const char *dkwedge_get_parent_name(dev_t dev)
{
    // The table is indexed by the minor number alone, so without this test a device of another
    // driver would pass for the wedge with the same minor.
    const int number = int(major(dev));
    if (number != bdevsw_lookup_major(&dk_bdevsw) && number != cdevsw_lookup_major(&dk_cdevsw))
        return nullptr;
    const dkwedge_softc *sc = dkwedge_lookup(dev);
    return sc ? sc->sc_parent->dk_name : nullptr;
}

dev_t dkwedge_whole_disk(dev_t dev)
{
    dev_t whole;
    const char *parent = dkwedge_get_parent_name(dev);
    if (!parent)
        return MAKEDISKDEV(major(dev), DISKUNIT(dev), RAW_PART);
    // For a wedge the answer is the parent's block device. If that cannot be worked out, the
    // device itself is returned.
    return dkwedge_compute_pdev(parent, &whole, true) == 0 ? whole : dev;
}

void dkwedge_print_wnames()
{
    rw_read_guard guard(dkwedges_lock);
    for (unsigned i = 0; i < ndkwedges; i++)
        if (dkwedges[i])
            printf(" wedge:%s", dkwedges[i]->sc_wname);
}

bool dkwedge_is_swap(device *wedge)
{
    rw_read_guard guard(dkwedges_lock);
    const dkwedge_softc *sc = find_by_device(wedge);
    return sc && strcmp(sc->sc_ptype, "swap") == 0;
}

/* The driver. */

static int dkwedge_match(device *, cfdata *, void *)
{
    // Wedges are attached on demand by attach_device, so there is no hardware to look for.
    return 1;
}

static void dkwedge_attach(device *, device *self, void *)
{
    // A failure here is just reported; the wedge works without power handling.
    if (!pmf_device_register(self, nullptr, nullptr))
        aprint_error_dev(self, "couldn't establish power handler\n");
}

constinit cfdriver dk_cd = {.cd_name = "dk", .cd_class = DV_DISK};

static constinit cfattach dk_ca = {
    .ca_name = "dk",
    .ca_flags = DVF_PRIV_ALLOC | DVF_DETACH_SHUTDOWN,
    .ca_match = dkwedge_match,
    .ca_attach = dkwedge_attach,
    .ca_detach = dkwedge_detach,
};

void dkwedge_init()
{
    // Comes before the driver is made known, since the lookups and the detach function take this
    // lock.
    rw_init(&dkwedges_lock);
    if (config_cfdriver_attach(&dk_cd) != 0)
        panic("dkwedge: unable to attach cfdriver");
    // The attachment is registered under the driver's name, so the driver has to be there first.
    if (config_cfattach_attach(dk_cd.cd_name, &dk_ca) != 0)
        panic("dkwedge: unable to attach cfattach");
    dkwedge_discovery_init();
}
