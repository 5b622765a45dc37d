/* The label in a disk's first sector, which divides the disk into partitions. */
#pragma once

#include <cstddef>
#include <cstdint>

inline constexpr std::uint32_t DISKMAGIC = 0x82564557;
inline constexpr int MAXPARTITIONS = 16;

/* `p_fstype`, as far as the kernel cares. */
enum : std::uint8_t {
    FS_UNUSED = 0,
    FS_SWAP = 1,
    FS_FFS = 7,
};

inline constexpr std::uint32_t D_BADSECT = 0x4; /* the last track has a list of bad sectors */

struct partition {
    std::uint32_t p_size;   /* in sectors */
    std::uint32_t p_offset; /* from the start of the disk */
    std::uint32_t p_fsize;
    std::uint8_t p_fstype;
    std::uint8_t p_frag;
    std::uint16_t p_cpg;
};

struct disklabel {
    std::uint32_t d_magic;
    std::uint16_t d_type;
    std::uint16_t d_subtype;
    char d_typename[16];
    char d_packname[16];
    std::uint32_t d_secsize;
    std::uint32_t d_nsectors;
    std::uint32_t d_ntracks;
    std::uint32_t d_ncylinders;
    std::uint32_t d_secpercyl;
    std::uint32_t d_secperunit;
    std::uint8_t d_characteristics[8];
    std::uint16_t d_rpm;
    std::uint16_t d_interleave;
    std::uint8_t d_more_characteristics[12];
    std::uint32_t d_flags;
    std::uint8_t d_drivedata[40];
    std::uint32_t d_magic2;
    std::uint16_t d_checksum; /* makes the checksum of the whole 0 */
    std::uint16_t d_npartitions;
    std::uint32_t d_bbsize;
    std::uint32_t d_sbsize;
    partition d_partitions[MAXPARTITIONS];
    std::uint32_t d_padding;
};

static_assert(offsetof(disklabel, d_flags) == 88 && offsetof(disklabel, d_npartitions) == 138);
static_assert(offsetof(disklabel, d_partitions) == 148 && sizeof(disklabel) == 408);
