/*
 * Capabilities: records in a function's configuration space, each with the offset of the next.
 * The standard ones stand behind the header, the extended ones of PCI Express from 0x100 on.
 */
#pragma once

#include "dev/pci/pci.h"

/* Where the offset of the next one stands in the first word. */
struct pci_list_layout {
    unsigned lowest; /* where capabilities may stand */
    unsigned shift;
    unsigned mask;
};
inline constexpr pci_list_layout PCI_STANDARD_LIST = {0x40, 8, 0xff};
inline constexpr pci_list_layout PCI_EXTENDED_LIST = {PCI_EXTENDED, 20, 0xfff};

/*
 * A walk along a list, which reads words with a function of the caller's. A broken list, one
 * that leads astray or back to where the walk has been, ends before its first bad step.
 */
template <class Read>
class pci_capability_walk
{
public:
    pci_capability_walk(pci_list_layout layout, unsigned first, Read read)
        : layout_(layout), next_(first & layout.mask), read_(read)
    {
    }

    bool next()
    {
        if (next_ == 0)
            return false;
        if (next_ % 4 != 0 || next_ < layout_.lowest || been_at(next_)) {
            broken_ = true;
            return false;
        }
        offset_ = next_;
        word_ = read_(int(offset_));
        next_ = word_ >> layout_.shift & layout_.mask;
        return true;
    }

    int offset() const { return int(offset_); }
    std::uint32_t word() const { return word_; }
    bool broken() const { return broken_; }
    unsigned next_offset() const { return next_; }

private:
    bool been_at(unsigned offset)
    {
        std::uint32_t &word = seen_[offset / 128];
        const std::uint32_t bit = 1u << offset / 4 % 32;
        const bool seen = word & bit;
        word |= bit;
        return seen;
    }

    const pci_list_layout layout_;
    unsigned next_;
    unsigned offset_ = 0;
    std::uint32_t word_ = 0;
    bool broken_ = false;
    std::uint32_t seen_[PCI_SPACE_SIZE / 128] = {};
    Read read_;
};

/* A HyperTransport capability's kind; the first two have less room for it than the others. */
constexpr unsigned pci_ht_type(std::uint32_t word)
{
    const unsigned type = word >> 27;
    return type & 0x18 ? type : type & 0x1c;
}

/* The register that leads to the standard capabilities, or -1 for an unknown header. */
constexpr int pci_capability_pointer(std::uint32_t header)
{
    const unsigned type = pci_header_type(header);
    return type <= 1 ? int{PCI_CAPABILITIES} : type == 2 ? int{PCI_CARDBUS_CAPABILITIES} : -1;
}

extern "C" {
/* The capability's offset and first word; either pointer may be null. */
bool pci_get_capability(const pci_chipset_tag *, pci_tag, unsigned id, int *, std::uint32_t *);
bool pci_get_ht_capability(const pci_chipset_tag *, pci_tag, unsigned type, int *, std::uint32_t *);
bool pci_get_ext_capability(const pci_chipset_tag *, pci_tag, unsigned id, int *, std::uint32_t *);

/* How many interrupts a function can tell apart by messages. */
int pci_msi_count(const pci_chipset_tag *, pci_tag);
int pci_msix_count(const pci_chipset_tag *, pci_tag);

/* Product data, in words from a byte offset on. 0, or 1 when the function has none to give. */
int pci_vpd_read(const pci_chipset_tag *, pci_tag, int offset, int count, std::uint32_t *);
int pci_vpd_write(const pci_chipset_tag *, pci_tag, int offset, int count, const std::uint32_t *);
}
