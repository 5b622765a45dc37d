/*
 * Virtual hosts: several machines share addresses, and one of them at a time, the master, answers
 * for all. IFIOC_SETVH and IFIOC_GETVH exchange this record, to which `ifr_data` points.
 */
#pragma once

#include "abi/if.h"

enum carp_state : std::int32_t {
    CARP_INIT = 0, /* not taking part */
    CARP_BACKUP = 1,
    CARP_MASTER = 2,
};

inline constexpr std::size_t CARP_KEY_LEN = 20;

struct carp_vhreq {
    std::int32_t carpr_state;
    char carpr_carpdev[IFNAMSIZ]; /* the interface to talk through; empty: none */
    std::int32_t carpr_vhid;      /* the virtual host's number, from 1 to 255 */
    /*
     * The master speaks every `carpr_advbase` + `carpr_advskew` / 256 seconds. Who would more often
     * is better.
     */
    std::int32_t carpr_advskew;
    std::int32_t carpr_advbase;
    std::uint8_t carpr_key[CARP_KEY_LEN]; /* the pass phrase, filled up with zeroes */
};
static_assert(sizeof(carp_vhreq) == 52);
