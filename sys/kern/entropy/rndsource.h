/* Where the entropy pool gets its samples. */
#pragma once

#include <cstdint>

struct rndsource;

extern "C" {
/* Without a source, data goes straight into the pool: not from a hardware interrupt. */
void rnd_add_data(rndsource *, const void *data, std::uint32_t length, std::uint32_t entropybits);
}
