/*
 * The registers of an EHCI controller. Those of the first group stand at the start of its window,
 * the others `sc_offs` bytes behind it.
 */
#pragma once

#include <cstdint>

enum : unsigned {
    EHCI_CAPLENGTH = 0x00,  /* one byte */
    EHCI_HCIVERSION = 0x02, /* two bytes */
    EHCI_HCSPARAMS = 0x04,
    EHCI_HCCPARAMS = 0x08,

    EHCI_USBCMD = 0x00,
    EHCI_USBSTS = 0x04,
    EHCI_USBINTR = 0x08,
    EHCI_FRINDEX = 0x0c,
    EHCI_CTRLDSSEGMENT = 0x10,
    EHCI_PERIODICLISTBASE = 0x14,
    EHCI_ASYNCLISTADDR = 0x18,
    EHCI_CONFIGFLAG = 0x40,
};
constexpr unsigned EHCI_PORTSC(unsigned port) /* from 1 on */
{
    return 0x40 + 4 * port;
}

constexpr unsigned EHCI_HCS_N_PORTS(std::uint32_t x)
{
    return x & 0xf;
}
constexpr unsigned EHCI_HCS_N_PCC(std::uint32_t x)
{
    return x >> 8 & 0xf;
}
constexpr unsigned EHCI_HCS_N_CC(std::uint32_t x)
{
    return x >> 12 & 0xf;
}
enum : std::uint32_t {
    EHCI_HCS_PPC = 0x10,
    EHCI_HCS_P_INDICATOR = 0x10000,

    EHCI_HCC_64BIT = 0x1,
    EHCI_HCC_IST_FULLFRAME = 0x80,

    EHCI_CMD_RS = 0x1,
    EHCI_CMD_HCRESET = 0x2,
    EHCI_CMD_FLS = 0xc, /* entries of the frame list: 1024, 512, 256 */
    EHCI_CMD_PSE = 0x10,
    EHCI_CMD_ASE = 0x20,
    EHCI_CMD_IAAD = 0x40,     /* the doorbell */
    EHCI_CMD_ITC_2 = 0x20000, /* at most one interrupt every 2 microframes */

    EHCI_STS_INT = 0x1,
    EHCI_STS_ERRINT = 0x2,
    EHCI_STS_PCD = 0x4, /* a port has changed */
    EHCI_STS_FLR = 0x8,
    EHCI_STS_HSE = 0x10,
    EHCI_STS_IAA = 0x20, /* the answer to the doorbell */
    EHCI_STS_INTRS = 0x3f,
    EHCI_STS_HCH = 0x1000, /* halted */
    EHCI_STS_PSS = 0x4000,
    EHCI_STS_ASS = 0x8000,
    EHCI_NORMAL_INTRS = EHCI_STS_INT | EHCI_STS_ERRINT | EHCI_STS_PCD | EHCI_STS_HSE | EHCI_STS_IAA,

    EHCI_PS_CS = 0x1, /* connected */
    EHCI_PS_CSC = 0x2,
    EHCI_PS_PE = 0x4, /* enabled */
    EHCI_PS_PEC = 0x8,
    EHCI_PS_OCA = 0x10,
    EHCI_PS_OCC = 0x20,
    EHCI_PS_CLEAR = EHCI_PS_CSC | EHCI_PS_PEC | EHCI_PS_OCC, /* cleared by writing ones */
    EHCI_PS_FPR = 0x40,                                      /* resumes */
    EHCI_PS_SUSP = 0x80,
    EHCI_PS_PR = 0x100, /* is being reset */
    EHCI_PS_PP = 0x1000,
    EHCI_PS_PO = 0x2000, /* belongs to a companion */
    EHCI_PS_PIC = 0xc000,
};
constexpr bool EHCI_PS_IS_LOWSPEED(std::uint32_t x)
{
    return (x & 0xc00) == 0x400;
}
