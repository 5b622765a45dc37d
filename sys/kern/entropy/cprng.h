/*
 * Random numbers: strong ones for keys, fast ones for everything else. Neither ever blocks, and
 * neither may be used by hardware interrupts.
 */
#pragma once

#include <cstddef>
#include <cstdint>

struct cprng_strong_t;

inline constexpr std::size_t CPRNG_MAX_LEN = 65536; /* of one request for strong ones */

extern "C" {
extern cprng_strong_t *kern_cprng; /* up to soft interrupts */
extern cprng_strong_t *user_cprng; /* what programs get */

void cprng_init();
void cprng_fast_init();

/* `ipl`: the highest level that uses it. */
cprng_strong_t *cprng_strong_create(const char *name, int ipl, int flags);
void cprng_strong_destroy(cprng_strong_t *);
std::size_t cprng_strong(cprng_strong_t *, void *, std::size_t length, int flags);

std::size_t cprng_fast(void *, std::size_t length);
std::uint32_t cprng_fast32();
std::uint64_t cprng_fast64();
}

inline std::uint32_t cprng_strong32()
{
    std::uint32_t number;
    cprng_strong(kern_cprng, &number, sizeof(number), 0);
    return number;
}
inline std::uint64_t cprng_strong64()
{
    std::uint64_t number;
    cprng_strong(kern_cprng, &number, sizeof(number), 0);
    return number;
}
