/*
 * Extended attributes as they stand on a volume: records one behind the other, without gaps, in an
 * area of at most UFS_NXADDR blocks that its inode points to. The inode has the area's size.
 */
#pragma once

#include <cstddef>

#include "lib/libkern/disk_number.h"

struct extattr {
    disk_u32 ea_length; /* up to the next record, a multiple of 8 */
    std::uint8_t ea_namespace;
    std::uint8_t ea_contentpadlen; /* zeros behind the value */
    std::uint8_t ea_namelength;
    char ea_name[1]; /* and on; then zeros, and the value at a multiple of 8 */

    static constexpr std::size_t round(std::size_t bytes) { return (bytes + 7) & ~std::size_t{7}; }
    static constexpr std::size_t content_offset(std::size_t name_length)
    {
        return round(offsetof(extattr, ea_name) + name_length);
    }
    const char *content() const
    {
        return reinterpret_cast<const char *>(this) + content_offset(ea_namelength);
    }
    std::size_t content_length() const
    {
        return ea_length - content_offset(ea_namelength) - ea_contentpadlen;
    }
    const extattr *next() const
    {
        return reinterpret_cast<const extattr *>(reinterpret_cast<const char *>(this) + ea_length);
    }
};
static_assert(sizeof(extattr) == 8 && offsetof(extattr, ea_name) == 7);

/* Whether an area is full of records that end where the next one, or the area, begins or ends. */
inline bool ffs_has_sound_attributes(const void *area, std::size_t size)
{
    const extattr *record = static_cast<const extattr *>(area);
    while (size >= sizeof(*record)) {
        const std::uint32_t length = record->ea_length;
        if (length % 8 != 0 || length > size ||
            extattr::content_offset(record->ea_namelength) + record->ea_contentpadlen > length)
            return false;
        record = record->next();
        size -= length;
    }
    return size == 0;
}
