/*
 * Takes snapshots of an unmounted UFS volume, shows the volume as a snapshot has it, and checks
 * what snapshots show. A snapshot is a file with a pointer for each block of the volume: 0 means
 * that the block on the disk still holds, a mark that there is nothing to show, and an address
 * leads to a saved copy. snapshot_maker changes the disk but reads from a copy made beforehand,
 * since taking blocks alters the very maps that are to be saved. show_as() goes the other way and
 * puts the volume together from the pointers.
 */
#include "snapshot.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <optional>
#include <set>
#include <stdexcept>
#include <string_view>

#include <sys/stat.h>

#include "abi/file_flags.h"
#include "check.h"
#include "check_files.h"
#include "check_superblock.h"
#include "counts.h"
#include "geometry.h"
#include "image.h"
#include "pointers.h"
#include "ufs/ufs/dir.h"

namespace volume
{

static constexpr char damaged[] = "the volume is damaged";

// For pointer_to() when only looking: without an address for a missing indirect block it gives a
// null pointer and leaves the disk as it is.
static std::int64_t nothing()
{
    return 0;
}

namespace
{

/* A volume's own records, in a disk's bytes: as they are now, or as a snapshot shows them. */
template <class Inode>
struct records {
    std::span<std::uint8_t> disk;
    const fs &sb;

    template <class Record>
    Record *at(std::int64_t address) const
    {
        return record_at<Record>(disk, std::uint64_t(address) << sb.fs_fshift);
    }
    Inode &inode(std::uint32_t number) const
    {
        return at<Inode>(ffs_ino_to_fsba(&sb, number))[ffs_ino_to_fsbo(&sb, number)];
    }
    cg *header(std::uint32_t group) const { return at<cg>(ffs_cgtod(&sb, group)); }
    bool is_free(std::int64_t address) const
    {
        // One bit for each fragment, set if it is free.
        return bit(cg_blksfree(header(ffs_dtog(&sb, address))), ffs_dtogd(&sb, address));
    }
    void set_free(std::int64_t address, bool free) const
    {
        set_bit(cg_blksfree(header(ffs_dtog(&sb, address))), ffs_dtogd(&sb, address), free);
    }

    /* After the groups' maps have changed. */
    void count() const
    {
        // Each group's counts go into its header, from there into the summary, and their sum into
        // the superblock, so that all three agree.
        fs *superblock = record_at<fs>(disk, sb.fs_sblockloc);
        csum *summary = at<csum>(sb.fs_csaddr);
        csum_total total{};
        for (std::uint32_t group = 0; group < sb.fs_ncg; group++) {
            cg *own = header(group);
            count_group(sb, own, fragments_of(sb, group));
            summary[group] = own->cg_cs;
            add(total, own->cg_cs);
        }
        superblock->fs_cstotal = total;
    }
};

// now_ is the disk itself; old_ is a copy of all its bytes, made into what the new snapshot shows.
// Both refer to sb_, and old_ to old_bytes_, so those fields have to come first and the object
// must not be copied.
template <class Inode>
class snapshot_maker
{
public:
    snapshot_maker(std::span<std::uint8_t> disk, const fs &sb)
        : sb_(sb), now_{disk, sb_}, old_bytes_(disk.begin(), disk.end()), old_{old_bytes_, sb_},
          older_(snapshots_of(sb))
    {
        fault_list faults;
        owners_ = find_files(disk, sb, faults).owners;
    }

    void run(const std::string &name)
    {
        // Both searches only read, so they throw before anything is written. Then the order
        // matters: older snapshots save the true old blocks from old_, forget_older() alters old_,
        // and make_inode() copies the altered blocks for the new snapshot.
        const std::uint32_t number = find_inode();
        const std::uint64_t entry = find_place(name);
        find_blocks_that_change(number, entry);
        for (std::uint32_t other : older_)
            save(other);
        forget_older();

        make_inode(number);
        make_name(entry, name, number);
        cg *header = now_.header(ffs_ino_to_cg(&sb_, number));
        set_bit(cg_inosused(header), number % sb_.fs_ipg, true);
        // Lowered before count(), which passes cg_cs on to the summary and the total.
        header->cg_cs.cs_nifree = header->cg_cs.cs_nifree - 1;
        // The first empty slot. There is one, because take_snapshot() has found the last slot
        // empty.
        record_at<fs>(now_.disk, sb_.fs_sblockloc)->fs_snapinum[older_.size()] = number;
        now_.count();
    }

private:
    // UFS2 fills in inodes only as they are needed, and cg_initediblk tells how many of the
    // group's are ready; in UFS1 all are.
    bool is_ready(std::uint32_t group, std::uint32_t inode) const
    {
        return sb_.fs_magic == FS_UFS1_MAGIC ||
               inode < std::uint32_t(now_.header(group)->cg_initediblk);
    }

    std::uint32_t find_inode() const
    {
        for (std::uint32_t group = 0; group < sb_.fs_ncg; group++)
            for (std::uint32_t i = 0; i < std::uint32_t(sb_.fs_ipg) && is_ready(group, i); i++)
                if (!bit(cg_inosused(now_.header(group)), i))
                    return group * sb_.fs_ipg + i;
        throw std::runtime_error("the volume has no free inode");
    }

    /* An entry of the root directory that has room for a new one behind it. */
    std::uint64_t find_place(const std::string &name)
    {
        Inode &root = now_.inode(UFS_ROOTINO);
        std::optional<std::uint64_t> place;
        // The walk goes on after a place has been found, as the name may exist further on.
        for (std::uint64_t offset = 0; offset < root.size; offset += UFS_DIRBLKSIZ) {
            const std::int64_t address =
                *pointer_to(now_.disk, sb_, root, ffs_lblkno(&sb_, std::int64_t(offset)), nothing);
            const std::uint64_t chunk = (std::uint64_t(address) << sb_.fs_fshift) +
                                        std::uint64_t(ffs_blkoff(&sb_, std::int64_t(offset)));
            for (unsigned at = 0; at < UFS_DIRBLKSIZ;) {
                const direct *entry = record_at<direct>(now_.disk, chunk + at);
                if (entry->ino != 0 && name == std::string_view(entry->name, entry->namlen))
                    throw std::runtime_error("the root directory has " + name + " already");
                // An entry may reach further than its name needs. One of 500 bytes with a name of
                // 2 letters uses 12, and "snap" needs 16, so both fit.
                if (!place && entry->ino != 0 &&
                    entry->reclen >= ufs_dirsiz(entry->namlen) + ufs_dirsiz(unsigned(name.size())))
                    place = chunk + at;
                at += entry->reclen;
            }
        }
        if (!place)
            throw std::runtime_error("the root directory has no room for a name");
        return *place;
    }

    /* What the kernel changes all the time is among it, so that it need not ask. */
    void find_blocks_that_change(std::uint32_t number, std::uint64_t entry)
    {
        // Turns a fragment address and a length into block numbers. The first step only goes to
        // the next block's start: with 8 fragments in a block, 4 fragments from 13 on end before
        // 17 and touch blocks 1 and 2. The set drops blocks that are named twice.
        auto add = [&](std::int64_t from, std::int64_t bytes) {
            const std::int64_t end = from + ((bytes + sb_.fs_fsize - 1) >> sb_.fs_fshift);
            for (; from < end; from += sb_.fs_frag - ffs_fragnum(&sb_, from))
                changing_.insert(ffs_fragstoblks(&sb_, from));
        };
        add(sb_.fs_sblockloc >> sb_.fs_fshift, SBLOCKSIZE);
        add(sb_.fs_csaddr, sb_.fs_cssize);
        for (std::uint32_t group = 0; group < sb_.fs_ncg; group++)
            add(ffs_cgtod(&sb_, group), sb_.fs_cgsize);
        // Saving blocks for older snapshots changes their inodes.
        for (std::uint32_t other : older_)
            add(ffs_ino_to_fsba(&sb_, other), 1);
        add(ffs_ino_to_fsba(&sb_, number), 1);
        add(std::int64_t(entry >> sb_.fs_fshift), 1);
    }

    std::int64_t take_block()
    {
        // Only whole blocks are taken. next_ need not go back, as nothing on the disk is freed
        // meanwhile; the block returned is no longer free, so the next call steps over it.
        for (; next_ + sb_.fs_frag <= sb_.fs_size; next_ += sb_.fs_frag) {
            if (!is_free(now_, next_))
                continue;
            for (int i = 0; i < sb_.fs_frag; i++)
                now_.set_free(next_ + i, false);
            // An indirect block has to start with pointers of 0, and a copy of a short last block
            // ends in zeros.
            std::memset(now_.template at<void *>(next_), 0, sb_.fs_bsize);
            return next_;
        }
        throw std::runtime_error("the volume is too full for a snapshot");
    }

    /* All fragments of a block. */
    bool is_free(const records<Inode> &volume, std::int64_t address) const
    {
        const std::int64_t end = std::min<std::int64_t>(address + sb_.fs_frag, sb_.fs_size);
        while (address < end && volume.is_free(address))
            address++;
        return address == end;
    }

    // A reference into the disk. Even a caller that only reads it can cause indirect blocks to be
    // taken, which the inode counts at once.
    auto &pointer_of(std::uint32_t number, std::int64_t block)
    {
        Inode &inode = now_.inode(number);
        return *pointer_to(now_.disk, sb_, inode, block, [&] {
            inode.blocks = inode.blocks + sb_.fs_bsize / 512;
            return take_block();
        });
    }

    void copy(std::uint32_t number, std::int64_t block, const records<Inode> &from)
    {
        Inode &inode = now_.inode(number);
        const std::int64_t address = take_block(), source = ffs_blkstofrags(&sb_, block);
        // The volume's last block may be short: with 8 fragments in a block and 1003 in the
        // volume, block 125 starts at 1000 and has 3 to copy.
        const std::int64_t fragments = std::min<std::int64_t>(sb_.fs_frag, sb_.fs_size - source);
        std::memcpy(now_.template at<void *>(address), from.template at<void *>(source),
                    std::size_t(fragments << sb_.fs_fshift));
        auto &pointer = pointer_of(number, block);
        pointer = static_cast<decltype(+pointer)>(address);
        inode.blocks = inode.blocks + sb_.fs_bsize / 512;
    }

    void save(std::uint32_t other)
    {
        // With a pointer of 0 the older snapshot still relies on the block on the disk, which is
        // about to change. Another value is its own copy or a mark, and stays.
        for (std::int64_t block : changing_)
            if (pointer_of(other, block) == 0)
                copy(other, block, old_);
    }

    /* A snapshot shows those before it as empty files. */
    void forget_older()
    {
        for (std::uint32_t other : older_) {
            Inode &inode = old_.inode(other);
            inode.size = 0;
            inode.blocks = 0;
            inode.flags = inode.flags & ~SF_SNAPSHOT;
            std::memset(inode.db, 0, sizeof(inode.db));
            std::memset(inode.ib, 0, sizeof(inode.ib));
        }
        // owners_ and the map in old_ both date from before save(), so the blocks that save() took
        // are in neither.
        for (std::int64_t i = 0; i < sb_.fs_size; i++)
            if (is_older(owners_[std::size_t(i)]))
                old_.set_free(i, true);
        std::ranges::fill(record_at<fs>(old_.disk, sb_.fs_sblockloc)->fs_snapinum, 0);
        old_.count();
    }
    bool is_older(std::uint32_t inode) const
    {
        return std::ranges::find(older_, inode) != older_.end();
    }

    /* What nobody has written yet has no copy either. */
    bool has_only_new_inodes(std::int64_t address) const
    {
        const std::uint32_t group = ffs_dtog(&sb_, address);
        // The block's place among the group's inode blocks. If its first inode is not ready, none
        // is, as cg_initediblk is a plain limit: with 128 inodes in a block, block 3 starts at
        // inode 384 and is new if at most 384 are ready.
        const std::int64_t block = (address - ffs_cgimin(&sb_, group)) >> sb_.fs_fragshift;
        return address >= ffs_cgimin(&sb_, group) && block < sb_.fs_ipg / sb_.fs_inopb &&
               !is_ready(group, std::uint32_t(block * sb_.fs_inopb));
    }

    void make_inode(std::uint32_t number)
    {
        const std::int64_t blocks = ffs_blocks_shown(&sb_);
        Inode &inode = now_.inode(number);
        // The only thing kept from the inode's earlier use.
        const std::uint32_t generation = inode.gen;
        inode = Inode{};
        inode.gen = generation;
        inode.mode = S_IFREG | 0400;
        inode.nlink = 1;
        inode.flags = SF_SNAPSHOT;
        // The volume's blocks, and behind them the list: 8 bytes for each changing block and 8 for
        // the count.
        inode.size = std::uint64_t(ffs_lblktosize(&sb_, blocks)) + 8 * (changing_.size() + 1);
        inode.mtime = static_cast<decltype(+inode.mtime)>(std::time(nullptr));
        inode.atime = inode.ctime = +inode.mtime;

        // A pointer stays 0 if its block is in use and belongs to no older snapshot. Those of
        // older snapshots are tested first, because forget_older() has freed them in old_ and they
        // would get BLK_NOCOPY instead. Blocks taken since the copy was made, even for this
        // snapshot, are free in old_ and so need no copy.
        for (std::int64_t block = 0; block < blocks; block++) {
            const std::int64_t address = ffs_blkstofrags(&sb_, block);
            auto &pointer = pointer_of(number, block);
            if (is_older(owners_[std::size_t(address)]))
                pointer = BLK_SNAP;
            else if (is_free(old_, address) || has_only_new_inodes(address))
                pointer = BLK_NOCOPY;
        }
        for (std::int64_t block : changing_)
            copy(number, block, old_);
        write_list(number, blocks);
    }

    void write_list(std::uint32_t number, std::int64_t block)
    {
        std::vector<disk_i64> list(1);
        // The count includes itself: five changing blocks give 6 and then their numbers in rising
        // order, 48 bytes in all.
        list[0] = std::int64_t(changing_.size() + 1);
        for (std::int64_t changing : changing_) {
            list.emplace_back();
            list.back() = changing;
        }
        const std::size_t in_block = std::size_t(sb_.fs_bsize) / sizeof(disk_i64);
        for (std::size_t at = 0; at < list.size(); at += in_block, block++) {
            const std::int64_t address = take_block();
            auto &pointer = pointer_of(number, block);
            pointer = static_cast<decltype(+pointer)>(address);
            Inode &inode = now_.inode(number);
            inode.blocks = inode.blocks + sb_.fs_bsize / 512;
            std::memcpy(now_.template at<void *>(address), &list[at],
                        std::min(list.size() - at, in_block) * sizeof(disk_i64));
        }
    }

    void make_name(std::uint64_t place, const std::string &name, std::uint32_t number)
    {
        direct *before = record_at<direct>(now_.disk, place);
        const unsigned size = ufs_dirsiz(before->namlen);
        auto *entry = record_at<direct>(now_.disk, place + size);
        std::memset(static_cast<void *>(entry), 0, ufs_dirsiz(unsigned(name.size())));
        entry->ino = number;
        // Worked out before the old entry is cut. An entry of 500 bytes that uses 12 is split into
        // 12 and 488, so the chunk stays covered without a gap.
        entry->reclen = static_cast<std::uint16_t>(before->reclen - size);
        entry->type = sb_.fs_maxsymlinklen > 0 ? S_IFREG >> 12 : 0;
        entry->namlen = static_cast<std::uint8_t>(name.size());
        std::memcpy(entry->name, name.data(), name.size());
        before->reclen = static_cast<std::uint16_t>(size);
    }

    // A copy, so it stays as it was while the superblock on the disk changes.
    const fs sb_;
    records<Inode> now_;
    std::vector<std::uint8_t> old_bytes_;
    records<Inode> old_;
    std::vector<std::uint32_t> older_;
    std::vector<std::uint32_t> owners_; /* of each fragment, before anything changes */
    std::set<std::int64_t> changing_;
    std::int64_t next_ = 0; /* no block before it is free */
};

} // namespace

template <class Inode>
static std::vector<std::uint8_t> show_as(std::span<std::uint8_t> disk, const fs &sb,
                                         std::uint32_t number)
{
    const std::size_t size = std::size_t(sb.fs_size) << sb.fs_fshift;
    // Starts as zeros, and blocks with a mark are left so.
    std::vector<std::uint8_t> shown(size);
    Inode &inode = records<Inode>{disk, sb}.inode(number);
    for (std::int64_t block = 0; block < ffs_blocks_shown(&sb); block++) {
        const auto *pointer = pointer_to(disk, sb, inode, block, nothing);
        // A missing indirect block counts like a pointer of 0: the blocks under it are read from
        // their own places on the disk.
        const std::int64_t address = pointer ? std::int64_t{*pointer} : 0;
        if (ffs_is_mark(&sb, address))
            continue;
        const std::size_t to = std::size_t(ffs_lblktosize(&sb, block));
        // With blocks of 32768 bytes and fragments of 4096, block 5 comes from byte 163840 if its
        // pointer is 0, and from byte 3276800 if it is 800.
        const std::size_t from = address ? std::size_t(address) << sb.fs_fshift : to;
        std::memcpy(&shown[to], &disk[from], std::min<std::size_t>(sb.fs_bsize, size - to));
    }
    return shown;
}

static std::vector<std::uint8_t> show(std::span<std::uint8_t> disk, const fs &sb,
                                      std::uint32_t number)
{
    return sb.fs_magic == FS_UFS1_MAGIC ? show_as<ufs1_dinode>(disk, sb, number)
                                        : show_as<ufs2_dinode>(disk, sb, number);
}

void take_snapshot(std::span<std::uint8_t> disk, const std::string &name)
{
    if (name.empty() || name.size() > UFS_MAXNAMLEN || name.find('/') != name.npos)
        throw std::runtime_error("no file can have that name");
    // What follows uses pointers, record lengths and the superblock as they are, so a volume with
    // faults is turned away first.
    if (!check_volume(disk).empty())
        throw std::runtime_error(damaged);
    fault_list faults;
    const fs sb = *find_superblock(disk, faults);
    if (sb.fs_clean != FS_ISCLEAN || sb.fs_flags & FS_DOWAPBL)
        throw std::runtime_error("the volume was not unmounted");
    if (sb.fs_snapinum[std::size(sb.fs_snapinum) - 1] != 0)
        throw std::runtime_error("the volume has as many snapshots as it can have");
    if (sb.fs_magic == FS_UFS1_MAGIC)
        snapshot_maker<ufs1_dinode>(disk, sb).run(name);
    else
        snapshot_maker<ufs2_dinode>(disk, sb).run(name);
}

// Slots are filled from the front, oldest first, so the first 0 ends the list.
std::vector<std::uint32_t> snapshots_of(const fs &sb)
{
    std::vector<std::uint32_t> found;
    for (std::uint32_t number : sb.fs_snapinum) {
        if (number == 0)
            break;
        found.push_back(number);
    }
    return found;
}

std::vector<std::uint8_t> shown_by(std::span<std::uint8_t> disk, std::size_t n)
{
    if (!check_volume(disk).empty())
        throw std::runtime_error(damaged);
    fault_list faults;
    const fs sb = *find_superblock(disk, faults);
    const std::vector<std::uint32_t> all = snapshots_of(sb);
    // n counts from 1, which stands for the first slot.
    if (n > all.size())
        throw std::runtime_error("the volume has no such snapshot");
    return show(disk, sb, all[n - 1]);
}

void check_snapshots(std::span<std::uint8_t> disk, const fs &sb, fault_list &faults)
{
    for (std::uint32_t number : snapshots_of(sb)) {
        std::vector<std::uint8_t> shown = show(disk, sb, number);
        // forget_older() empties this list in what a new snapshot shows, so an entry here is a
        // fault in itself, and the rest of that snapshot is not checked.
        if (record_at<fs>(shown, sb.fs_sblockloc)->fs_snapinum[0] != 0) {
            faults.add("snapshot ", number, " shows snapshots");
            continue;
        }
        // What a snapshot shows has to pass as a volume of its own; its faults are passed on with
        // the snapshot's inode number.
        for (const std::string &fault : check_volume(shown))
            faults.add("snapshot ", number, ": ", fault);
    }
}

} // namespace volume
