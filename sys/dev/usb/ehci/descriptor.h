/*
 * What an EHCI controller works through: queue heads, one for each endpoint, and the transfer
 * descriptors (qTDs) that they lead to; and the descriptors of isochronous transfers, one for each
 * frame. Behind the controller's words stand the driver's own. They lie in uncached memory.
 */
#pragma once

#include "dev/usb/transfer/dma.h"
#include "dev/usb/transfer/shared_word.h"

struct usbd_xfer;

enum : std::uint32_t { /* links */
                       EHCI_LINK_TERMINATE = 0x1,
                       EHCI_LINK_QH = 0x2,
                       EHCI_LINK_SITD = 0x4,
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

/* The packets of a fast endpoint in a frame, one for each microframe. */
struct ehci_itd {
    shared_le32 itd_next;
    shared_le32 itd_ctl[8];
    shared_le32 itd_bufr[7];
    shared_le32 itd_bufr_hi[7];
};
static_assert(sizeof(ehci_itd) == 92);

enum : std::uint32_t { /* `itd_ctl` */
                       EHCI_ITD_ACTIVE = 0x80000000,
                       EHCI_ITD_FAILED = 0xf0000000, /* still active, or an error */
                       EHCI_ITD_IOC = 0x8000,
                       /* `itd_bufr[1]` */
                       EHCI_ITD_IN = 0x800,
};
constexpr std::uint32_t EHCI_ITD_SET_LEN(std::uint32_t length)
{
    return length << 16;
}
constexpr std::uint16_t EHCI_ITD_GET_LEN(std::uint32_t control)
{
    return control >> 16 & 0xfff;
}

/* A packet of a full-speed endpoint, which passes a hub's translator in pieces. */
struct ehci_sitd {
    shared_le32 sitd_next;
    shared_le32 sitd_endp;
    shared_le32 sitd_sched;
    shared_le32 sitd_trans;
    shared_le32 sitd_buffer[2];
    shared_le32 sitd_back;
    shared_le32 sitd_buffer_hi[2];
};
static_assert(sizeof(ehci_sitd) == 36);

inline constexpr unsigned EHCI_SITD_PIECE = 188; /* bytes that go out in a microframe */

enum : std::uint32_t { /* `sitd_endp` */
                       EHCI_SITD_IN = 0x80000000,
                       /* `sitd_trans` */
                       EHCI_SITD_IOC = 0x80000000,
                       EHCI_SITD_ACTIVE = 0x80,
                       EHCI_SITD_FAILED = 0xfc, /* still active, or an error */
                       /* `sitd_buffer[1]` */
                       EHCI_SITD_BEGIN = 0x8, /* the first of several pieces */
};
constexpr std::uint32_t EHCI_SITD_SET_LEN(std::uint32_t length)
{
    return length << 16;
}
constexpr std::uint16_t EHCI_SITD_GET_LEN(std::uint32_t state)
{
    return state >> 16 & 0x3ff;
}

struct ehci_soft_itd {
    union {
        shared_le32 link; /* of either */
        ehci_itd itd;
        ehci_sitd sitd;
    };
    ehci_soft_itd *next;      /* where `link` leads in the same frame, unless to the tree */
    ehci_soft_itd *xfer_next; /* of the transfer, or free */
    std::uint32_t physaddr;
    usb_dma dma;
    std::uint32_t offs;
    unsigned slot; /* of the frame list */

    ehci_soft_itd *&next_free() { return xfer_next; }
};
inline constexpr std::size_t EHCI_SITD_SIZE = 128;
