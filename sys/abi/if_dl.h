/* Link-level addresses: which network interface, and its address on the wire. */
#pragma once

#include "abi/socket.h"

struct sockaddr_dl {
    std::uint8_t sdl_len; /* 8, and the lengths of the name and of the address */
    sa_family_t sdl_family;
    std::uint16_t sdl_index; /* of the interface; 0: none */
    std::uint8_t sdl_type;   /* of the interface */
    std::uint8_t sdl_nlen;   /* the name has no terminating zero */
    std::uint8_t sdl_alen;
    std::uint8_t sdl_slen; /* 0 */
    char sdl_data[24];     /* or more: the name, and right behind it the address */
};
static_assert(sizeof(sockaddr_dl) == 32);
