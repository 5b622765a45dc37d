/* Random numbers: strong ones for keys, fast ones for everything else. Neither ever blocks. */
#pragma once

#include <cstddef>
#include <cstdint>

struct cprng_strong_t;

extern "C" {
extern cprng_strong_t *kern_cprng;

std::size_t cprng_strong(cprng_strong_t *, void *, std::size_t length, int flags);
std::size_t cprng_fast(void *, std::size_t length);
}
