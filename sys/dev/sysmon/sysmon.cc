/*
 * Shares one character device among several services, picking the service by minor number. A
 * service puts its vector into a table with sysmon_attach_minor; an open looks there, loads the
 * service's module if the entry is empty, and calls the service. Later calls find the vector in
 * the same table and pass their arguments on. An entry cannot be emptied while its minor is marked
 * open, which is what lets those later calls read the table without the lock.
 */
#include "dev/sysmon/sysmon.h"
#include "kern/sync/mutex.h"

static constinit const sysmon_opvec *sysmon_opvec_table[SYSMON_MINORS] = {};
static constinit bool sysmon_is_open[SYSMON_MINORS] = {}; /* only the last close is heard of */
// Guards changes to both tables, and is held through so_open so that a service cannot be taken
// away between its lookup and the mark that it is open.
static constinit kmutex sysmon_minor_mtx = {};

int sysmon_attach_minor(sysmon_minor service, const sysmon_opvec *operations)
{
    mutex_guard guard(sysmon_minor_mtx);
    // A service has to be taken away before another can have its minor, even if the vector is the
    // same.
    if (operations && sysmon_opvec_table[service])
        return EEXIST;
    if (!operations && sysmon_is_open[service])
        return EBUSY;
    sysmon_opvec_table[service] = operations;
    return 0;
}

static const sysmon_opvec *sysmon_find(dev_t dev)
{
    // The range check comes first, as minor numbers go up to 0xfffff and the table has three
    // entries.
    return minor(dev) < SYSMON_MINORS ? sysmon_opvec_table[minor(dev)] : nullptr;
}

static int sysmonopen(dev_t dev, int flags, int mode, lwp *l)
{
    static constexpr const char *sysmon_mod[] = {"sysmon_envsys", "sysmon_wdog", "sysmon_power"};
    const unsigned service = minor(dev);
    if (service >= SYSMON_MINORS)
        return ENODEV;
    // Done without the lock: the init routine of the loaded module calls sysmon_attach_minor,
    // which takes it.
    if (!sysmon_opvec_table[service])
        if (int error = module_autoload(sysmon_mod[service], MODULE_CLASS_DRIVER))
            return error;

    mutex_guard guard(sysmon_minor_mtx);
    // Read again under the lock, since the module may have been loaded without attaching, or the
    // service may have gone meanwhile.
    const sysmon_opvec *operations = sysmon_opvec_table[service];
    if (!operations)
        return ENODEV;
    int error = operations->so_open(dev, flags, mode, l);
    if (error == 0)
        sysmon_is_open[service] = true;
    return error;
}

static int sysmonclose(dev_t dev, int flags, int mode, lwp *l)
{
    const sysmon_opvec *operations = sysmon_find(dev);
    if (!operations)
        return ENODEV;
    int error = operations->so_close(dev, flags, mode, l);
    // If the service fails to close, the minor stays marked as open and the service cannot be
    // detached.
    if (error == 0) {
        mutex_guard guard(sysmon_minor_mtx);
        sysmon_is_open[minor(dev)] = false;
    }
    return error;
}

static int sysmonioctl(dev_t dev, unsigned long command, void *data, int flags, lwp *l)
{
    const sysmon_opvec *operations = sysmon_find(dev);
    return operations ? operations->so_ioctl(dev, command, data, flags, l) : ENODEV;
}

/* Only power events can be read and waited for. */
static const sysmon_opvec *find_power(dev_t dev)
{
    return minor(dev) == SYSMON_MINOR_POWER ? sysmon_find(dev) : nullptr;
}

static int sysmonread(dev_t dev, uio *uio, int flags)
{
    const sysmon_opvec *operations = find_power(dev);
    return operations ? operations->so_read(dev, uio, flags) : ENODEV;
}

static int sysmonpoll(dev_t dev, int events, lwp *l)
{
    const sysmon_opvec *operations = find_power(dev);
    // The other services count as always ready: the events asked for come straight back.
    return operations ? operations->so_poll(dev, events, l) : events;
}

static int sysmonkqfilter(dev_t dev, knote *kn)
{
    if (minor(dev) != SYSMON_MINOR_POWER)
        return 1;
    const sysmon_opvec *operations = sysmon_find(dev);
    return operations ? operations->so_filter(dev, kn) : ENODEV;
}

constinit const cdevsw sysmon_cdevsw = {
    .d_open = sysmonopen,
    .d_close = sysmonclose,
    .d_read = sysmonread,
    .d_write = no_entry,
    .d_ioctl = sysmonioctl,
    .d_stop = nostop,
    .d_poll = sysmonpoll,
    .d_mmap = nommap,
    .d_kqfilter = sysmonkqfilter,
    .d_discard = no_entry,
    .d_flag = D_OTHER | D_MPSAFE,
};

static int sysmon_fini()
{
    // The device can go once every service has detached.
    mutex_guard guard(sysmon_minor_mtx);
    for (const sysmon_opvec *operations : sysmon_opvec_table)
        if (operations)
            return EBUSY;
    return 0;
}

static int sysmon_modcmd(modcmd_t command, void *)
{
    switch (command) {
    case MODULE_CMD_INIT:
        mutex_init(&sysmon_minor_mtx, MUTEX_DEFAULT, IPL_NONE);
        return 0;
    case MODULE_CMD_FINI:
        return sysmon_fini();
    default:
        return ENOTTY;
    }
}

constinit const modinfo sysmon_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_DRIVER,
    .mi_modcmd = sysmon_modcmd,
    .mi_name = "sysmon",
    .mi_required = nullptr,
};
