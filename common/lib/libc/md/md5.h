/* The hash MD5: quick, well spread, and no protection against whoever forges messages. */
#pragma once

#include <cstddef>
#include <cstdint>

struct md5_context {
    std::uint32_t state[4];
    std::uint32_t count[2]; /* bits, low word first */
    std::uint8_t buffer[64];
};
static_assert(sizeof(md5_context) == 88);

extern "C" {
void MD5Init(md5_context *);
void MD5Update(md5_context *, const std::uint8_t *input, std::size_t length);
void MD5Final(std::uint8_t digest[16], md5_context *); /* clears the context */
void MD5Transform(std::uint32_t state[4], const std::uint32_t block[16]);
}
