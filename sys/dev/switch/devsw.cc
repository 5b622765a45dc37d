/*
 * The device switches. The tables are read without a lock: a slot is written after all that
 * belongs to it, and a larger table is published before its size.
 *
 * Drivers that came at run time have a count of opens in progress for each major, so that they
 * can go again. `device_lock` guards all changes.
 */
#include "abi/poll.h"
#include "dev/switch/devsw_table.h"
#include "dev/tree/autoconf.h"
#include "io/tty/tty.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "kern/cpu/xcall.h"
#include "kern/sync/localcount.h"
#include "kern/sync/pserialize.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "uvm/pager/buf.h"
#include <initializer_list>
#include <utility>

// Finds the driver behind a device number and calls it. Two tables, for character and block
// devices, lead from majors to switches, and a list of conversions ties a driver's name to its
// majors. devsw_attach() and devsw_detach() change these under device_lock, while lookups read the
// tables without it. Opens count themselves in for drivers that may go, so a detach clears the
// slots, lets the readers pass and then waits for the opens to end.
static constinit kmutex device_lock = {};
static constinit kcondvar devsw_cv = {};

namespace
{

/* Of one kind of devices: the table, its size, and the counts for majors that may go. */
template <class Switch>
struct switch_table {
    const Switch **slots;
    volatile int size;
    // Majors below this came with the kernel; choose_major() looks for new ones from here up.
    const int built_in;
    localcount **references; /* by major; null: none has come at run time */
    const char *const kind;
    // Tells which column of a conversion belongs to this kind, so that one set of templates serves
    // both tables.
    int devsw_conv::*const major;
};

} // namespace

static constinit switch_table<cdevsw> cdevs = {
    cdevsw0.data(), SYS_CDEVSWS, SYS_CDEVSWS, nullptr, "character", &devsw_conv::d_cmajor,
};
static constinit switch_table<bdevsw> bdevs = {
    bdevsw0.data(), SYS_BDEVSWS, SYS_BDEVSWS, nullptr, "block", &devsw_conv::d_bmajor,
};

// At first the built-in array, which must not be freed; new_conversion() puts a longer, allocated
// one in its place.
static constinit devsw_conv *conversions GUARDED_BY(device_lock) = devsw_conv0;
static constinit int max_devsw_convs GUARDED_BY(device_lock) = 0;

void devsw_init() HAS_IT_ALONE
{
    // grow() copies the built-in tables into MAXDEVSW slots, so they have to be smaller than that.
    static_assert(SYS_BDEVSWS < MAXDEVSW - 1 && SYS_CDEVSWS < MAXDEVSW - 1);
    max_devsw_convs = sys_devsw_convs;
    mutex_init(&device_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&devsw_cv, "devsw");
}

template <class Switch>
static const Switch *in_slot(const switch_table<Switch> &table, int major)
{
    // Majors below zero or past the end are allowed and give null, like an empty slot.
    return major >= 0 && major < table.size ? table.slots[major] : nullptr;
}

template <class Switch>
static const Switch *lookup(const switch_table<Switch> &table, dev_t dev)
{
    return dev == NODEV ? nullptr : in_slot(table, int(major(dev)));
}

const cdevsw *cdevsw_lookup(dev_t dev)
{
    return lookup(cdevs, dev);
}

const bdevsw *bdevsw_lookup(dev_t dev)
{
    return lookup(bdevs, dev);
}

template <class Switch>
static int major_of(const switch_table<Switch> &table, const Switch *sw)
{
    // Compares addresses, so it finds only the very switch that was attached.
    for (int i = 0; i < table.size; i++)
        if (table.slots[i] == sw)
            return i;
    return -1;
}

int cdevsw_lookup_major(const cdevsw *sw)
{
    return major_of(cdevs, sw);
}

int bdevsw_lookup_major(const bdevsw *sw)
{
    return major_of(bdevs, sw);
}

int devsw_conversions()
{
    mutex_guard guard(device_lock);
    return max_devsw_convs;
}

devsw_conv devsw_conversion(int index)
{
    // Returns a copy, because new_conversion() may free the table once the lock is released. The
    // index is not tested and must be below devsw_conversions(), a number that does not shrink.
    mutex_guard guard(device_lock);
    return conversions[index];
}

/* The first row for which the function is true. */
template <class Function>
static devsw_conv *find_conversion(Function fits) REQUIRES(device_lock)
{
    // The result points into the table and is good only while device_lock is held. Rows without a
    // name are free and are passed over.
    for (int i = 0; i < max_devsw_convs; i++)
        if (conversions[i].d_name && fits(conversions[i]))
            return &conversions[i];
    return nullptr;
}

template <class Switch>
static const char *devsw_name_of(const switch_table<Switch> &table, int major)
{
    // Rows hold -1 for a missing major, so a search for it would hit a driver that has no devices
    // of this kind.
    if (major < 0)
        return nullptr;
    mutex_guard guard(device_lock);
    const devsw_conv *row =
        find_conversion([&](const devsw_conv &c) { return c.*table.major == major; });
    // The string may be used after the lock is released: rows move when the table grows, but their
    // names stay where they are.
    return row ? row->d_name : nullptr;
}

const char *cdevsw_getname(int major)
{
    return devsw_name_of(cdevs, major);
}

const char *bdevsw_getname(int major)
{
    return devsw_name_of(bdevs, major);
}

const char *devsw_blk2name(int major)
{
    if (!in_slot(bdevs, major))
        return nullptr;
    mutex_guard guard(device_lock);
    const devsw_conv *row =
        find_conversion([=](const devsw_conv &c) { return c.d_bmajor == major; });
    // The character side must be there too; a block driver without one gets no name here.
    return row && in_slot(cdevs, row->d_cmajor) ? row->d_name : nullptr;
}

/* "sd0" and "sd" belong to "sd", "sdx0" does not. */
static bool is_unit_of(const char *device, const char *driver)
{
    const std::size_t length = strlen(driver);
    // A mismatch becomes 'x', which fails the test below as any letter would. Only the one
    // character after the name counts, so "sd0a" belongs to "sd" as well.
    const char next = strncmp(device, driver, length) == 0 ? device[length] : 'x';
    return next == '\0' || (next >= '0' && next <= '9');
}

template <class Switch>
static int major_by_name(const switch_table<Switch> &table, const char *name, char *driver,
                         std::size_t size)
{
    mutex_guard guard(device_lock);
    const devsw_conv *row =
        find_conversion([=](const devsw_conv &c) { return is_unit_of(name, c.d_name); });
    // A name stays known after its driver has gone, hence the look at the slot. `driver` is
    // written only on success.
    if (!row || !in_slot(table, row->*table.major))
        return -1;
    if (driver)
        strlcpy(driver, row->d_name, size);
    return row->*table.major;
}

int devsw_name2blk(const char *name, char *driver, std::size_t size)
{
    return major_by_name(bdevs, name, driver, size);
}

int devsw_name2chr(const char *name, char *driver, std::size_t size)
{
    return major_by_name(cdevs, name, driver, size);
}

template <class From, class To>
static dev_t convert(dev_t dev, const switch_table<From> &from, const switch_table<To> &to)
{
    const int old_major = int(major(dev));
    if (!lookup(from, dev))
        return NODEV;
    mutex_guard guard(device_lock);
    const devsw_conv *row =
        find_conversion([&](const devsw_conv &c) { return c.*from.major == old_major; });
    if (!row || !in_slot(to, row->*to.major))
        return NODEV;
    // The minor is kept. If a driver has block major 4 and character major 13, block device 4,18
    // becomes character device 13,18.
    return makedev(unsigned(row->*to.major), minor(dev));
}

dev_t devsw_blk2chr(dev_t dev)
{
    return convert(dev, bdevs, cdevs);
}

dev_t devsw_chr2blk(dev_t dev)
{
    return convert(dev, cdevs, bdevs);
}

/* A slot that is free and that no name has a right to. */
template <class Switch>
static int choose_major(const switch_table<Switch> &table) REQUIRES(device_lock)
{
    // While the table has its built-in size the loop does nothing, and the size returned makes
    // attach() grow it. In a grown table that is full, the result is MAXDEVSW, which attach()
    // reports as exhausted.
    for (int major = table.built_in; major < table.size; major++)
        if (!table.slots[major] &&
            !find_conversion([&](const devsw_conv &c) { return c.*table.major == major; }))
            return major;
    return table.size;
}

/* Once: from the table that the kernel was built with to the largest there can be. */
template <class Switch>
static int grow(switch_table<Switch> &table) REQUIRES(device_lock)
{
    KASSERT(table.size == table.built_in);
    auto **grown = kmem_zalloc_array<const Switch *>(MAXDEVSW, KM_NOSLEEP);
    if (!grown)
        return ENOMEM;
    memcpy(grown, table.slots, table.size * sizeof(*grown));
    // Contents, pointer and size must become visible in this order. A reader with the new size and
    // the old table would index past its end. The old table is not freed, as readers without a
    // lock may still be in it.
    membar_producer();
    table.slots = grown;
    membar_producer();
    table.size = MAXDEVSW;
    return 0;
}

template <class Switch>
static int attach(switch_table<Switch> &table, const Switch *sw, int *major) REQUIRES(device_lock)
{
    if (*major == -1)
        *major = choose_major(table);
    if (*major >= MAXDEVSW) {
        printf("%s: %s majors exhausted\n",
               table.kind[0] == 'b' ? "bdevsw_attach" : "cdevsw_attach", table.kind);
        return ENOMEM;
    }
    // Made at the first attach at run time and at once for all possible majors, so it never has to
    // grow.
    if (!table.references)
        if (!(table.references = kmem_zalloc_array<localcount *>(MAXDEVSW, KM_NOSLEEP)))
            return ENOMEM;
    // Majors from MAXDEVSW up were turned away above, so only a table of built-in size can be too
    // small here.
    if (*major >= table.size)
        if (int error = grow(table))
            return error;
    if (table.slots[*major])
        return EEXIST;

    auto *references = kmem_new<localcount>();
    localcount_init(references);
    table.references[*major] = references;
    // The count must be visible before the slot. acquire() takes a missing count to mean a driver
    // that stays, and would let an open run uncounted.
    membar_producer();
    table.slots[*major] = sw;
    return 0;
}

/* The majors of a name that has some. */
static int check_conversion(const devsw_conv &row, const bdevsw *bsw, int *bmajor, int *cmajor)
{
    // -1 asks for the major that the name already has. Any other number must agree with the row,
    // so a driver that comes back keeps its device numbers.
    if (bsw && *bmajor == -1)
        *bmajor = row.d_bmajor;
    if (*cmajor == -1)
        *cmajor = row.d_cmajor;
    // Also refused are a row without a character major and a block major for which no block switch
    // was given.
    if (*bmajor != row.d_bmajor || *cmajor != row.d_cmajor || *cmajor < 0 || (*bmajor >= 0 && !bsw))
        return EINVAL;
    return in_slot(bdevs, *bmajor) || in_slot(cdevs, *cmajor) ? EEXIST : 0;
}

/* A row without a name, if need be in a longer table. Null: no memory. */
static devsw_conv *new_conversion() REQUIRES(device_lock)
{
    for (int i = 0; i < max_devsw_convs; i++)
        if (!conversions[i].d_name)
            return &conversions[i];
    auto *grown = kmem_zalloc_array<devsw_conv>(max_devsw_convs + 1, KM_NOSLEEP);
    if (!grown)
        return nullptr;
    memcpy(grown, conversions, max_devsw_convs * sizeof(devsw_conv));
    // The built-in array did not come from the allocator, so it is just left behind.
    if (conversions != devsw_conv0)
        kmem_free_array(conversions, max_devsw_convs);
    conversions = grown;
    devsw_conv *row = &grown[max_devsw_convs++];
    *row = {nullptr, -1, -1};
    return row;
}

static int remember_name(const char *name, int bmajor, int cmajor) REQUIRES(device_lock)
{
    devsw_conv *row = new_conversion();
    std::size_t size;
    // If the copy fails, the row stays without a name and the next new_conversion() finds it
    // again.
    char *copy = row ? kmem_strdupsize(name, &size, KM_NOSLEEP) : nullptr;
    if (!copy)
        return ENOMEM;
    *row = {copy, bmajor, cmajor};
    return 0;
}

static void check_units(const cfdriver *driver, const char *kind)
{
    // All units must be gone before their driver's switch goes. The assertion is reached only for
    // a unit that is still there, so its condition is false by then.
    for (int i = 0; driver && i < driver->cd_ndevs; i++)
        if (device *dev = driver->cd_devs[i])
            KASSERTMSG(dev == NULL, "detaching %s device driver %s still has attached unit %s",
                       kind, driver->cd_name, device_xname(dev));
}

/* The slot's major, empty now; -1: there was no switch. */
template <class Switch>
static int clear_slot(switch_table<Switch> &table, const Switch *sw) REQUIRES(device_lock)
{
    if (!sw)
        return -1;
    check_units(sw->d_cfdriver, table.kind);
    int major = major_of(table, sw);
    KASSERT(major >= 0);
    table.slots[major] = nullptr;
    return major;
}

/* Null: nobody counts who opens these devices. */
template <class Switch>
static localcount *take_references(switch_table<Switch> &table, int major) REQUIRES(device_lock)
{
    // Taken out of the table, so that the next driver with this major starts with a count of its
    // own.
    return major < 0 || !table.references ? nullptr
                                          : std::exchange(table.references[major], nullptr);
}

// Clears the slots first, so that new opens find nothing, and then waits for those in progress.
// The conversion stays, which keeps the name and its majors for the next attach.
static void detach_locked(const bdevsw *bsw, const cdevsw *csw) LETS_GO(device_lock)
{
    int bmajor = clear_slot(bdevs, bsw);
    int cmajor = clear_slot(cdevs, csw);
    /* Whoever saw the old slots has its reference after this. */
    xc_barrier(0);
    /* Both before a wait, which gives up the lock: another driver may take the slots then. */
    for (localcount *references :
         {take_references(bdevs, bmajor), take_references(cdevs, cmajor)}) {
        if (!references)
            continue;
        // Sleeps until the opens in progress have released their references; only then may the
        // count be freed.
        localcount_drain(references, &devsw_cv, &device_lock);
        localcount_fini(references);
        kmem_delete(references);
    }
}

void devsw_detach(const bdevsw *bsw, const cdevsw *csw)
{
    mutex_guard guard(device_lock);
    detach_locked(bsw, csw);
}

int devsw_attach(const char *name, const bdevsw *bsw, int *bmajor, const cdevsw *csw, int *cmajor)
{
    if (!name || !csw)
        return EINVAL;

    mutex_guard guard(device_lock);
    const devsw_conv *row =
        find_conversion([=](const devsw_conv &c) { return strcmp(c.d_name, name) == 0; });
    if (row)
        if (int error = check_conversion(*row, bsw, bmajor, cmajor))
            return error;

    if (bsw)
        if (int error = attach(bdevs, bsw, bmajor))
            return error;
    if (int error = attach(cdevs, csw, cmajor)) {
        // Takes the block side back. clear_slot() accepts null, so this also works when there was
        // none.
        detach_locked(bsw, nullptr);
        return error;
    }
    // A name that has a row already keeps it. For a new one, a missing block switch is entered as
    // major -1.
    if (!row)
        if (int error = remember_name(name, bsw ? *bmajor : -1, *cmajor)) {
            detach_locked(bsw, csw);
            return error;
        }
    return 0;
}

/* A switch with a reference that keeps it, where it is one that may go. */
template <class Switch>
static const Switch *acquire(const switch_table<Switch> &table, dev_t dev, localcount **reference)
{
    // The barrier in detach_locked() can't finish before this section ends, so an open either sees
    // the slot empty or has its reference before the drain begins. Nothing in here may sleep.
    const int s = pserialize_read_enter();
    const Switch *sw = lookup(table, dev);
    *reference = sw && table.references ? table.references[major(dev)] : nullptr;
    // A built-in driver has no count, and the caller gets null for it and releases nothing.
    if (*reference)
        localcount_acquire(*reference);
    pserialize_read_exit(s);
    return sw;
}

/* While the driver's open runs, neither the driver nor the unit can go. */
template <class Switch>
static int open_device(const switch_table<Switch> &table, dev_t dev, int flags, int mode, lwp *l)
{
    localcount *reference;
    const Switch *sw = acquire(table, dev, &reference);
    if (!sw)
        return ENXIO;

    int error = ENXIO;
    if (sw->d_devtounit) {
        const int unit = sw->d_devtounit(dev);
        // A unit of -1 means that the number belongs to no unit. It ends in ENXIO, as does a unit
        // that can't be acquired.
        device *self = unit == -1 ? nullptr : device_lookup_acquire(sw->d_cfdriver, unit);
        if (self) {
            error = sw->d_open(dev, flags, mode, l);
            device_release(self);
        }
    } else {
        error = sw->d_open(dev, flags, mode, l);
    }
    // Given back only after d_open has returned; the condition variable and the lock are those on
    // which a detach waits in localcount_drain().
    if (reference)
        localcount_release(reference, &devsw_cv, &device_lock);
    return error;
}

int cdev_open(dev_t dev, int flags, int mode, lwp *l)
{
    return open_device(cdevs, dev, flags, mode, l);
}

int bdev_open(dev_t dev, int flags, int mode, lwp *l)
{
    return open_device(bdevs, dev, flags, mode, l);
}

/* The last vnode of a device is gone, and with it whoever might use the unit. */
template <class Switch>
static void detached(const switch_table<Switch> &table, dev_t dev)
{
    const Switch *sw = lookup(table, dev);
    if (!sw || !sw->d_devtounit)
        return;
    // The driver translates the number, as it did in open_device(), so both work on the same unit.
    const int unit = sw->d_devtounit(dev);
    if (unit == -1)
        return;
    if (device *self = device_lookup(sw->d_cfdriver, unit))
        config_detach_commit(self);
}

void cdev_detached(dev_t dev)
{
    detached(cdevs, dev);
}

void bdev_detached(dev_t dev)
{
    detached(bdevs, dev);
}

/* All others call the driver if there is one. */

int cdev_cancel(dev_t dev, int flags, int mode, lwp *l)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    if (!sw)
        return ENXIO;
    // ENODEV tells a driver that can't cancel from one that is not there, which gives ENXIO.
    return sw->d_cancel ? sw->d_cancel(dev, flags, mode, l) : ENODEV;
}

int bdev_cancel(dev_t dev, int flags, int mode, lwp *l)
{
    const bdevsw *sw = bdevsw_lookup(dev);
    if (!sw)
        return ENXIO;
    return sw->d_cancel ? sw->d_cancel(dev, flags, mode, l) : ENODEV;
}

int cdev_close(dev_t dev, int flags, int mode, lwp *l)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    // There is no test of d_close as there is of d_cancel: each switch has to fill it in. The same
    // goes for the other members that are called below without a test.
    return sw ? sw->d_close(dev, flags, mode, l) : ENXIO;
}

int bdev_close(dev_t dev, int flags, int mode, lwp *l)
{
    const bdevsw *sw = bdevsw_lookup(dev);
    return sw ? sw->d_close(dev, flags, mode, l) : ENXIO;
}

int cdev_read(dev_t dev, uio *uio, int flags)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    return sw ? sw->d_read(dev, uio, flags) : ENXIO;
}

int cdev_write(dev_t dev, uio *uio, int flags)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    return sw ? sw->d_write(dev, uio, flags) : ENXIO;
}

int cdev_ioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    return sw ? sw->d_ioctl(dev, command, data, flags, l) : ENXIO;
}

int bdev_ioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    const bdevsw *sw = bdevsw_lookup(dev);
    return sw ? sw->d_ioctl(dev, command, data, flags, l) : ENXIO;
}

void bdev_strategy(buf *bp)
{
    if (const bdevsw *sw = bdevsw_lookup(bp->b_dev)) {
        sw->d_strategy(bp);
        return;
    }
    // The buffer has to be finished even without a driver, or whoever waits for it would never
    // wake. A remainder equal to the full count says that nothing was moved.
    bp->b_error = ENXIO;
    bp->b_resid = bp->b_bcount;
    biodone_vfs(bp);
}

int bdev_dump(dev_t dev, daddr_t block, void *address, std::size_t size)
{
    const bdevsw *sw = bdevsw_lookup(dev);
    return sw ? sw->d_dump(dev, block, address, size) : ENXIO;
}

int bdev_size(dev_t dev)
{
    const bdevsw *sw = bdevsw_lookup(dev);
    // -1 stands both for no driver and for a driver that can't tell a size.
    return sw && sw->d_psize ? sw->d_psize(dev) : -1;
}

int cdev_discard(dev_t dev, off_t position, off_t length)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    return sw ? sw->d_discard(dev, position, length) : ENXIO;
}

int bdev_discard(dev_t dev, off_t position, off_t length)
{
    const bdevsw *sw = bdevsw_lookup(dev);
    return sw ? sw->d_discard(dev, position, length) : ENXIO;
}

void cdev_stop(tty *tp, int flags)
{
    if (const cdevsw *sw = cdevsw_lookup(tp->t_dev))
        sw->d_stop(tp, flags);
}

tty *cdev_tty(dev_t dev)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    return sw && sw->d_tty ? sw->d_tty(dev) : nullptr;
}

int cdev_poll(dev_t dev, int events, lwp *l)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    // The result is a set of events and not an error number, so a missing driver shows up as
    // POLLERR.
    return sw ? sw->d_poll(dev, events, l) : int{POLLERR};
}

std::int64_t cdev_mmap(dev_t dev, off_t offset, int protection)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    // -1 instead of an error number, the same answer that nommap() gives.
    return sw ? sw->d_mmap(dev, offset, protection) : -1;
}

int cdev_kqfilter(dev_t dev, knote *kn)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    return sw ? sw->d_kqfilter(dev, kn) : ENXIO;
}

int cdev_type(dev_t dev)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    // d_flag holds the type in the bits of D_TYPEMASK and flags in the rest, which cdev_flags()
    // returns. A missing driver gives 0 in both.
    return sw ? sw->d_flag & D_TYPEMASK : 0;
}

int bdev_type(dev_t dev)
{
    const bdevsw *sw = bdevsw_lookup(dev);
    return sw ? sw->d_flag & D_TYPEMASK : 0;
}

int cdev_flags(dev_t dev)
{
    const cdevsw *sw = cdevsw_lookup(dev);
    return sw ? sw->d_flag & ~D_TYPEMASK : 0;
}

int bdev_flags(dev_t dev)
{
    const bdevsw *sw = bdevsw_lookup(dev);
    return sw ? sw->d_flag & ~D_TYPEMASK : 0;
}

void nostop(tty *, int) {}

int seltrue(dev_t, int events, lwp *)
{
    // Reports only what was asked for: a request for POLLIN and POLLPRI gets POLLIN alone.
    return events & (POLLIN | POLLOUT | POLLRDNORM);
}

std::int64_t nommap(dev_t, off_t, int)
{
    return -1;
}

int dev_minor_unit(dev_t dev)
{
    // Can serve as d_devtounit where each minor is one unit.
    return int(minor(dev));
}
