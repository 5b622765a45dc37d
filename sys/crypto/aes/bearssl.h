/*
 * The core of AES, which is BearSSL's: two blocks at a time, spread over eight words by the
 * position of their bits, so that neither time nor memory accesses tell anything of the key.
 */
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {
/* Expand a key of 16, 24 or 32 bytes: to 60 words, and these to 120. The number of rounds. */
unsigned br_aes_ct_keysched(std::uint32_t *compressed, const void *key, std::size_t length);
void br_aes_ct_skey_expand(std::uint32_t *schedule, unsigned rounds,
                           const std::uint32_t *compressed);

void br_aes_ct_ortho(std::uint32_t q[8]); /* into that form and back */
void br_aes_ct_bitslice_encrypt(unsigned rounds, const std::uint32_t *schedule, std::uint32_t q[8]);
void br_aes_ct_bitslice_decrypt(unsigned rounds, const std::uint32_t *schedule, std::uint32_t q[8]);

/* The round keys as the standard writes them. It indexes a table with the key: not for secrets. */
unsigned br_aes_keysched(std::uint32_t *schedule, const void *key, std::size_t length);
}
