/*
 * Autoconfiguration. Devices are found from the top down: a driver that attaches offers each
 * child that it sees with a description, its attach arguments, and the best entry of the
 * configuration tables that may sit there is attached.
 *
 * Whoever adds a driver writes a `cfdriver`, a `cfattach` with its routines, and an entry in
 * the board's table (arch/velmora/conf).
 */
#pragma once

#include "dev/tree/device.h"
#include "lib/libkern/list.h"

enum cfstate : std::uint8_t {
    FSTATE_NOTFOUND = 0, /* attaches once, and has not yet */
    FSTATE_FOUND = 1,
    FSTATE_STAR = 2, /* attaches any number of times */
    FSTATE_DNOTFOUND = 3,
    FSTATE_DSTAR = 4, /* these two are disabled */
};

/* What an entry attaches to. */
struct cfparent {
    const char *cfp_iattr;  /* the interface that the parent offers */
    const char *cfp_parent; /* the parent's driver; null: any */
    int cfp_unit;           /* DVUNIT_ANY: any */
};
inline constexpr int DVUNIT_ANY = -1;

/* An entry of a configuration table, which ends with one that has no name. */
struct cfdata {
    const char *cf_name;   /* the driver */
    const char *cf_atname; /* its attachment */
    std::uint32_t cf_unit : 24;
    std::uint32_t cf_fstate : 8;
    const int *cf_loc; /* a locator for each that the parent's interface has */
    int cf_flags;
    const cfparent *cf_pspec; /* null: a root */
};

struct cflocdesc {
    const char *cl_name;
    const char *cl_defaultstr; /* null: it must be given */
    int cl_default;
};

/* An interface that a driver offers to its children, and how they are told apart. */
struct cfiattrdata {
    const char *ci_name;
    int ci_loclen;
    const cflocdesc *ci_locdesc;
};

/* Flags of devices and, as initial ones, of attachments. */
enum : int {
    DVF_ACTIVE = 0x1,     /* cleared when the device leaves */
    DVF_PRIV_ALLOC = 0x2, /* the private area comes with the device: every attachment has this */
    DVF_POWER_HANDLERS = 0x4,
    DVF_CLASS_SUSPENDED = 0x8,
    DVF_DRIVER_SUSPENDED = 0x10,
    DVF_BUS_SUSPENDED = 0x20,
    DVF_DETACH_SHUTDOWN = 0x80, /* may be detached when the system goes down */
};

enum devact : int {
    DVACT_DEACTIVATE = 0, /* the hardware is gone: fail everything, wait for nothing */
};

/* Flags of detaching. */
enum : int {
    DETACH_FORCE = 0x1,
    DETACH_QUIET = 0x2,
    DETACH_SHUTDOWN = 0x4,
    DETACH_POWEROFF = 0x8,
};

/* One way of attaching a driver. The last four routines may be absent. */
struct cfattach {
    const char *ca_name;
    list_link<cfattach> ca_list;
    std::size_t ca_devsize; /* of the private area */
    int ca_flags;
    int (*ca_match)(device *parent, cfdata *, void *aux); /* 0: no; else the larger, the better */
    void (*ca_attach)(device *parent, device *self, void *aux);
    int (*ca_detach)(device *self, int flags);
    int (*ca_activate)(device *self, devact);
    int (*ca_rescan)(device *self, const char *interface, const int *locators);
    void (*ca_childdetached)(device *self, device *child);
};

struct cfdriver {
    list_link<cfdriver> cd_list;
    list<cfattach, &cfattach::ca_list> cd_attach;
    device **cd_devs; /* by unit; null where one is free */
    const char *cd_name;
    devclass cd_class;
    int cd_ndevs;
    const cfiattrdata *const *cd_attrs; /* ends with null; may be null itself */
};

/* What a bus says about a child beside its attach arguments. */
struct cfargs {
    int (*submatch)(device *parent, cfdata *, const int *locators, void *aux) = nullptr;
    int (*search)(device *parent, cfdata *, const int *locators, void *aux) = nullptr;
    const char *iattr = nullptr;
    const int *locators = nullptr;
    devhandle handle = {};
};

/* What a print function answers for a device that nobody wants. */
enum : int { QUIET = 0, UNCONF = 1, UNSUPP = 2 };
using cfprint_t = int (*)(void *aux, const char *parent); /* null parent: it is attaching */

extern "C" {
/* Finds and attaches a driver for a child. Null: nobody wants it. The arguments may be null. */
device *config_found(device *parent, void *aux, cfprint_t, const cfargs *);
cfdata *config_search(device *parent, void *aux, const cfargs *);
device *config_attach(device *parent, cfdata *, void *aux, cfprint_t, const cfargs *);
int config_match(device *parent, cfdata *, void *aux);
int config_probe(device *parent, cfdata *, void *aux);
int config_stdsubmatch(device *parent, cfdata *, const int *locators, void *aux);
bool ifattr_match(const char *wanted, const char *attribute);

/* The root of the tree, and with it all devices. Null: no driver wants it. */
device *config_rootfound(const char *name, void *aux);
device *config_attach_pseudo(cfdata *);

/* 0, or why the device stays. Sleeps until nobody uses it. */
int config_detach(device *, int flags);
int config_detach_children(device *parent, int flags);
int config_deactivate(device *); /* with all below it; the first error */
void config_detach_commit(device *);
/*
 * For a driver that attaches and cannot use the device: its detach routine, if it has one, gives
 * back what it took. The device stays in the tree, deactivated, where nobody can open it.
 */
void config_attach_failed(device *);
void null_childdetached(device *parent, device *child);

/* Start-up waits for devices that are still being configured. */
void config_pending_incr(device *);
void config_pending_decr(device *);

/* Call the function when the parent has attached, interrupts work, or the root is mounted. */
void config_defer(device *, void (*)(device *));
void config_interrupts(device *, void (*)(device *));
void config_mountroot(device *, void (*)(device *));
int config_finalize_register(device *, int (*)(device *)); /* until all of them answer 0 */

int config_cfdriver_attach(cfdriver *);
int config_cfdriver_detach(cfdriver *);
int config_cfattach_attach(const char *driver, cfattach *);
int config_cfattach_detach(const char *driver, cfattach *);
cfdriver *config_cfdriver_lookup(const char *name);
cfattach *config_cfattach_lookup(const char *driver, const char *attachment);
}
