/*
 * Copies a PCI function's header and the control words of four capabilities into a structure, and
 * later writes them back. Both directions look the capabilities up again in the device, and share
 * one test for the PCI Express registers, so that they visit the same ones. A capture must come
 * before the restore, which takes its values unchecked. Fields of a capability that was not found
 * keep what the caller had in them.
 */
#include "dev/pci/capability.h"

/* The control registers of PCI Express, in the order in which they are saved. */
enum { DEVICE, LINK, SLOT, ROOT, DEVICE_2, LINK_2, EXPRESS_CONTROLS };
// Counted from the start of the capability and indexed by the enumeration above, so the two must
// keep the same order.
static constexpr std::uint8_t express_offset[EXPRESS_CONTROLS] = {0x08, 0x10, 0x18,
                                                                  0x1c, 0x28, 0x30};

// Decides from the capability's first word. For 0x00420010 the version is 2, the type 4 (root
// port) and bit 24 clear: all but SLOT are there.
static bool has_express_control(std::uint32_t express, int control)
{
    const pci_port type = pci_port_type(express);
    const bool linked = type != PCI_PORT_INTEGRATED && type != PCI_PORT_EVENT_COLLECTOR;
    const bool second = pci_express_version(express) >= 2;
    switch (control) {
    case LINK:
        return linked;
    case SLOT:
        return express >> 24 & 1;
    case ROOT:
        return type == PCI_PORT_ROOT || type == PCI_PORT_EVENT_COLLECTOR;
    case DEVICE_2:
        return second;
    case LINK_2:
        return second && linked;
    default:
        return true;
    }
}

static constexpr std::uint32_t MSI_ENABLE = 1 << 16, MSI_64 = 1 << 23, MSI_MASKING = 1 << 24;

void pci_conf_capture(const pci_chipset_tag *pc, pci_tag tag, pci_saved_conf *saved)
{
    int at;
    std::uint32_t first;

    for (int i = 0; i < 16; i++)
        saved->reg[i] = pci_conf_read(pc, tag, 4 * i);
    if (pci_get_capability(pc, tag, PCI_CAP_PCIX, nullptr, &first))
        saved->pcix_cmd = first;
    // The cast keeps the control half of each word and drops the upper half, which is mostly
    // status.
    if (pci_get_capability(pc, tag, PCI_CAP_EXPRESS, &at, &first))
        for (int i = 0; i < EXPRESS_CONTROLS; i++)
            if (has_express_control(first, i))
                saved->express[i] = std::uint16_t(pci_conf_read(pc, tag, at + express_offset[i]));
    if (pci_get_capability(pc, tag, PCI_CAP_MSI, &at, &first)) {
        saved->msi_ctl = first;
        saved->msi_addr_lo = pci_conf_read(pc, tag, at + 4);
        if (first & MSI_64)
            saved->msi_addr_hi = pci_conf_read(pc, tag, at + 8);
        // A 64-bit address has its upper half at 8 and pushes the data to 12. With the capability
        // at 0x50 the data is at 0x5c, otherwise at 0x58; the mask follows it.
        const int data = at + (first & MSI_64 ? 12 : 8);
        saved->msi_data = pci_conf_read(pc, tag, data);
        if (first & MSI_MASKING)
            saved->msi_mask = pci_conf_read(pc, tag, data + 4);
    }
    if (pci_get_capability(pc, tag, PCI_CAP_MSIX, nullptr, &first))
        saved->msix_ctl = first;
}

/* Messages stay off until all that they need is there again. */
static void restore_msi(const pci_chipset_tag *pc, pci_tag tag, const pci_saved_conf *saved, int at,
                        std::uint32_t now)
{
    // The layout comes from the saved word, as that is how the fields were captured.
    const bool wide = saved->msi_ctl & MSI_64;
    const int data = at + (wide ? 12 : 8);

    pci_conf_write(pc, tag, at, now & ~MSI_ENABLE);
    pci_conf_write(pc, tag, at + 4, saved->msi_addr_lo);
    if (wide)
        pci_conf_write(pc, tag, at + 8, saved->msi_addr_hi);
    pci_conf_write(pc, tag, data, saved->msi_data);
    if (saved->msi_ctl & MSI_MASKING)
        pci_conf_write(pc, tag, data + 4, saved->msi_mask);
    // Last, since this may set the enable bit again.
    pci_conf_write(pc, tag, at, saved->msi_ctl);
}

void pci_conf_restore(const pci_chipset_tag *pc, pci_tag tag, const pci_saved_conf *saved)
{
    int at;
    std::uint32_t first;

    /* From the end: decoding is switched on when the addresses are right. */
    for (int i = 15; i >= 0; i--)
        if (pci_conf_read(pc, tag, 4 * i) != saved->reg[i])
            pci_conf_write(pc, tag, 4 * i, saved->reg[i]);
    if (pci_get_capability(pc, tag, PCI_CAP_PCIX, &at, nullptr))
        pci_conf_write(pc, tag, at, saved->pcix_cmd);
    // The saved halves widen with zeros above, so status bits that are cleared by writing one stay
    // as they are.
    if (pci_get_capability(pc, tag, PCI_CAP_EXPRESS, &at, &first))
        for (int i = 0; i < EXPRESS_CONTROLS; i++)
            if (has_express_control(first, i))
                pci_conf_write(pc, tag, at + express_offset[i], saved->express[i]);
    if (pci_get_capability(pc, tag, PCI_CAP_MSI, &at, &first))
        restore_msi(pc, tag, saved, at, first);
    if (pci_get_capability(pc, tag, PCI_CAP_MSIX, &at, nullptr))
        pci_conf_write(pc, tag, at, saved->msix_ctl);
}
