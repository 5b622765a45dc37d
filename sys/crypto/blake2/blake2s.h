/* The hash BLAKE2s, with or without a key: digests and keys of up to 32 bytes. */
#pragma once

#include "kern/hook/module.h"
#include <cstddef>
#include <cstdint>

struct blake2s {
    std::uint8_t buf[64];
    std::uint32_t h[8];
    std::uint64_t t; /* bytes compressed so far */
    std::uint8_t nbuf;
    std::uint8_t dlen;
};

extern const modinfo blake2s_modinfo;

extern "C" {
void blake2s_init(struct blake2s *, std::size_t digest_length, const void *key,
                  std::size_t key_length);
void blake2s_update(struct blake2s *, const void *, std::size_t length);
void blake2s_final(struct blake2s *, void *digest);

/* One block of the hash itself; `last` is all ones for the final block, else 0. */
void blake2s_compress(std::uint32_t h[8], std::uint64_t count, std::uint32_t last,
                      const std::uint8_t block[64]);

void blake2s(void *digest, std::size_t digest_length, const void *key, std::size_t key_length,
             const void *, std::size_t length);

int blake2s_selftest(); /* 0 or -1 */
int blake2s_modcmd(modcmd_t, void *);
}
