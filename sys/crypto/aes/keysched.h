/* The round keys of AES as the standard writes them, to check BearSSL's against it. */
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {
/* For a key of 16, 24 or 32 bytes that is no secret. The number of rounds. */
unsigned br_aes_ct_keysched_stdenc(std::uint32_t *schedule, const void *key, std::size_t length);
unsigned br_aes_ct_keysched_stddec(std::uint32_t *schedule, const void *key, std::size_t length);

int aes_keysched_selftest(); /* 0 or -1 */
}
