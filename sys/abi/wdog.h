/* Watchdogs, as programs set them through the device "sysmon". */
#pragma once

#include "abi/types.h"

inline constexpr std::size_t WDOG_NAMESIZE = 16;

struct wdog_mode {
    char wm_name[WDOG_NAMESIZE];
    std::int32_t wm_mode;
    std::uint32_t wm_period; /* seconds */
};

struct wdog_conf {
    std::uint32_t wc_names; /* an array of names; 0: only count */
    std::int32_t wc_count;  /* room in it, and then what stands there */
};
static_assert(sizeof(wdog_mode) == 24 && sizeof(wdog_conf) == 8);

enum : std::uint32_t {
    WDOGIOC_GMODE = 0xc0187700,
    WDOGIOC_SMODE = 0x80187701,
    WDOGIOC_WHICH = 0x40187702,
    WDOGIOC_TICKLE = 0x20007703,
    WDOGIOC_GTICKLER = 0x40047704,
    WDOGIOC_GWDOGS = 0xc0087705,
};
