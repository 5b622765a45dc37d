/*
 * Hash_DRBG of NIST SP 800-90A with SHA-256: as many random bytes as one likes from a few that
 * nobody can guess. Whoever uses one decides when it is seeded again, and gives it one user at a
 * time.
 */
#pragma once

#include <cstddef>
#include <cstdint>

struct nist_hash_drbg {
    std::uint8_t V[55]; /* changes with every request */
    std::uint8_t C[55]; /* changes with every seed */
    std::uint32_t reseed_counter;
};

inline constexpr std::size_t NIST_HASH_DRBG_MAX_REQUEST_BYTES = 65536;

/* All return 0 for success. Every input but the first may be empty, and null then. */
extern "C" {
int nist_sha256_hash_drbg_instantiate(nist_hash_drbg *, const void *entropy, std::size_t entropylen,
                                      const void *nonce, std::size_t noncelen,
                                      const void *personalization, std::size_t personalizationlen);
int nist_sha256_hash_drbg_reseed(nist_hash_drbg *, const void *entropy, std::size_t entropylen,
                                 const void *additional, std::size_t additionallen);

/* 1, and no output, when a new seed is due: after 2^31 requests, and after the end. */
int nist_sha256_hash_drbg_generate(nist_hash_drbg *, void *output, std::size_t outputlen,
                                   const void *additional, std::size_t additionallen);
int nist_sha256_hash_drbg_destroy(nist_hash_drbg *);

int nist_sha256_hash_drbg_initialize(); /* the self-test */
}
