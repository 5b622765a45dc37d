/*
 * For tests: PCI functions without hardware, on a bus whose bridge knows only them. A register has
 * a value and the bits of it that can be written.
 */
#pragma once

#include "dev/pci/pci.h"
#include "kern/alloc/kmem.h"

/* Plays a PCI bus for drivers and bus code by filling in a chipset tag whose functions end up
   here. A test plugs in functions, sets their registers and writable bits, and hands out `pc`.
   Reads and writes of configuration space find the function by its tag, and writes are also
   recorded in order. The tag points back to this object, which is why it cannot be copied. */
struct pci_test_bus {
    enum : int { DEVICES = 4, LAST = 32 };
    struct function {
        std::uint32_t value[PCI_SPACE_SIZE / 4];
        std::uint32_t writable[PCI_SPACE_SIZE / 4];
    };
    struct write {
        int reg;
        std::uint32_t value;
    };

    pci_chipset_tag pc;
    function *functions[DEVICES][PCI_FUNCTIONS];
    write writes[LAST]; /* the last ones */
    unsigned written;

    pci_test_bus()
        : pc{.pc_conf_v = this,
             .pc_bus_maxdevs = [](void *, int) { return int{DEVICES}; },
             .pc_make_tag = [](void *, int bus, int dev, int function) -> pci_tag {
                 /* Device 2, function 1 on bus 0 is 0x1100. decompose() and find() rely on these
                    places. */
                 return pci_tag(bus << 16 | dev << 11 | function << 8);
             },
             .pc_decompose_tag = decompose,
             .pc_conf_read = read,
             .pc_conf_write = write_register},
          functions{}, writes{}, written(0)
    {
    }
    ~pci_test_bus()
    {
        for (auto &device : functions)
            for (function *f : device)
                if (f)
                    kmem_delete(f);
    }
    pci_test_bus(const pci_test_bus &) = delete;
    pci_test_bus &operator=(const pci_test_bus &) = delete;

    function &plug(int dev, int number, std::uint32_t id)
    {
        /* The bus owns the function and frees it. Each place may be used once, as a second one
           would replace the first without freeing it. */
        function *f = functions[dev][number] = kmem_new<function>();
        f->value[0] = id;
        return *f;
    }

    /* Two bits are enough for the four devices, and keep the index within the table. */
    function *find(pci_tag tag) { return functions[tag >> 11 & 3][tag >> 8 & 7]; }

private:
    static void decompose(void *, pci_tag tag, int *bus, int *dev, int *function)
    {
        if (bus)
            *bus = int(tag >> 16);
        if (dev)
            *dev = int(tag >> 11 & 31);
        if (function)
            *function = int(tag >> 8 & 7);
    }
    static std::uint32_t read(void *v, pci_tag tag, int reg)
    {
        const function *f = static_cast<pci_test_bus *>(v)->find(tag);
        /* All ones is what a real bus gives where nothing answers. */
        return f ? f->value[reg / 4] : 0xffffffff;
    }
    static void write_register(void *v, pci_tag tag, int reg, std::uint32_t value)
    {
        auto *bus = static_cast<pci_test_bus *>(v);
        /* Recorded even if there is no such function. Write number 33 takes the place of the
           first. */
        bus->writes[bus->written++ % LAST] = {reg, value};
        if (function *f = bus->find(tag)) {
            const std::uint32_t mask = f->writable[reg / 4];
            /* With 0xf0 writable, writing 0x34 over 0x12 leaves 0x32. */
            f->value[reg / 4] = (f->value[reg / 4] & ~mask) | (value & mask);
        }
    }
};
