/* What memory has to keep apart so that two CPUs, or a device and a CPU, do not share a line. */
#pragma once

#include <cstddef>

/* For padding inside records: no processor of this kernel has longer lines. */
inline constexpr std::size_t COHERENCY_UNIT = 128;

/* This processor's line, found out at start-up: for the alignment of pool items. */
extern "C" unsigned coherency_unit;
