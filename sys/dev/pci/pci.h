/*
 * PCI. A host bridge describes itself by a `pci_chipset_tag`, its way to configuration space and
 * to interrupts, and attaches a bus below itself. The bus finds all functions behind the bridge
 * and offers each to the drivers with its `pci_child_args`.
 *
 * A function's `pci_tag` is the bridge's own way to write bus, device and function; nobody else
 * looks into it. Buses are walked while devices are being configured, by one thread at a time.
 */
#pragma once

#include "dev/pci/registers.h"
#include "dev/pci/saved_conf.h"
#include "dev/tree/device.h"
#include "machine/bus_space.h"

struct bus_dma_tag;
struct cfattach;
struct cfdriver;
struct evcnt;
struct modinfo;
struct pci_child_args;
struct pcibus_args;

using pci_tag = std::uint32_t;
using pci_intr_handle = std::uint32_t;

struct pci_chipset_tag {
    void *pc_conf_v; /* the first argument of the operations on configuration space */
    void (*pc_attach_hook)(void *, device *parent, device *self, const pcibus_args *);
    int (*pc_bus_maxdevs)(void *, int bus);
    pci_tag (*pc_make_tag)(void *, int bus, int device, int function);
    void (*pc_decompose_tag)(void *, pci_tag, int *bus, int *device, int *function);
    std::uint32_t (*pc_conf_read)(void *, pci_tag, int reg);
    void (*pc_conf_write)(void *, pci_tag, int reg, std::uint32_t);

    void *pc_intr_v; /* and of these, but for the first */
    int (*pc_intr_map)(const pci_child_args *, pci_intr_handle *);
    const char *(*pc_intr_string)(void *, pci_intr_handle, char *buffer, std::size_t);
    const evcnt *(*pc_intr_evcnt)(void *, pci_intr_handle);
    void *(*pc_intr_establish)(void *, pci_intr_handle, int level, int (*)(void *), void *);
    void (*pc_intr_disestablish)(void *, void *cookie);
    void (*pc_conf_interrupt)(void *, int bus, int device, int pin, int swizzle, int *line);
};

inline std::uint32_t pci_conf_read(const pci_chipset_tag *pc, pci_tag tag, int reg)
{
    return pc->pc_conf_read(pc->pc_conf_v, tag, reg);
}
inline void pci_conf_write(const pci_chipset_tag *pc, pci_tag tag, int reg, std::uint32_t value)
{
    pc->pc_conf_write(pc->pc_conf_v, tag, reg, value);
}
inline pci_tag pci_make_tag(const pci_chipset_tag *pc, int bus, int device, int function)
{
    return pc->pc_make_tag(pc->pc_conf_v, bus, device, function);
}

/* What a bus can do. */
enum : int {
    PCIBUS_IO_ENABLED = 0x01,
    PCIBUS_MEM_ENABLED = 0x02,
    PCIBUS_READ_LINE_OK = 0x04,
    PCIBUS_READ_MULTIPLE_OK = 0x08,
    PCIBUS_WRITE_INVALIDATE_OK = 0x10,
    PCIBUS_BURSTS_OK = PCIBUS_READ_LINE_OK | PCIBUS_READ_MULTIPLE_OK | PCIBUS_WRITE_INVALIDATE_OK,
};

/* What a bridge tells the bus below it. */
struct pcibus_args {
    const bus_space_tag *pba_iot; /* null: the bridge has no I/O space */
    const bus_space_tag *pba_memt;
    bus_dma_tag *pba_dmat;
    bus_dma_tag *pba_dmat64;
    const pci_chipset_tag *pba_pc;
    int pba_flags;
    int pba_bus;
    pci_tag pba_bridgetag; /* 0: directly behind the host bridge */
    int pba_intrswiz;      /* how far interrupt pins are rotated on their way up */
    pci_tag pba_intrtag;   /* where interrupts seem to come from */
};

struct pci_child_args {
    const bus_space_tag *pa_iot;
    const bus_space_tag *pa_memt;
    bus_dma_tag *pa_dmat;
    bus_dma_tag *pa_dmat64;
    const pci_chipset_tag *pa_pc;
    int pa_flags; /* without bursts when the function knows no cache line size */
    int pa_bus;
    int pa_device;
    int pa_function;
    pci_tag pa_tag;
    std::uint32_t pa_id;
    std::uint32_t pa_class;
    int pa_intrswiz;
    pci_tag pa_intrtag;
    std::uint8_t pa_intrpin; /* as it arrives at the bridge: 0 none, 1 to 4 */
    std::uint8_t pa_intrline;
    std::uint8_t pa_rawintrpin;
};

/* Memory that a function shows on the bus. */
struct pci_bar_range {
    bus_addr_t base;
    bus_size_t size; /* 0: the end of the list */
    int map_flags;   /* BUS_SPACE_MAP_* */
};

enum : int { PCI_DEVICES = 32, PCI_FUNCTIONS = 8, PCI_RANGES = 8 };

/* A place on the bus. It is free while `c_dev` is null. */
struct pci_child_slot {
    device *c_dev;
    bool c_power_ok; /* the function has power states */
    int c_power_state;
    pci_saved_conf c_saved_conf; /* as the function was found */
    pci_bar_range c_ranges[PCI_RANGES];
};

struct pci_bus_softc {
    device *sc_dev;
    pcibus_args sc_bus;
    int sc_maxndevs;
    pci_child_slot sc_children[PCI_DEVICES][PCI_FUNCTIONS];
};

using pci_match_t = int (*)(const pci_child_args *);

extern cfdriver pci_cd;
extern cfattach pci_ca;
extern const modinfo pci_modinfo;

extern "C" {
extern int pci_config_dump; /* print the configuration space of every function that is found */

int pcibusprint(void *args, const char *parent);
int pciprint(void *args, const char *parent);

/*
 * Without a match function, attach what is new, and answer 0. With one, attach nothing and answer
 * what it says of the first function that it wants, with that function's arguments. Locators of
 * -1 stand for any device and any function.
 */
int pci_enumerate_bus(pci_bus_softc *, const int *locators, pci_match_t, pci_child_args *);
int pci_probe_device(pci_bus_softc *, pci_tag, pci_match_t, pci_child_args *);
int pci_find_device(pci_child_args *, pci_match_t); /* on all buses: 1 or 0 */
int default_pci_bus_devorder(const pci_chipset_tag *, int bus, std::uint8_t *devices, int count);
int pci_dma64_available(const pci_child_args *);
}
