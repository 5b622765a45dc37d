/*
 * The record of a device, and what the files of autoconfiguration share.
 *
 * A device is attaching while `dv_attaching` is set, detaching while `dv_detaching` is, and
 * linked in `alldevs` from its attach until it is freed. When it has detached it is only marked,
 * by `dv_del_gen`; whoever comes by once all walks have ended that began before frees it.
 *
 * `alldevs_lock` guards the list, the generations and the drivers' arrays of units.
 * `config_misc_lock` guards who attaches and detaches, the holds and all deferred work;
 * `config_misc_cv` tells of their changes. Order: `config_misc_lock`, `alldevs_lock`.
 */
#pragma once

#include "dev/tree/autoconf.h"
#include "kern/sync/atomic_flags.h"
#include "kern/sync/condvar.h"
#include "kern/sync/localcount.h"
#include "kern/sync/mutex.h"

struct device_suspensor;
struct lwp;
struct pmf_qual;

inline constexpr int DEVICE_SUSPENSORS_MAX = 16;

/* Held by one thread at a time, as often as it likes, while the device changes its power state. */
struct device_lock {
    int dvl_nwait GUARDED_BY(dvl_mtx);
    int dvl_nlock GUARDED_BY(dvl_mtx);
    lwp *dvl_holder GUARDED_BY(dvl_mtx);
    kmutex dvl_mtx;
    kcondvar dvl_cv;
};

struct device {
    devhandle dv_handle;
    devclass dv_class;
    tailq_link<device> dv_list;
    cfdata *dv_cfdata;
    cfdriver *dv_cfdriver;
    cfattach *dv_cfattach;
    int dv_unit;
    char dv_xname[16];
    device *dv_parent;
    int dv_depth; /* below the root */
    atomic_flags dv_flags;
    void *dv_private;
    int *dv_locators;
    int dv_nlocators;
    prop_dictionary *dv_properties;
    localcount *dv_localcount; /* of device_lookup_acquire() */

    int dv_pending; /* reasons to wait for it at start-up */
    tailq_link<device> dv_pending_list;

    lwp *dv_attaching;
    bool dv_attach_failed; /* the driver has nothing to do with it any more */
    lwp *dv_detaching;
    bool dv_detach_committed; /* there is no way back */
    bool dv_detach_done;

    unsigned dv_activity_count;
    void (**dv_activity_handlers)(device *, int type);

    bool (*dv_driver_suspend)(device *, const pmf_qual *);
    bool (*dv_driver_resume)(device *, const pmf_qual *);
    bool (*dv_driver_shutdown)(device *, int how);
    bool (*dv_driver_child_register)(device *);

    void *dv_bus_private;
    bool (*dv_bus_suspend)(device *, const pmf_qual *);
    bool (*dv_bus_resume)(device *, const pmf_qual *);
    bool (*dv_bus_shutdown)(device *, int how);
    void (*dv_bus_deregister)(device *);

    void *dv_class_private;
    bool (*dv_class_suspend)(device *, const pmf_qual *);
    bool (*dv_class_resume)(device *, const pmf_qual *);
    void (*dv_class_deregister)(device *);

    std::uint64_t dv_add_gen;
    std::uint64_t dv_del_gen; /* 0: it lives */
    device_lock dv_lock;
    const device_suspensor *dv_bus_suspensors[DEVICE_SUSPENSORS_MAX];
    const device_suspensor *dv_driver_suspensors[DEVICE_SUSPENSORS_MAX];
    const device_suspensor *dv_class_suspensors[DEVICE_SUSPENSORS_MAX];

    /* The driver's array of units, when this was the last one: to be freed with it. */
    struct {
        device **dg_devs;
        int dg_ndevs;
    } dv_garbage;
};

using device_list = tailq<device, &device::dv_list>;

/* A table of entries; the list of them is searched in order. */
struct cftable {
    cfdata *ct_cfdata;
    tailq_link<cftable> ct_list;
};

extern list<cfdriver, &cfdriver::cd_list> allcfdrivers;
extern tailq<cftable, &cftable::ct_list> allcftables;
extern device_list alldevs;

extern "C" {
extern kmutex alldevs_lock;
extern kmutex config_misc_lock;
extern kcondvar config_misc_cv;
extern std::uint64_t alldevs_gen;
extern bool detachall; /* at shutdown also devices whose drivers do not offer it */
extern struct rndsource rnd_autoconf_source;
}

inline bool device_is_deleted(const device *dev)
{
    return dev->dv_del_gen != 0;
}

/* Call the function for each entry of each table. */
template <class Function>
void for_each_cfdata(Function function)
{
    for (cftable &table : allcftables)
        for (cfdata *cf = table.ct_cfdata; cf->cf_name; cf++)
            function(cf);
}

cfiattrdata const *find_iattr(const cfdriver *, const char *name);
bool cfparent_match(device *parent, const cfparent *);

void config_free_garbage(); /* the devices that are gone and that no walk sees any more */

device *config_devalloc(device *parent, cfdata *, const cfargs *);
void config_devlink(device *);
void config_devfree(device *);
void config_devdelete(device *); /* during a walk, which keeps the record */
cfdata *config_rootsearch(const char *name, void *aux);

void config_process_deferred_children(device *parent); /* of its attach */
void config_deferred(device *parent);                  /* of everything that waits */
void config_forget_deferred(device *);                 /* it is gone */

enum device_event : bool { DEVICE_DETACHED, DEVICE_ATTACHED };
void devmon_report_device(device *, device_event);
