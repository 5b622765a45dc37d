#include "dev/pci/capability.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "machine/machdep.h"

static auto reader(const pci_chipset_tag *pc, pci_tag tag)
{
    return [pc, tag](int reg) { return pci_conf_read(pc, tag, reg); };
}

template <class Walk>
static bool found(const Walk &walk, int *offset, std::uint32_t *value)
{
    if (offset)
        *offset = walk.offset();
    if (value)
        *value = walk.word();
    return true;
}

static bool has_capabilities(const pci_chipset_tag *pc, pci_tag tag)
{
    return pci_conf_read(pc, tag, PCI_COMMAND) & PCI_STATUS_CAPABILITIES;
}

bool pci_get_capability(const pci_chipset_tag *pc, pci_tag tag, unsigned id, int *offset,
                        std::uint32_t *value)
{
    if (!has_capabilities(pc, tag))
        return false;
    const int pointer = pci_capability_pointer(pci_conf_read(pc, tag, PCI_HEADER));
    if (pointer < 0)
        return false;

    pci_capability_walk walk(PCI_STANDARD_LIST, pci_conf_read(pc, tag, pointer), reader(pc, tag));
    while (walk.next())
        if ((walk.word() & 0xff) == id)
            return found(walk, offset, value);
    if (walk.broken()) {
        int bus, device, function;
        pc->pc_decompose_tag(pc->pc_conf_v, tag, &bus, &device, &function);
        printf("Skipping broken PCI header on %d:%d:%d\n", bus, device, function);
    }
    return false;
}

bool pci_get_ht_capability(const pci_chipset_tag *pc, pci_tag tag, unsigned type, int *offset,
                           std::uint32_t *value)
{
    int first;
    if (!pci_get_capability(pc, tag, PCI_CAP_HYPERTRANSPORT, &first, nullptr))
        return false;
    pci_capability_walk walk(PCI_STANDARD_LIST, unsigned(first), reader(pc, tag));
    while (walk.next())
        if ((walk.word() & 0xff) == PCI_CAP_HYPERTRANSPORT && pci_ht_type(walk.word()) == type)
            return found(walk, offset, value);
    return false;
}

bool pci_get_ext_capability(const pci_chipset_tag *pc, pci_tag tag, unsigned id, int *offset,
                            std::uint32_t *value)
{
    if (!pci_get_capability(pc, tag, PCI_CAP_EXPRESS, nullptr, nullptr))
        return false;
    const std::uint32_t first = pci_conf_read(pc, tag, PCI_EXTENDED);
    if (first == 0 || first == 0xffffffff)
        return false;
    pci_capability_walk walk(PCI_EXTENDED_LIST, PCI_EXTENDED, reader(pc, tag));
    while (walk.next())
        if ((walk.word() & 0xffff) == id)
            return found(walk, offset, value);
    return false;
}

int pci_msi_count(const pci_chipset_tag *pc, pci_tag tag)
{
    std::uint32_t msi;
    if (!pci_get_capability(pc, tag, PCI_CAP_MSI, nullptr, &msi))
        return 0;
    const int count = 1 << (msi >> 17 & 7);
    if (count > 32) {
        aprint_error("detect an illegal device! The device use reserved MMC values.\n");
        return 0;
    }
    return count;
}

int pci_msix_count(const pci_chipset_tag *pc, pci_tag tag)
{
    std::uint32_t msix;
    if (!pci_get_capability(pc, tag, PCI_CAP_MSIX, nullptr, &msix))
        return 0;
    return int(msix >> 16 & 0x7ff) + 1;
}

static constexpr std::uint32_t VPD_FLAG = 0x80000000;
static constexpr int VPD_LAST = 0x7fff;

/* Sends an order for a word, and waits until its flag has turned over. */
static bool vpd_order(const pci_chipset_tag *pc, pci_tag tag, int capability, int address,
                      std::uint32_t flag, unsigned microseconds)
{
    if (address > VPD_LAST)
        return false;
    const std::uint32_t rest = pci_conf_read(pc, tag, capability) & 0xffff;
    pci_conf_write(pc, tag, capability, flag | std::uint32_t(address) << 16 | rest);
    for (int polls = 0; polls < 20; polls++) {
        delay(microseconds);
        if ((pci_conf_read(pc, tag, capability) & VPD_FLAG) != flag)
            return true;
    }
    return false;
}

int pci_vpd_read(const pci_chipset_tag *pc, pci_tag tag, int offset, int count, std::uint32_t *data)
{
    int at;
    KASSERT_TEXT(data, "data != NULL");
    KASSERT((offset + count) < 0x7fff);
    if (!pci_get_capability(pc, tag, PCI_CAP_VPD, &at, nullptr))
        return 1;
    for (int i = 0; i < count; i++) {
        if (!vpd_order(pc, tag, at, offset + 4 * i, 0, 4))
            return 1;
        data[i] = pci_conf_read(pc, tag, at + 4);
    }
    return 0;
}

int pci_vpd_write(const pci_chipset_tag *pc, pci_tag tag, int offset, int count,
                  const std::uint32_t *data)
{
    int at;
    KASSERT_TEXT(data, "data != NULL");
    KASSERT((offset + count) < 0x7fff);
    if (!pci_get_capability(pc, tag, PCI_CAP_VPD, &at, nullptr))
        return 1;
    for (int i = 0; i < count; i++) {
        pci_conf_write(pc, tag, at + 4, data[i]);
        if (!vpd_order(pc, tag, at, offset + 4 * i, VPD_FLAG, 1))
            return 1;
    }
    return 0;
}
