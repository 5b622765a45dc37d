/*
 * Goes through the inodes of all groups and enters the owner of each fragment they use, so that a
 * second user is noticed. The volume's own records are entered first, since a clash shows only
 * against what is there already. Each inode then has its fields checked and copied to the results,
 * and its blocks claimed; for directories the addresses are kept, which the next pass reads. The
 * list of snapshots comes last, because it needs the results for all inodes.
 */
#include "check_files.h"

#include <algorithm>

#include <sys/stat.h>

#include "abi/file_flags.h"
#include "geometry.h"
#include "image.h"
#include "snapshot.h"
#include "ufs/ffs/extattr.h"

namespace volume
{

namespace
{

// Checks one inode, of either version. The versions differ in the width of block pointers, and
// only the second has attributes and a time of birth.
template <class Inode>
class file_check
{
public:
    file_check(std::span<std::uint8_t> disk, const fs &sb, found_files &found, fault_list &faults,
               std::uint32_t number, const Inode &inode)
        : disk_(disk), sb_(sb), found_(found), faults_(faults), number_(number), inode_(inode),
          file_(found.by_inode[number])
    {
    }

    void run()
    {
        // The mode in the results stays 0, by which later passes know a free inode.
        if (inode_.mode == 0) {
            if (inode_.size != 0 || inode_.blocks != 0)
                fault("is free, but has a size or blocks");
            return;
        }
        file_.mode = inode_.mode;
        file_.links = inode_.nlink;
        file_.flags = inode_.flags;
        file_.size = inode_.size;

        // The order matters: check_size looks at the fields copied above, and attributes and
        // contents both add to `held_`, which is compared at the end.
        check_times();
        check_attributes();
        if (check_size())
            check_pointers();
        // Without blocks the next pass reads nothing of this directory.
        if (damaged_)
            file_.blocks.clear();
        if (held_ != inode_.blocks)
            fault("holds ", held_, " units of 512 bytes, but says ", std::uint64_t{inode_.blocks});
    }

private:
    using pointer = std::remove_extent_t<decltype(Inode::db)>;
    static constexpr bool second_version = sizeof(Inode) == sizeof(ufs2_dinode);

    template <class... Parts>
    void fault(const Parts &...parts)
    {
        faults_.add("inode ", number_, " ", parts...);
    }

    void check_times()
    {
        auto sound = [](std::int32_t ns) { return ns >= 0 && ns < 1000000000; };
        if (!sound(inode_.atimensec) || !sound(inode_.mtimensec) || !sound(inode_.ctimensec))
            fault("has a time with more than a second of nanoseconds");
        // The first version has no such field, so this must not even be compiled for it.
        if constexpr (second_version) {
            if (!sound(inode_.birthnsec))
                fault("was born with more than a second of nanoseconds");
        }
    }

    void check_attributes()
    {
        if constexpr (second_version) {
            // Only volumes with this magic number have attributes, in at most two blocks: 32768
            // bytes with blocks of 16384.
            std::int32_t most = sb_.fs_magic == FS_UFS2EA_MAGIC ? UFS_NXADDR * sb_.fs_bsize : 0;
            if (inode_.extsize < 0 || inode_.extsize > most)
                return fault("has ", std::int32_t{inode_.extsize}, " bytes of attributes");
            std::vector<std::uint8_t> area;
            for (int i = 0; i < UFS_NXADDR; i++) {
                // With blocks of 8192, 8192 bytes need the first pointer only, 8193 need both. A
                // pointer that is not needed has to be 0.
                bool expected = inode_.extsize > i * sb_.fs_bsize;
                if (expected != (inode_.extblk[i] != 0))
                    fault("has not the blocks for its attributes");
                else if (std::int32_t size = ffs_blksize(&sb_, inode_.extsize, i);
                         expected && claim(inode_.extblk[i], size)) {
                    const std::uint8_t *block =
                        record_at<std::uint8_t>(disk_, inode_.extblk[i] << sb_.fs_fshift);
                    // The blocks may lie apart on the disk, but the attributes run on from one to
                    // the next, so they are joined before they are looked at.
                    area.insert(area.end(), block, block + size);
                }
            }
            // The size is compared first: if a block could not be claimed, the area is too short
            // to be read up to `extsize`.
            if (area.size() < std::size_t(inode_.extsize) ||
                !ffs_has_sound_attributes(area.data(), inode_.extsize))
                fault("has damaged attributes");
        }
    }

    /* False: there are no block pointers to look at. */
    bool check_size()
    {
        std::uint64_t size = inode_.size;
        bool is_going = size == 0 && file_.links == 0; /* with the last who has it open */
        // A short link has its text where the block pointers would be, so these must not be
        // followed. The limit can be negative, which would become huge as an unsigned number,
        // hence the max.
        bool link_inside = S_ISLNK(file_.mode) &&
                           size < std::uint64_t(std::max(0, std::int32_t{sb_.fs_maxsymlinklen}));
        switch (file_.mode & S_IFMT) {
        case S_IFDIR:
            // A directory has no holes, so it cannot be larger than the volume. This also bounds
            // the work for a size that is nonsense.
            if ((size == 0 && !is_going) || size % 512 != 0 ||
                size > found_.owners.size() * sb_.fs_fsize) {
                fault("is a directory of ", size, " bytes");
                damaged_ = true;
            }
            break;
        case S_IFREG:
            break;
        case S_IFLNK:
            if (size > 1024)
                fault("is a symbolic link of ", size, " bytes");
            else if (link_inside && has_zero(size))
                fault("is a symbolic link with a 0 in its text");
            break;
        case S_IFCHR:
        case S_IFBLK:
        case S_IFIFO:
        case S_IFSOCK:
            if (size != 0)
                fault("is no file with contents, but has ", size, " bytes");
            // A device keeps its number in place of the first pointer, which is no address.
            return false;
        default:
            fault("has the unknown mode ", file_.mode);
            return false;
        }
        if (size > sb_.fs_maxfilesize) {
            fault("has ", size, " bytes, more than a file may have");
            damaged_ = true;
            return false;
        }
        return !link_inside;
    }

    bool has_zero(std::uint64_t size) const
    {
        // The text may run on from `db` into `ib`, so it is read as bytes of the inode.
        const char *text = reinterpret_cast<const char *>(&inode_) + offsetof(Inode, db);
        return std::find(text, text + size, 0) != text + size;
    }

    void check_pointers()
    {
        // Rounded up: 8193 bytes in blocks of 8192 are 2 blocks.
        end_ = static_cast<std::int64_t>((inode_.size + std::uint64_t(sb_.fs_bsize) - 1) >>
                                         sb_.fs_bshift);
        for (int i = 0; i < UFS_NDADDR; i++)
            check_data(i, inode_.db[i]);
        // `covered` is how many blocks one pointer in the table stands for. With 2048 pointers to
        // a block, the first table starts at block 12 and covers 1 each, the second at 2060 and
        // covers 2048 each, the third at 4196364 and covers 2048 * 2048 each.
        std::int64_t first = UFS_NDADDR, covered = 1;
        for (const pointer &indirect : inode_.ib) {
            check_indirect(first, covered, indirect);
            covered *= sb_.fs_nindir;
            first += covered;
        }
        if (S_ISDIR(file_.mode) && std::int64_t(file_.blocks.size()) != end_) {
            fault("is a directory with holes");
            damaged_ = true;
        }
    }

    void check_data(std::int64_t block, std::int64_t address)
    {
        // A snapshot can have marks instead of addresses, which claim nothing. In another file the
        // same number is checked as an address.
        if (address == 0 || (file_.flags & SF_SNAPSHOT && ffs_is_mark(&sb_, address)))
            return;
        if (block >= end_) {
            fault("has a block behind its end, at ", address);
            damaged_ = true;
        } else if (claim(address, ffs_blksize(&sb_, inode_.size, block)) && S_ISDIR(file_.mode)) {
            // Blocks are visited in the order of the file, so the list has that order, too.
            file_.blocks.push_back(address);
        }
    }

    /* Each of its pointers covers so many blocks of the file, from `first` on. */
    void check_indirect(std::int64_t first, std::int64_t covered, std::int64_t address)
    {
        if (address == 0)
            return;
        if (first >= end_) {
            fault("has an indirect block behind its end, at ", address);
            damaged_ = true;
            return;
        }
        /* A block is claimed once, so this ends on any disk. */
        if (!claim(address, sb_.fs_bsize))
            return;
        const pointer *table = record_at<pointer>(disk_, std::uint64_t(address) << sb_.fs_fshift);
        // The whole table is read, even past the end of the file, so that pointers left over there
        // are found.
        for (std::int32_t i = 0; i < sb_.fs_nindir; i++, first += covered) {
            if (covered == 1)
                check_data(first, table[i]);
            else
                check_indirect(first, covered / sb_.fs_nindir, table[i]);
        }
    }

    // Enters this inode as the owner of all fragments of the block, or of none if it returns
    // false.
    bool claim(std::int64_t address, std::int32_t bytes)
    {
        // Counted before the checks, so that a bad address is not reported a second time as a
        // wrong number of units.
        held_ += std::uint64_t(bytes) / 512;
        std::int64_t count = bytes >> sb_.fs_fshift;
        // The count is subtracted from the size, since adding it to an arbitrary address could
        // overflow. A piece must not cross into the next block: with 8 fragments to a block, 3 of
        // them from number 6 on would reach 9.
        if (address <= 0 || address > sb_.fs_size - count ||
            ffs_fragnum(&sb_, address) + count > sb_.fs_frag) {
            fault("has a block at ", address, ", where none can be");
            damaged_ = true;
            return false;
        }
        for (std::int64_t i = address; i < address + count; i++) {
            // 0 means that nobody has it. An inode that uses a fragment twice is reported with its
            // own number.
            if (std::uint32_t other = found_.owners[i]) {
                if (other == found_files::volume_itself)
                    fault("has a block at ", i, ", where the volume has its own records");
                else
                    fault("has a block at ", i, ", as has inode ", other);
                damaged_ = true;
                return false;
            }
        }
        std::fill_n(found_.owners.begin() + address, count, number_);
        return true;
    }

    std::span<std::uint8_t> disk_;
    const fs &sb_;
    found_files &found_;
    fault_list &faults_;
    std::uint32_t number_;
    const Inode &inode_;
    found_file &file_;
    std::int64_t end_ = 0;   /* blocks up to the file's size */
    std::uint64_t held_ = 0; /* in units of 512 bytes */
    bool damaged_ = false;
};

} // namespace

template <class Inode>
static void check_inodes(std::span<std::uint8_t> disk, const fs &sb, found_files &found,
                         fault_list &faults)
{
    std::uint32_t per_group = sb.fs_ipg;
    for (std::uint32_t group = 0; group < sb.fs_ncg; group++) {
        const Inode *inodes = record_at<Inode>(disk, ffs_cgimin(&sb, group) << sb.fs_fshift);
        std::uint32_t count = per_group;
        // The second version prepares its inodes bit by bit, and behind this count the disk may
        // hold anything.
        if (sb.fs_magic != FS_UFS1_MAGIC)
            count = record_at<cg>(disk, ffs_cgtod(&sb, group) << sb.fs_fshift)->cg_initediblk;
        // The numbers below the root belong to no file. Inode 5 of group 2, with 1000 to a group,
        // is number 2005.
        for (std::uint32_t i = group == 0 ? UFS_ROOTINO : 0; i < count; i++)
            file_check<Inode>(disk, sb, found, faults, group * per_group + i, inodes[i]).run();
    }
}

// Looks both ways: what is listed has to be a snapshot, and a snapshot has to be listed exactly
// once, so duplicates are found as well.
static void check_list_of_snapshots(const fs &sb, const found_files &found, fault_list &faults)
{
    std::vector<std::uint32_t> listed = snapshots_of(sb);
    auto is_snapshot = [](const found_file &file) {
        return S_ISREG(file.mode) && file.flags & SF_SNAPSHOT && file.links > 0;
    };
    for (std::uint32_t number : listed)
        if (number >= found.by_inode.size() || !is_snapshot(found.by_inode[number]))
            faults.add("superblock: inode ", number, " is listed, but no snapshot");
    for (std::uint32_t number = 0; number < found.by_inode.size(); number++)
        if (is_snapshot(found.by_inode[number]) && std::ranges::count(listed, number) != 1)
            faults.add("inode ", number, " is a snapshot, but not listed once");
}

found_files find_files(std::span<std::uint8_t> disk, const fs &sb, fault_list &faults)
{
    found_files found;
    // Widened before the multiplication, so the product is not cut to 32 bits. The vector keeps
    // this size, as each file_check holds a reference into it.
    found.by_inode.resize(std::size_t{sb.fs_ncg} * sb.fs_ipg);
    found.owners.resize(sb.fs_size);

    auto take = [&](std::int64_t begin, std::int64_t end) {
        std::fill(found.owners.begin() + begin, found.owners.begin() + end,
                  found_files::volume_itself);
    };
    // The ranges of a group's records are relative to its base.
    for (std::uint32_t group = 0; group < sb.fs_ncg; group++) {
        metadata own = metadata_of(sb, group);
        take(ffs_cgbase(&sb, group) + own.begin, ffs_cgbase(&sb, group) + own.end);
    }
    // The table of the groups' counters takes whole fragments, so its size is rounded up.
    take(sb.fs_csaddr, sb.fs_csaddr + ffs_numfrags(&sb, ffs_fragroundup(&sb, sb.fs_cssize)));

    if (sb.fs_magic == FS_UFS1_MAGIC)
        check_inodes<ufs1_dinode>(disk, sb, found, faults);
    else
        check_inodes<ufs2_dinode>(disk, sb, found, faults);
    check_list_of_snapshots(sb, found, faults);
    return found;
}

} // namespace volume
