/*
 * The stream cipher ChaCha of RFC 8439, its variant XChaCha with a nonce long enough to be drawn
 * at random, and HChaCha, which derives one key from another.
 *
 * The caller chooses the rounds, an even number: 20 for anything that must stay secret for long,
 * 8 or 12 where speed counts more. Keys have 32 bytes. A nonce is used once with a key.
 */
#pragma once

#include "kern/hook/module.h"
#include <cstddef>
#include <cstdint>

/* One implementation. The functions below pass on to the one that was chosen. */
struct chacha_impl {
    const char *ci_name;
    int (*ci_probe)(); /* 0: works on this machine */
    void (*ci_chacha_core)(std::uint8_t output[64], const std::uint8_t input[16],
                           const std::uint8_t key[32], const std::uint8_t constant[16],
                           unsigned rounds);
    void (*ci_hchacha)(std::uint8_t output[32], const std::uint8_t input[16],
                       const std::uint8_t key[32], const std::uint8_t constant[16],
                       unsigned rounds);
    void (*ci_chacha_stream)(std::uint8_t *output, std::size_t, std::uint32_t block,
                             const std::uint8_t nonce[12], const std::uint8_t key[32],
                             unsigned rounds);
    void (*ci_chacha_stream_xor)(std::uint8_t *output, const std::uint8_t *input, std::size_t,
                                 std::uint32_t block, const std::uint8_t nonce[12],
                                 const std::uint8_t key[32], unsigned rounds);
    void (*ci_xchacha_stream)(std::uint8_t *output, std::size_t, std::uint32_t block,
                              const std::uint8_t nonce[24], const std::uint8_t key[32],
                              unsigned rounds);
    void (*ci_xchacha_stream_xor)(std::uint8_t *output, const std::uint8_t *input, std::size_t,
                                  std::uint32_t block, const std::uint8_t nonce[24],
                                  const std::uint8_t key[32], unsigned rounds);
};

extern const modinfo chacha_modinfo;

extern "C" {
extern const std::uint8_t chacha_const32[16]; /* the constant for keys of 32 bytes */
extern const chacha_impl chacha_ref_impl;     /* runs anywhere */

/* Of the key stream's blocks, 64 bytes each, the first wanted is `block`. */
void chacha_stream(std::uint8_t *output, std::size_t, std::uint32_t block,
                   const std::uint8_t nonce[12], const std::uint8_t key[32], unsigned rounds);
void xchacha_stream(std::uint8_t *output, std::size_t, std::uint32_t block,
                    const std::uint8_t nonce[24], const std::uint8_t key[32], unsigned rounds);

/* Encrypt or decrypt. Output and input may be the same. */
void chacha_stream_xor(std::uint8_t *output, const std::uint8_t *input, std::size_t,
                       std::uint32_t block, const std::uint8_t nonce[12],
                       const std::uint8_t key[32], unsigned rounds);
void xchacha_stream_xor(std::uint8_t *output, const std::uint8_t *input, std::size_t,
                        std::uint32_t block, const std::uint8_t nonce[24],
                        const std::uint8_t key[32], unsigned rounds);

void chacha_core(std::uint8_t output[64], const std::uint8_t input[16], const std::uint8_t key[32],
                 const std::uint8_t constant[16], unsigned rounds);
void hchacha(std::uint8_t output[32], const std::uint8_t input[16], const std::uint8_t key[32],
             const std::uint8_t constant[16], unsigned rounds);

/* While the machine is being set up it may offer one implementation of its own. */
void chacha_md_init(const chacha_impl *);
int chacha_selftest(const chacha_impl *); /* 0 or -1 */
int chacha_modcmd(modcmd_t, void *);
}
