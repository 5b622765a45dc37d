/*
 * What an EHCI controller works through: queue heads, one for each endpoint, and the transfer
 * descriptors (qTDs) that they lead to. Behind the controller's words stand the driver's own.
 * They lie in uncached memory.
 */
#pragma once

#include "dev/usb/transfer/dma.h"
#include "dev/usb/transfer/shared_word.h"

struct usbd_xfer;

enum : std::uint32_t { /* links */
                       EHCI_LINK_TERMINATE = 0x1,
                       EHCI_LINK_QH = 0x2,
                       EHCI_LINK_MASK = ~0x1fu,
};

inline constexpr unsigned EHCI_QTD_NBUFFERS = 5;
inline constexpr std::uint32_t EHCI_PAGE_SIZE = 4096;

struct ehci_qtd {
    shared_le32 qtd_next;
    shared_le32 qtd_altnext; /* where a short packet leads to */
    shared_le32 qtd_status;
    shared_le32 qtd_buffer[EHCI_QTD_NBUFFERS];
    shared_le32 qtd_buffer_hi[EHCI_QTD_NBUFFERS];
};
static_assert(sizeof(ehci_qtd) == 52);

enum : std::uint32_t { /* `qtd_status` */
                       EHCI_QTD_TOGGLE = 0x80000000,
                       EHCI_QTD_IOC = 0x8000, /* interrupt when it is done */
                       EHCI_QTD_C_PAGE = 0x7000,
                       EHCI_QTD_CERR_3 = 0xc00, /* give up at the third error in a row */
                       EHCI_QTD_PID = 0x300,
                       EHCI_QTD_PID_OUT = 0x000,
                       EHCI_QTD_PID_IN = 0x100,
                       EHCI_QTD_PID_SETUP = 0x200,
                       EHCI_QTD_ACTIVE = 0x80,
                       EHCI_QTD_HALTED = 0x40,
                       EHCI_QTD_ERRORS = 0x3c,
                       EHCI_QTD_MISSEDMICRO = 0x04,
                       EHCI_QTD_PINGSTATE = 0x01,
};
constexpr std::uint32_t EHCI_QTD_SET_BYTES(std::uint32_t bytes)
{
    return bytes << 16;
}
constexpr std::uint32_t EHCI_QTD_GET_BYTES(std::uint32_t status)
{
    return status >> 16 & 0x7fff;
}

struct ehci_qh {
    shared_le32 qh_link;
    shared_le32 qh_endp;
    shared_le32 qh_endphub;
    shared_le32 qh_curqtd;
    ehci_qtd qh_qtd; /* the overlay: the transfer that the controller works on */
};
static_assert(sizeof(ehci_qh) == 68);

enum : std::uint32_t { /* `qh_endp` */
                       EHCI_QH_SPEED = 0x3000,
                       EHCI_QH_SPEED_FULL = 0x0000,
                       EHCI_QH_SPEED_LOW = 0x1000,
                       EHCI_QH_SPEED_HIGH = 0x2000,
                       EHCI_QH_DTC = 0x4000,   /* each qTD brings its toggle */
                       EHCI_QH_HRECL = 0x8000, /* head of the ring */
                       EHCI_QH_CTL = 0x08000000,
                       EHCI_QH_NRL_4 = 0x40000000,
                       /* `qh_endphub` */
                       EHCI_QH_MULT_1 = 0x40000000,
};

struct ehci_soft_qtd {
    ehci_qtd qtd;
    ehci_soft_qtd *nextqtd; /* of the transfer, or free */
    std::uint32_t physaddr;
    usb_dma dma;
    std::uint32_t offs;
    usbd_xfer *xfer;
    std::uint16_t len;

    ehci_soft_qtd *&next_free() { return nextqtd; }
};
inline constexpr std::size_t EHCI_SQTD_SIZE = 128;

struct ehci_soft_qh {
    ehci_qh qh;
    ehci_soft_qh *next; /* where `qh_link` leads, or free */
    ehci_soft_qtd *sqtd;
    std::uint32_t physaddr;
    usb_dma dma;
    std::uint32_t offs;
    int islot; /* the node of the interrupt tree that it hangs on */

    ehci_soft_qh *&next_free() { return next; }
};
inline constexpr std::size_t EHCI_SQH_SIZE = 96;
