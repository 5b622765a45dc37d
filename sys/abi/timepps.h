/* Pulse-per-second devices, as RFC 2783 has them: when an edge came, by the system's clock. */
#pragma once

#include "abi/types.h"

enum : int {
    PPS_CAPTUREASSERT = 0x1,
    PPS_CAPTURECLEAR = 0x2,
    PPS_OFFSETASSERT = 0x10, /* add the offset to the time */
    PPS_OFFSETCLEAR = 0x20,
    PPS_TSFMT_TSPEC = 0x1000,
    PPS_API_VERS_1 = 1,
};

struct pps_params_t {
    std::int32_t api_version;
    std::int32_t mode;
    timespec assert_offset;
    timespec clear_offset;
};
static_assert(sizeof(pps_params_t) == 40);

struct pps_info_t {
    std::uint32_t assert_sequence;
    std::uint32_t clear_sequence;
    timespec assert_timestamp;
    timespec clear_timestamp;
    std::int32_t current_mode;
    std::int32_t padding;
};
static_assert(sizeof(pps_info_t) == 48);

enum : std::uint32_t {
    PPS_IOC_CREATE = 0x20003101,
    PPS_IOC_DESTROY = 0x20003102,
    PPS_IOC_SETPARAMS = 0x80283103,
    PPS_IOC_GETPARAMS = 0x40283104,
    PPS_IOC_GETCAP = 0x40043105,
    PPS_IOC_FETCH = 0xc0303106,
    PPS_IOC_KCBIND = 0x80043107,
};
