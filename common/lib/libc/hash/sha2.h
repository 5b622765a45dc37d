/*
 * The hashes SHA-224, SHA-256, SHA-384 and SHA-512.
 *
 * Each is used as Init, any number of Updates, Final. Final clears the context; with no digest
 * to write it does only that.
 */
#pragma once

#include <cstddef>
#include <cstdint>

struct sha256_context {
    std::uint32_t state[8];
    std::uint64_t bitcount;
    std::uint8_t buffer[64];
};
static_assert(sizeof(sha256_context) == 104);

struct sha512_context {
    std::uint64_t state[8];
    std::uint64_t bitcount[2]; /* low word first */
    std::uint8_t buffer[128];
};
static_assert(sizeof(sha512_context) == 208);

using sha224_context = sha256_context;
using sha384_context = sha512_context;

/* All return 1. */
extern "C" {
int SHA224_Init(sha224_context *);
int SHA224_Update(sha224_context *, const void *data, std::size_t length);
int SHA224_Final(std::uint8_t digest[28], sha224_context *);
int SHA224_Transform(std::uint32_t state[8], const std::uint32_t block[16]);

int SHA256_Init(sha256_context *);
int SHA256_Update(sha256_context *, const void *data, std::size_t length);
int SHA256_Final(std::uint8_t digest[32], sha256_context *);
int SHA256_Transform(std::uint32_t state[8], const std::uint32_t block[16]);
int SHA224_256_Final(std::uint8_t *digest, sha256_context *, std::size_t length);

int SHA384_Init(sha384_context *);
int SHA384_Update(sha384_context *, const void *data, std::size_t length);
int SHA384_Final(std::uint8_t digest[48], sha384_context *);
int SHA384_Transform(std::uint64_t state[8], const std::uint64_t block[16]);

int SHA512_Init(sha512_context *);
int SHA512_Update(sha512_context *, const void *data, std::size_t length);
int SHA512_Final(std::uint8_t digest[64], sha512_context *);
int SHA512_Transform(std::uint64_t state[8], const std::uint64_t block[16]);
int SHA512_Last(sha512_context *); /* the padding; the state is the digest then */
}
