/* Enhanced Allocation: windows that stand where they stand, in a list of the function's. */
#include "dev/pci/bar.h"
#include "kern/base/printf.h"

// Two kinds of number share this enum: the first four are property codes of an entry, while EA_ROM
// is a place in the entry's bei field, where 0 to 5 stand for the address registers.
enum : unsigned {
    EA_MEMORY = 0,
    EA_PREFETCHABLE_MEMORY = 1,
    EA_IO = 2,
    EA_UNAVAILABLE = 0xfd, /* from here on nothing can be used */

    EA_ROM = 8, /* in the place of an address register */
};
// Bit 1 in the low word of a base or maximum offset: an upper word follows further on.
static constexpr std::uint32_t EA_IS_64 = 0x2;

/* Which entry stands for an address register, or -1. */
static int equivalent_of(int reg)
{
    if (reg == PCI_ROM)
        return EA_ROM;
    // The registers are four bytes apart, so 0x18 is entry (0x18 - 0x10) / 4 = 2.
    return reg >= PCI_BAR && reg <= PCI_BAR_LAST ? (reg - PCI_BAR) / 4 : -1;
}

static std::uint64_t join_halves(std::uint32_t high, std::uint32_t low)
{
    // The low two bits are flags and not part of the address.
    return std::uint64_t{high} << 32 | (low & ~3u);
}

static pci_ea_decoded decode_window(const pci_chipset_tag *pc, pci_tag tag, int at,
                                    std::uint32_t dw0)
{
    pci_ea_decoded entry = {
        .entry_reg = at,
        .base_reg = at + 4,
        .maxoff_reg = at + 8,
        .dw0 = dw0,
        .bei = dw0 >> 4 & 0xf,
        .primary_props = dw0 >> 8 & 0xff,
        .secondary_props = dw0 >> 16 & 0xff,
        .enabled = (dw0 >> 31 & 1) != 0,
        .writable = (dw0 >> 30 & 1) != 0,
    };
    entry.base_raw = pci_conf_read(pc, tag, entry.base_reg);
    entry.maxoff_raw = pci_conf_read(pc, tag, entry.maxoff_reg);
    entry.base_is_64 = entry.base_raw & EA_IS_64;
    entry.maxoff_is_64 = entry.maxoff_raw & EA_IS_64;
    // Upper halves come after both lower words, the base's first. With two of them they lie at +12
    // and +16; when only the offset is 64 bits wide, its upper half moves up to +12.
    int upper = at + 12;
    if (entry.base_is_64) {
        entry.base_hi_reg = upper;
        entry.base_hi_raw = pci_conf_read(pc, tag, upper);
        upper += 4;
    }
    if (entry.maxoff_is_64) {
        entry.maxoff_hi_reg = upper;
        entry.maxoff_hi_raw = pci_conf_read(pc, tag, upper);
    }
    entry.base = join_halves(entry.base_hi_raw, entry.base_raw);
    entry.maxoff = join_halves(entry.maxoff_hi_raw, entry.maxoff_raw);
    return entry;
}

static bool find_entry(const pci_chipset_tag *pc, pci_tag tag, int capability, int wanted,
                       pci_ea_decoded *entry)
{
    const unsigned count = pci_conf_read(pc, tag, capability) >> 16 & 0x3f;
    const bool bridge = pci_header_type(pci_conf_read(pc, tag, PCI_HEADER)) == 1;
    // In a bridge's capability one more word comes before the first entry.
    int at = capability + (bridge ? 8 : 4);
    for (unsigned i = 0; i < count; i++) {
        const std::uint32_t dw0 = pci_conf_read(pc, tag, at);
        const int size = int(dw0 & 7);
        // An entry of size 0 has no words after the first and so no window; it is passed over, and
        // the step below still moves on by 4 bytes.
        if (int(dw0 >> 4 & 0xf) == wanted && size != 0) {
            *entry = decode_window(pc, tag, at, dw0);
            return true;
        }
        // Size counts the words after dw0: an entry at 0x44 with size 3 is followed by one at
        // 0x54.
        at += 4 * (1 + size);
    }
    return false;
}

enum class verdict { usable, useless, unknown };

/* What a property says about the wish for memory or I/O. */
static verdict judge_window(const pci_ea_decoded &entry, unsigned property, bool io)
{
    if (property >= EA_UNAVAILABLE)
        return verdict::useless;
    // Codes such as 0x42 do not end the search: the caller goes on to the other property.
    if (property > EA_IO)
        return verdict::unknown;
    if ((property == EA_IO) != io) {
        printf("%s: unexpected type; wanted %s, got 0x%02x\n", "pci_ea_find", io ? "IO" : "MEM32",
               property);
        return verdict::useless;
    }
    // The base is compared first so that the subtraction cannot wrap.
    if (io && (entry.base > UINT32_MAX || entry.maxoff + 4 > (1ull << 32) - entry.base)) {
        printf("%s: 64-bit IO regions are unsupported\n", "pci_ea_find");
        return verdict::useless;
    }
    return verdict::usable;
}

int pci_ea_find(const pci_chipset_tag *pc, pci_tag tag, int capability, int reg, std::uint32_t type,
                pci_window *window, pci_ea_decoded *decoded)
{
    pci_ea_decoded entry;
    const int wanted = equivalent_of(reg);
    if (wanted < 0 || !find_entry(pc, tag, capability, wanted, &entry))
        return 1;

    const unsigned properties[] = {entry.primary_props, entry.secondary_props};
    for (int i = 0; i < 2; i++) {
        switch (judge_window(entry, properties[i], type & PCI_BAR_IO)) {
        case verdict::useless:
            // A useless first property ends the search; the second is a fallback for an unknown
            // first one.
            return 1;
        case verdict::unknown:
            printf("%s: bei %u props[%d]=0x%x\n", "pci_ea_find", entry.bei, i, properties[i]);
            continue;
        case verdict::usable:
            const bool prefetchable = properties[i] == EA_PREFETCHABLE_MEMORY;
            *window = {.base = entry.base,
                       .size = entry.maxoff + 4,
                       .map_flags = prefetchable ? int{BUS_SPACE_MAP_PREFETCHABLE} : 0};
            // find_window needs entry_reg and dw0 from here to switch an entry on. Nothing is
            // stored when the search fails.
            if (decoded)
                *decoded = entry;
            return 0;
        }
    }
    return 1;
}
