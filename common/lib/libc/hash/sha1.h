/* The hash SHA-1, for checksums and old protocols. It no longer keeps out forgers. */
#pragma once

#include <cstddef>
#include <cstdint>

struct sha1_context {
    std::uint32_t state[5];
    std::uint32_t count[2]; /* bits, low word first */
    std::uint8_t buffer[64];
};
static_assert(sizeof(sha1_context) == 92);

extern "C" {
void SHA1Init(sha1_context *);
void SHA1Update(sha1_context *, const std::uint8_t *data, std::size_t length);
void SHA1Final(std::uint8_t digest[20], sha1_context *);
void SHA1Transform(std::uint32_t state[5], const std::uint32_t block[16]);
}
