/*
 * Numbers of a volume, which are big-endian. The kernel is too, and reads and writes them where
 * they stand, as plain numbers; the tools of other machines use the same records.
 */
#pragma once

#include "lib/libkern/byteorder.h"

template <class Number>
using disk_number = std::conditional_t<std::endian::native == std::endian::big, Number,
                                       stored_number<Number, std::endian::big>>;

using disk_i16 = disk_number<std::int16_t>;
using disk_u16 = disk_number<std::uint16_t>;
using disk_i32 = disk_number<std::int32_t>;
using disk_u32 = disk_number<std::uint32_t>;
using disk_i64 = disk_number<std::int64_t>;
using disk_u64 = disk_number<std::uint64_t>;
