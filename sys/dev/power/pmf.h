/*
 * Power management. A device is suspended on three levels, one after the other: its class (for
 * instance network interfaces), its driver, its bus; and resumed in the opposite order. A driver
 * registers what there is to do on its level, and its bus and class on theirs.
 *
 * Who suspends a device names itself, a suspensor. It stays suspended until the last of those
 * that hold it has let go.
 */
#pragma once

#include "dev/tree/device.h"

/* From where on handlers are called; a lower level only changes its state. */
enum devact_level : int {
    DEVACT_LEVEL_CLASS = 0,
    DEVACT_LEVEL_DRIVER = 1,
    DEVACT_LEVEL_BUS = 2,
};

struct device_suspensor {
    const device_suspensor *ds_delegator; /* on whose behalf; or null */
    char ds_name[32];
};

struct pmf_qual {
    const device_suspensor *pq_suspensor;
    devact_level pq_actlvl;
};

extern "C" {
void pmf_init();

extern const device_suspensor device_suspensor_system, device_suspensor_self,
    device_suspensor_drvctl;
extern const pmf_qual PMF_Q_NONE, PMF_Q_SELF, PMF_Q_DRVCTL;

/* Always true. The handlers answer whether it worked; null: there is nothing to do. */
bool pmf_device_register1(device *, bool (*suspend)(device *, const pmf_qual *),
                          bool (*resume)(device *, const pmf_qual *),
                          bool (*shutdown)(device *, int how));
void pmf_device_deregister(device *);
void device_pmf_bus_register(device *, void *, bool (*suspend)(device *, const pmf_qual *),
                             bool (*resume)(device *, const pmf_qual *),
                             bool (*shutdown)(device *, int how), void (*deregister)(device *));
void device_pmf_class_register(device *, void *, bool (*suspend)(device *, const pmf_qual *),
                               bool (*resume)(device *, const pmf_qual *),
                               void (*deregister)(device *));
void device_pmf_driver_set_child_register(device *, bool (*)(device *));
void *device_pmf_bus_private(device *);
void *device_pmf_class_private(device *);
bool device_pmf_is_registered(device *);
bool device_activation(device *, devact_level);

/* Recursive. False: the device has no handlers any more. */
bool device_pmf_lock(device *);
void device_pmf_unlock(device *);

bool device_pmf_bus_resume(device *, const pmf_qual *); /* only that level */
bool pmf_device_suspend(device *, const pmf_qual *);
bool pmf_device_resume(device *, const pmf_qual *);
bool pmf_device_recursive_suspend(device *, const pmf_qual *); /* what hangs on it first */
bool pmf_device_recursive_resume(device *, const pmf_qual *);  /* what it hangs on first */
bool pmf_device_descendants_release(device *, const pmf_qual *);
bool pmf_device_descendants_resume(device *, const pmf_qual *);
bool pmf_device_subtree_release(device *, const pmf_qual *);
bool pmf_device_subtree_resume(device *, const pmf_qual *);
void pmf_qual_recursive_copy(pmf_qual *, const pmf_qual *);
void pmf_self_suspensor_init(device *, device_suspensor *, pmf_qual *);

bool pmf_system_suspend(const pmf_qual *);
bool pmf_system_resume(const pmf_qual *);
bool pmf_system_bus_resume(const pmf_qual *);
bool pmf_system_shutdown(int how);

/* Events, told to those who registered for them, in a thread. */
enum pmf_event : int {
    PMFE_DISPLAY_OFF = 4, /* nobody has touched an input device for a while */
};
bool pmf_event_inject(device *, int event); /* a null device: only global handlers get it */
bool pmf_event_register(device *, int event, void (*)(device *), bool global);
void pmf_event_deregister(device *, int event, void (*)(device *), bool global);

/* Activity of input devices. */
bool device_active(device *, int type);
bool device_active_register(device *, void (*)(device *, int type));
void device_active_deregister(device *, void (*)(device *, int type));
bool pmf_class_input_register(device *);
bool pmf_class_display_register(device *);

const char *pmf_get_platform(const char *key); /* null: unknown */
bool pmf_set_platform(const char *key, const char *value);
}

inline bool pmf_device_register(device *dev, bool (*suspend)(device *, const pmf_qual *),
                                bool (*resume)(device *, const pmf_qual *))
{
    return pmf_device_register1(dev, suspend, resume, nullptr);
}
