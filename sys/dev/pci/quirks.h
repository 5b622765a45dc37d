/* Functions that do not say the truth about themselves. */
#pragma once

enum : int {
    PCI_QUIRK_MULTIFUNCTION = 0x001,
    PCI_QUIRK_MONOFUNCTION = 0x002,
    PCI_QUIRK_SKIP_FUNC0 = 0x004, /* and so on, to function 7 */
    PCI_QUIRK_ODD_BARS = 0x400,   /* what stands in the address registers is none */
};
inline constexpr char PCI_QUIRK_BITS[] =
    "\20\1multifn\2singlefn\3skipfunc0\4skipfunc1\5skipfunc2\6skipfunc3"
    "\7skipfunc4\10skipfunc5\11skipfunc6\12skipfunc7\13oddbars";

struct pci_quirkdata {
    unsigned short vendor;
    unsigned short product;
    int flags;
};

extern "C" const pci_quirkdata *pci_lookup_quirkdata(unsigned vendor, unsigned product);
