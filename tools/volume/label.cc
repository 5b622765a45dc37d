/*
 * Builds a disk label in memory and copies it into the disk's first sector. The numbers set
 * through on_disk() are stored big-endian whatever the host is, and the checksum comes last
 * because it covers the fields set before.
 */
#include "label.h"

#include <cstring>

#include "lib/libkern/byteorder.h"
#include "lib/libkern/dkcksum.h"

namespace volume
{

static constexpr std::size_t label_offset = 64;
static constexpr std::uint32_t sector = 512;
enum : std::uint8_t { type_swap = 1, type_ffs = 7 };

/* A field of a label as it stands on the disk. */
template <class Number>
static auto &on_disk(Number &field)
{
    return reinterpret_cast<stored_number<Number, std::endian::big> &>(field);
}

static void set(partition &part, std::uint64_t begin, std::uint64_t end, std::uint8_t type)
{
    // Counted in sectors, so both ends should be multiples of 512; a rest is cut off.
    on_disk(part.p_offset) = static_cast<std::uint32_t>(begin / sector);
    on_disk(part.p_size) = static_cast<std::uint32_t>((end - begin) / sector);
    part.p_fstype = type;
}

void write_label(std::span<std::uint8_t> disk, std::uint64_t volume_size)
{
    disklabel label{};
    on_disk(label.d_magic) = DISKMAGIC;
    on_disk(label.d_magic2) = DISKMAGIC;
    std::strcpy(label.d_typename, "image");
    on_disk(label.d_secsize) = sector;
    on_disk(label.d_nsectors) = 32;
    on_disk(label.d_ntracks) = 64;
    on_disk(label.d_secpercyl) = 32 * 64;
    // A cylinder of 32 * 64 sectors is 1 MiB, so 64 MiB give 64 cylinders.
    on_disk(label.d_ncylinders) = static_cast<std::uint32_t>(disk.size() / sector / (32 * 64));
    on_disk(label.d_secperunit) = static_cast<std::uint32_t>(disk.size() / sector);
    on_disk(label.d_npartitions) = 3;

    set(label.d_partitions[0], 0, volume_size, type_ffs);
    // Without room behind the volume, b keeps the size zero.
    if (volume_size < disk.size())
        set(label.d_partitions[1], volume_size, disk.size(), type_swap);
    set(label.d_partitions[2], 0, disk.size(), 0);

    /* It is the exclusive-or of all words, which is the same in either byte order. */
    label.d_checksum = dkcksum_sized(&label, 3);
    // The disk must be long enough for the offset and the whole label.
    std::memcpy(disk.data() + label_offset, &label, sizeof(label));
}

} // namespace volume
