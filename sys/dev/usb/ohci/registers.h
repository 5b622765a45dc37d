/* The registers of an OHCI controller. */
#pragma once

#include <cstdint>

enum : unsigned {
    OHCI_REVISION = 0x00,
    OHCI_CONTROL = 0x04,
    OHCI_COMMAND_STATUS = 0x08,
    OHCI_INTERRUPT_STATUS = 0x0c,
    OHCI_INTERRUPT_ENABLE = 0x10,
    OHCI_INTERRUPT_DISABLE = 0x14,
    OHCI_HCCA = 0x18,
    OHCI_CONTROL_HEAD_ED = 0x20,
    OHCI_CONTROL_CURRENT_ED = 0x24,
    OHCI_BULK_HEAD_ED = 0x28,
    OHCI_BULK_CURRENT_ED = 0x2c,
    OHCI_FM_INTERVAL = 0x34,
    OHCI_FM_NUMBER = 0x3c,
    OHCI_PERIODIC_START = 0x40,
    OHCI_RH_DESCRIPTOR_A = 0x48,
    OHCI_RH_DESCRIPTOR_B = 0x4c,
    OHCI_RH_STATUS = 0x50,
};
constexpr unsigned OHCI_RH_PORT_STATUS(unsigned port) /* from 1 on */
{
    return 0x50 + 4 * port;
}

enum : std::uint32_t {                        /* control */
                       OHCI_ALL_LISTS = 0x3f, /* and four control transfers for each bulk one */
                       OHCI_HCFS_MASK = 0xc0,
                       OHCI_HCFS_RESET = 0x00,
                       OHCI_HCFS_RESUME = 0x40,
                       OHCI_HCFS_OPERATIONAL = 0x80,
                       OHCI_HCFS_SUSPEND = 0xc0,
                       OHCI_IR = 0x100, /* the firmware has the controller */
                       OHCI_RWC = 0x200,
                       /* commands */
                       OHCI_HCR = 0x1, /* reset */
                       OHCI_CLF = 0x2, /* there is work in the control list, */
                       OHCI_BLF = 0x4, /* in the bulk list */
                       OHCI_OCR = 0x8, /* the firmware shall let go */
                       /* interrupts */
                       OHCI_SO = 0x1,  /* a frame was too short */
                       OHCI_WDH = 0x2, /* the done queue is in memory */
                       OHCI_RD = 0x8,
                       OHCI_UE = 0x10,
                       OHCI_RHSC = 0x40, /* a port has changed */
                       OHCI_MIE = 0x80000000,
                       OHCI_ALL_INTRS = 0x4000007f,
                       OHCI_NORMAL_INTRS = OHCI_SO | OHCI_WDH | OHCI_RD | OHCI_UE | OHCI_RHSC,
                       /* root hub */
                       OHCI_PSM = 0x100, /* each port has its power switch */
                       OHCI_NPS = 0x200, /* there is none */
                       OHCI_NOCP = 0x1000,
                       OHCI_LPSC = 0x10000, /* all power on */
                       OHCI_PORT_RESET = 0x10,
                       OHCI_PORT_CHANGES = 0x1f0000,
};
