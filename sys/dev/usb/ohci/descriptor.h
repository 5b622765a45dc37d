/*
 * What an OHCI controller works through: endpoint descriptors (EDs), and the transfer descriptors
 * (TDs) in their queues. Behind the controller's words stand the driver's own.
 */
#pragma once

#include "dev/usb/transfer/dma.h"
#include "dev/usb/transfer/shared_word.h"

struct ohci_xfer;

struct ohci_ed {
    shared_le32 ed_flags;
    shared_le32 ed_tailp; /* the queue ends before it */
    shared_le32 ed_headp;
    shared_le32 ed_nexted;
};

enum : std::uint32_t {
    OHCI_ED_OUT = 0x800, /* otherwise each TD says it */
    OHCI_ED_IN = 0x1000,
    OHCI_ED_SPEED_LOW = 0x2000,
    OHCI_ED_SKIP = 0x4000,
    OHCI_ED_ISOCHRONOUS = 0x8000,
    /* `ed_headp` */
    OHCI_HALTED = 0x1,
    OHCI_TOGGLECARRY = 0x2,
    OHCI_HEADMASK = ~0xfu,
};

inline constexpr std::uint32_t OHCI_PAGE_SIZE = 4096;
inline constexpr unsigned OHCI_ITD_NFRAMES = 8; /* that an isochronous TD has packets for */

struct ohci_td {
    shared_le32 td_flags;
    shared_le32 td_cbp;
    shared_le32 td_nexttd; /* in the done queue, the one that was done before it */
    shared_le32 td_be;     /* the last byte, which may lie in another page */
    /* Isochronous: for each packet its place, from the first page on; later how it went. */
    shared_le32 td_psw[OHCI_ITD_NFRAMES / 2];
};

enum : std::uint32_t {
    OHCI_TD_NOT_ACCESSED = 0xf0000000,
    OHCI_TD_TOGGLE_0 = 0x02000000,
    OHCI_TD_TOGGLE_1 = 0x03000000,
    OHCI_TD_NOINTR = 0x00e00000,
    OHCI_TD_DELAY_1 = 0x00200000, /* tell within a frame when it is done */
    OHCI_TD_SETUP = 0x00000000,
    OHCI_TD_OUT = 0x00080000,
    OHCI_TD_IN = 0x00100000,
    OHCI_TD_ROUNDING = 0x00040000, /* it may end short */
    OHCI_ITD_DELAY_6 = 0x00c00000, /* isochronous; the low half is the first frame's number */

    OHCI_PSW_NOT_ACCESSED = 0xe000,
};
constexpr std::uint32_t OHCI_ITD_SET_FC(unsigned frames)
{
    return (frames - 1) << 24;
}
constexpr unsigned OHCI_ITD_GET_FC(std::uint32_t flags)
{
    return (flags >> 24 & 7) + 1;
}

enum ohci_condition : std::uint32_t {
    OHCI_CC_NO_ERROR = 0,
    OHCI_CC_STALL = 4,
    OHCI_CC_DATA_UNDERRUN = 9,
};
constexpr ohci_condition OHCI_TD_GET_CC(std::uint32_t flags)
{
    return ohci_condition(flags >> 28);
}
constexpr ohci_condition OHCI_PSW_GET_CC(std::uint32_t psw)
{
    return ohci_condition(psw >> 12);
}
constexpr std::uint16_t OHCI_PSW_GET_LEN(std::uint32_t psw)
{
    return psw & 0x7ff;
}

struct ohci_soft_ed {
    ohci_ed ed;
    ohci_soft_ed *next; /* where `ed_nexted` leads, or free */
    std::uint32_t physaddr;
    usb_dma dma;
    std::uint32_t offs;

    ohci_soft_ed *&next_free() { return next; }
};

/*
 * While the controller has a TD, the hash table of the controller does as well. One that was
 * taken away from its transfer, because the controller would still return it, has no `xfer`.
 */
struct ohci_soft_td {
    ohci_td td;
    ohci_soft_td *nexttd; /* of the transfer, or free */
    ohci_soft_td *dnext;  /* returned after it */
    ohci_soft_td *hnext;
    ohci_xfer *xfer;
    std::uint32_t physaddr;
    usb_dma dma;
    std::uint16_t offs;
    std::uint16_t len : 15;
    bool given : 1; /* in the hash table */

    ohci_soft_td *&next_free() { return nexttd; }
};

/* What the controller shares with the driver besides. */
struct ohci_hcca {
    shared_le32 hcca_interrupt_table[32];
    shared_le32 hcca_frame_number;
    shared_le32 hcca_done_head;
    std::uint8_t reserved[120];
};
static_assert(sizeof(ohci_hcca) == 256);
