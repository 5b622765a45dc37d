/*
 * Attaches the devices on the chip and gives their drivers register access and interrupts.
 * `arbus_attach` walks the platform's table, enables each device and offers it to
 * autoconfiguration with its address, tags and interrupt numbers. Drivers can match by name and
 * hand those numbers to `arbus_intr_establish`. The cookie they get back remembers which
 * controller holds the handler, so that it can be removed there. All of this relies on
 * `platformsw` being set.
 */
#include "arch/mips/atheros/arbus.h"
#include "arch/mips/atheros/platform.h"
#include "arch/mips/bus/dma.h"
#include "arch/mips/bus/memory_space.h"
#include "dev/tree/autoconf.h"
#include "kern/alloc/kmem.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"

namespace
{

// What both byte orders have in common: a window over the low 512 MiB and no extent. As
// `extent_of` ignores its argument, the tags below can be made with a null one.
struct chip_registers {
    static constexpr const char *window_name = "arbus_bus_mem_";
    static constexpr const char *unmap_name = "arbus_bus_mem_unmap";
    static constexpr bus_addr_t start = 0;
    static constexpr bus_addr_t end = 0x1fffffff;
    static extent *extent_of(void *) { return nullptr; }
};

struct big_endian_registers : chip_registers {
    static constexpr const char *name = "arbus_bus_mem_";
    static constexpr bool swapped = false;
};

struct little_endian_registers : chip_registers {
    static constexpr const char *name = "arbusle_bus_mem_";
    static constexpr bool swapped = true;
};

// At most one of `cirq` and `mirq` is 0 or more, and it tells which controller `handler` belongs
// to.
struct arbus_intrhand {
    int cirq;
    int mirq;
    void *handler;
};

} // namespace

static constinit const bus_space_tag arbus_mbst = memory_space<big_endian_registers>::tag(nullptr);
constinit const bus_space_tag arbus_mbst_le = memory_space<little_endian_registers>::tag(nullptr);
static constinit bus_dma_tag arbus_mdt = mips_bus_dma_operations;

const bus_space_tag *arbus_get_bus_space_tag()
{
    return &arbus_mbst;
}

bus_dma_tag *arbus_get_bus_dma_tag()
{
    return &arbus_mdt;
}

void *arbus_intr_establish(int cirq, int mirq, int (*function)(void *), void *argument)
{
    // Allocated before a controller is touched, so that a lack of memory leaves nothing to undo.
    auto *cookie = kmem_new<arbus_intrhand>(KM_NOSLEEP);
    if (!cookie)
        return nullptr;
    cookie->cirq = cookie->mirq = -1;
    const auto *intrsw = platformsw->apsw_intrsw;
    if (mirq >= 0) {
        cookie->mirq = mirq;
        cookie->handler = intrsw->aisw_misc_establish(mirq, function, argument);
    } else if (cirq >= 0) {
        cookie->cirq = cirq;
        cookie->handler = intrsw->aisw_cpu_establish(cirq, function, argument);
    } else {
        // With both numbers still -1, `arbus_intr_disestablish` will only free this cookie.
        return cookie;
    }
    // The caller sees null for this failure too, and has nothing to free.
    if (!cookie->handler) {
        kmem_delete(cookie);
        return nullptr;
    }
    return cookie;
}

void arbus_intr_disestablish(void *arg)
{
    auto *cookie = static_cast<arbus_intrhand *>(arg);
    if (cookie->mirq >= 0)
        platformsw->apsw_intrsw->aisw_misc_disestablish(cookie->handler);
    else if (cookie->cirq >= 0)
        platformsw->apsw_intrsw->aisw_cpu_disestablish(cookie->handler);
    // The cookie is gone after this, so it must be given back only once.
    kmem_delete(cookie);
}

int arbus_match_by_name(device *, cfdata *cf, void *aux)
{
    const auto *aa = static_cast<const arbus_attach_args *>(aux);
    bus_space_handle handle;
    // The name is compared first, so registers are mapped on trial only for a device of this
    // driver.
    if (strcmp(aa->aa_name, cf->cf_name) != 0 ||
        bus_space_map(aa->aa_bst, aa->aa_addr, aa->aa_size, 0, &handle) != 0)
        return 0;
    // The mapping was only a test; a driver's attach function makes its own.
    bus_space_unmap(aa->aa_bst, handle, aa->aa_size);
    return 1;
}

static int arbus_match(device *, cfdata *, void *)
{
    return 1;
}

static int arbus_print(void *aux, const char *parent)
{
    const auto *aa = static_cast<const arbus_attach_args *>(aux);
    // Autoconfiguration passes the parent's name only when no driver took the device; otherwise
    // the line has already begun.
    if (parent)
        aprint_normal("%s at %s", aa->aa_name, parent);
    if (aa->aa_addr)
        aprint_normal(" addr 0x%llx", static_cast<unsigned long long>(aa->aa_addr));
    // 0 is a valid line, so only negative numbers count as none.
    if (aa->aa_cirq >= 0)
        aprint_normal(" cpu irq %d", aa->aa_cirq);
    if (aa->aa_mirq >= 0)
        aprint_normal(" misc irq %d", aa->aa_mirq);
    return UNCONF;
}

static void arbus_attach(device *, device *self, void *)
{
    aprint_normal("\n");
    for (const atheros_device *adv = platformsw->apsw_devices; adv->adv_name; adv++) {
        // Lives for one turn of the loop: drivers copy what they keep, as `arpci_attach` does.
        arbus_attach_args aa = {
            .aa_name = adv->adv_name,
            .aa_bst = &arbus_mbst,
            .aa_bst_le = &arbus_mbst_le,
            .aa_dmat = &arbus_mdt,
            .aa_addr = adv->adv_addr,
            .aa_size = adv->adv_size,
            .aa_cirq = adv->adv_cirq,
            .aa_mirq = adv->adv_mirq,
        };
        // Enabled before it is offered, as matching may already map the registers. A device that
        // fails is skipped and the rest still attach.
        if (platformsw->apsw_enable_device(adv) != 0)
            continue;
        // The address is the locator, so a configuration can tell apart devices of one name, such
        // as the two "age".
        const int locators[] = {int(adv->adv_addr)};
        const cfargs args = {.submatch = config_stdsubmatch, .locators = locators};
        config_found(self, &aa, arbus_print, &args);
    }
}

constinit cfattach arbus_ca = {
    .ca_name = "arbus",
    .ca_flags = DVF_PRIV_ALLOC,
    .ca_match = arbus_match,
    .ca_attach = arbus_attach,
};
