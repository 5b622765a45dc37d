/*
 * Replays a volume's log onto the disk's bytes. replay_journal() checks the log's place in the
 * superblock, copies the log and has the reader walk the records from tail to head. While it
 * walks, nothing is written: a block record notes where the latest contents for a home are, a
 * revocation drops the note, and inode records gather unnamed files. The notes that remain are
 * then copied home, and one may also redirect the caller's place into the log.
 */
#include "journal.h"

#include <algorithm>
#include <bit>
#include <map>
#include <vector>

#include "image.h"
#include "vfs/journal/format.h"

namespace volume
{

namespace
{

class journal_reader
{
public:
    journal_reader(std::span<std::uint8_t> disk, std::span<const std::uint8_t> log,
                   std::uint64_t block_size, fault_list &faults)
        : disk_(disk), log_(log), block_(block_size), faults_(faults)
    {
    }

    void run()
    {
        auto header = reinterpret_cast<const journal_header *>(log_.data());
        if (header->wc_type != WAPBL_WC_HEADER)
            return faults_.add("journal: no header");
        auto other = reinterpret_cast<const journal_header *>(log_.data() + block_);
        // Each of the first two blocks has a header; the higher generation holds.
        if (other->wc_generation > header->wc_generation)
            header = other;

        ring_ = header->wc_circ_off;
        ring_size_ = header->wc_circ_size;
        std::uint64_t head = header->wc_head, tail = header->wc_tail;
        // The test of ring_ comes first so that the subtraction cannot wrap: the log has at least
        // three blocks.
        if (ring_ != 2 * block_ || ring_size_ == 0 || ring_size_ > log_.size() - ring_ ||
            ring_size_ % block_ != 0)
            return faults_.add("journal: a ring of ", ring_size_, " bytes at ", ring_);
        if (head == 0 && tail == 0)
            return;
        for (std::uint64_t offset : {head, tail}) {
            if (offset < ring_ || offset >= ring_ + ring_size_ || offset % block_ != 0)
                return faults_.add("journal: records from ", tail, " to ", head);
        }
        at_ = tail;
        // A head before the tail means that the records go round the ring's end. With blocks of
        // 512, 62 of them in the ring, tail 31232 and head 2048 leave 2048 + 31744 - 31232 = 2560
        // bytes, five blocks. Equal but not zero, they mean a full ring.
        left_ = head > tail ? head - tail : head + ring_size_ - tail;
        // A record that makes no sense ends the walk, but what was noted before it is still
        // copied.
        while (left_ > 0 && read_record())
            ;
        for (auto [home, contents] : newest)
            std::copy_n(log_.begin() + std::ptrdiff_t(contents), block_,
                        disk_.begin() + std::ptrdiff_t(home));
    }

    unnamed_files unnamed;
    std::map<std::uint64_t, std::uint64_t> newest; /* from a home to its contents in the log */

private:
    /* The next log block, or null at the end of what is needed. */
    const std::uint8_t *next()
    {
        if (left_ == 0)
            return nullptr;
        const std::uint8_t *block = log_.data() + at_;
        at_ += block_;
        left_ -= block_;
        if (at_ == ring_ + ring_size_)
            at_ = ring_;
        return block;
    }

    bool read_record()
    {
        std::uint64_t start = at_;
        const std::uint8_t *block = next();
        auto list = reinterpret_cast<const journal_blocks *>(block);
        bool sound = false;
        switch (list->wc_type) {
        case WAPBL_WC_BLOCKS:
        case WAPBL_WC_REVOCATIONS:
            sound = read_blocks(*list);
            break;
        case WAPBL_WC_INODES:
            sound = read_inodes(*reinterpret_cast<const journal_inodes *>(block));
            break;
        }
        if (!sound)
            faults_.add("journal: the record at ", start, " makes no sense");
        return sound;
    }

    bool read_blocks(const journal_blocks &list)
    {
        if (list.wc_blkcount < 0 || list.wc_blkcount > journal_blocks_in(int(block_)))
            return false;
        for (std::int32_t i = 0; i < list.wc_blkcount; i++) {
            std::uint64_t sector = std::uint64_t(list.wc_blocks[i].wc_daddr), home = sector * 512;
            std::uint64_t length = std::uint32_t(std::int32_t{list.wc_blocks[i].wc_dlen});
            // The sector is compared before home is used, because sector * 512 can wrap round in
            // 64 bits.
            if (sector > disk_.size() / 512 || length > disk_.size() - home || length % block_ != 0)
                return false;
            for (; length > 0; length -= block_, home += block_) {
                // A revocation has no contents in the log, so next() is not called for it. A later
                // block record can note the same home again.
                if (list.wc_type == WAPBL_WC_REVOCATIONS) {
                    newest.erase(home);
                    continue;
                }
                const std::uint8_t *contents = next();
                if (!contents)
                    return false;
                newest[home] = std::uint64_t(contents - log_.data());
            }
        }
        return true;
    }

    bool read_inodes(const journal_inodes &list)
    {
        if (list.wc_inocnt < 0 || list.wc_inocnt > journal_inodes_in(int(block_)))
            return false;
        // Such a record starts the list afresh; others add to it.
        if (list.wc_clear)
            unnamed.clear();
        for (std::int32_t i = 0; i < list.wc_inocnt; i++)
            unnamed[list.wc_inodes[i].wc_inumber] = list.wc_inodes[i].wc_imode;
        return true;
    }

    std::span<std::uint8_t> disk_;
    std::span<const std::uint8_t> log_;
    std::uint64_t block_;
    fault_list &faults_;
    std::uint64_t ring_ = 0, ring_size_ = 0, at_ = 0, left_ = 0;
};

} // namespace

unnamed_files replay_journal(std::span<std::uint8_t> disk, const fs &sb, fault_list &faults,
                             std::uint64_t *place)
{
    if (!(sb.fs_flags & FS_DOWAPBL))
        return {};
    std::uint64_t first = sb.fs_journallocs[0], count = sb.fs_journallocs[1],
                  size = sb.fs_journallocs[2];
    // Divisions instead of products, so that huge numbers cannot wrap. Two headers and one block
    // of ring are the least.
    if (sb.fs_journal_version != UFS_WAPBL_VERSION || size < 512 || size > MAXBSIZE ||
        !std::has_single_bit(size) || first > disk.size() / size || count < 3 ||
        count > disk.size() / size - first) {
        faults.add("superblock: a journal of ", count, " blocks of ", size, " bytes at ", first);
        return {};
    }
    /* The disk's bytes change under the log if a record leads there, so read from a copy. */
    std::span<std::uint8_t> part = disk.subspan(first * size, count * size);
    std::vector<std::uint8_t> log(part.begin(), part.end());
    journal_reader reader(disk, log, size, faults);
    reader.run();
    // If the place is 66000 and blocks have 512 bytes, its block starts at 65536 and the rest is
    // 464. Contents at 2048 in a log that starts at block 2000 make it 1024000 + 2048 + 464 =
    // 1026512.
    if (place)
        if (auto copy = reader.newest.find(*place - *place % size); copy != reader.newest.end())
            *place = first * size + copy->second + *place % size;
    return reader.unnamed;
}

} // namespace volume
