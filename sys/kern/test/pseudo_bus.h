/*
 * For tests: a bus without hardware. It has a few slots, and a driver for what is plugged into
 * them; what hangs on a device can be a bus again.
 */
#pragma once

#include "dev/power/pmf.h"
#include "dev/switch/conf.h"
#include "dev/tree/device_impl.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/sched/sched.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"

namespace pseudo_bus
{

inline constexpr std::uint32_t ALIVE = 0x616c6976;

struct softc {
    std::uint32_t state; /* ALIVE between attach and detach */
    int slot;
    int suspended;
};

/* What the drivers do beyond the least; a test sets it before it begins. */
using detach_function = int(device *, int flags);
inline constinit detach_function *on_detach = nullptr;
using attach_function = void(device *);
inline constinit attach_function *on_attach = nullptr;

inline softc *of(device *dev)
{
    return static_cast<softc *>(device_private(dev));
}

inline bool suspend(device *dev, const pmf_qual *)
{
    KCHECK_EQ(of(dev)->state, ALIVE);
    KCHECK_EQ(of(dev)->suspended++, 0);
    yield(); /* the device stays until this is done */
    KCHECK_EQ(of(dev)->state, ALIVE);
    return true;
}

inline bool resume(device *dev, const pmf_qual *)
{
    KCHECK_EQ(of(dev)->state, ALIVE);
    KCHECK_EQ(--of(dev)->suspended, 0);
    return true;
}

inline void attach(device *parent, device *self, void *aux)
{
    aprint_normal("\n");
    *of(self) = {ALIVE, aux ? *static_cast<int *>(aux) : -1, 0};
    if (parent)
        KCHECK_EQ(device_locator(self, 0), of(self)->slot);
    pmf_device_register(self, suspend, resume);
    if (on_attach)
        on_attach(self);
}

inline int detach(device *self, int flags)
{
    if (int error = config_detach_children(self, flags))
        return error;
    if (on_detach)
        if (int error = on_detach(self, flags))
            return error;
    pmf_device_deregister(self);
    KCHECK_EQ(of(self)->state, ALIVE);
    of(self)->state = 0;
    return 0;
}

/* An entry for one slot goes before those for any. */
inline int match(device *, cfdata *cf, void *)
{
    return cf->cf_loc && cf->cf_loc[0] != -1 ? 2 : 1;
}

inline constexpr cflocdesc slots[] = {{"slot", "-1", -1}};
inline constexpr cfiattrdata slot_iattr = {"slot", 1, slots};
inline constexpr const cfiattrdata *interfaces[] = {&slot_iattr, nullptr};
inline constinit cfdriver bus_cd = {.cd_name = "tbus", .cd_attrs = interfaces};
inline constinit cfdriver card_cd = {.cd_name = "tcard", .cd_attrs = interfaces};
inline constinit cfdriver *const drivers[] = {&bus_cd, &card_cd, nullptr};

#define PSEUDO_ATTACHMENT(name)                                                                    \
    {.ca_name = name,                                                                              \
     .ca_devsize = sizeof(softc),                                                                  \
     .ca_flags = DVF_PRIV_ALLOC,                                                                   \
     .ca_match = match,                                                                            \
     .ca_attach = attach,                                                                          \
     .ca_detach = detach}
inline constinit cfattach bus_ca = PSEUDO_ATTACHMENT("tbus");
inline constinit cfattach card_ca = PSEUDO_ATTACHMENT("tcard");
inline constinit cfattach *const bus_attachments[] = {&bus_ca, nullptr};
inline constinit cfattach *const card_attachments[] = {&card_ca, nullptr};
inline constinit const cfattachinit_entry attachments[] = {
    {"tbus", bus_attachments}, {"tcard", card_attachments}, {}};

inline constexpr int any_slot[] = {-1};
inline constinit cfparent in_slot = {"slot", nullptr, DVUNIT_ANY};
inline constinit cfdata table[] = {
    {"tbus", "tbus", 0, FSTATE_STAR, nullptr, 0, nullptr},
    {"tcard", "tcard", 2, FSTATE_STAR, any_slot, 0, &in_slot}, /* units from 2 on */
    {},
};

/*
 * The drivers, for a scope, and nothing on the console about what attaches. Meanwhile a more
 * urgent thread gets the processor at once, even in the kernel.
 */
class drivers_present
{
public:
    drivers_present() : howto_(boothowto), preemption_(sched_kpreempt_pri)
    {
        boothowto |= HOWTO_SILENT;
        sched_kpreempt_pri = 0;
        on_attach = nullptr;
        on_detach = nullptr;
        KCHECK_EQ(config_init_component(drivers, attachments, table), 0);
    }
    ~drivers_present()
    {
        KCHECK_EQ(config_fini_component(drivers, attachments, table), 0);
        KCHECK_EQ(bus_cd.cd_devs, nullptr);
        KCHECK_EQ(card_cd.cd_devs, nullptr);
        boothowto = howto_;
        sched_kpreempt_pri = preemption_;
    }
    drivers_present(const drivers_present &) = delete;
    drivers_present &operator=(const drivers_present &) = delete;

private:
    const int howto_, preemption_;
};

inline device *new_bus()
{
    return config_attach_pseudo(&table[0]);
}

inline device *plug(device *into, int slot)
{
    const int locators[] = {slot};
    const cfargs args = {.submatch = config_stdsubmatch, .locators = locators};
    return config_found(into, &slot, nullptr, &args);
}

} // namespace pseudo_bus
