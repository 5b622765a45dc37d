/*
 * Walks the directories from the root, counts the names that lead to each inode, and then compares
 * these counts with the links the inodes claim. Modes, sizes and the blocks of directories come
 * from the first pass over the inodes. A directory that is found gets its parent noted and waits
 * in a list, from which the walk takes the next until none is left, so deep trees need no deep
 * stack. The counts are complete only then, so links are compared last. Faults are collected, and
 * the walk goes on with whatever can still be read.
 */
#include "check_directories.h"

#include <cstring>
#include <string>
#include <string_view>
#include <unordered_set>

#include <sys/stat.h>

#include "image.h"
#include "ufs/ufs/dir.h"

namespace volume
{

namespace
{

constexpr std::uint8_t whiteout = 14;

// Good for one run: the counts start at 0 and are not reset. It keeps references, so what it is
// given has to outlive it.
class directory_check
{
public:
    directory_check(std::span<std::uint8_t> disk, const fs &sb, const found_files &found,
                    const unnamed_files &unnamed, fault_list &faults)
        : disk_(disk), sb_(sb), found_(found), unnamed_(unnamed), faults_(faults),
          names_(found.by_inode.size()), parents_(found.by_inode.size())
    {
    }

    void run()
    {
        if (!S_ISDIR(found_.by_inode[UFS_ROOTINO].mode))
            return faults_.add("inode ", UFS_ROOTINO, " is not the root directory");
        // The root is its own parent, so its .. has to lead to itself, and an entry for it in
        // another directory counts as a second parent. The name added here is taken off again in
        // check_links.
        parents_[UFS_ROOTINO] = UFS_ROOTINO;
        names_[UFS_ROOTINO]++;
        waiting_.push_back(UFS_ROOTINO);
        while (!waiting_.empty()) {
            std::uint32_t next = waiting_.back();
            waiting_.pop_back();
            read_directory(next);
        }
        for (std::uint32_t inode = UFS_ROOTINO; inode < found_.by_inode.size(); inode++)
            check_links(inode);
    }

private:
    void read_directory(std::uint32_t inode)
    {
        const found_file &file = found_.by_inode[inode];
        std::unordered_set<std::string> names;
        // `entries` runs on over all blocks, so that only the first two entries of the whole
        // directory are places 0 and 1. `names` does so too, to find a name that is twice in
        // different blocks.
        std::uint64_t rest = file.size, entries = 0;
        for (std::int64_t block : file.blocks) {
            // The last block may be used in part: 10240 bytes in blocks of 8192 are read as 8192
            // and 2048.
            std::uint64_t length = std::min<std::uint64_t>(rest, sb_.fs_bsize);
            for (std::uint64_t at = 0; at < length; at += UFS_DIRBLKSIZ)
                read_chunk(inode, (std::uint64_t(block) << sb_.fs_fshift) + at, names, entries);
            rest -= length;
        }
        // No blocks means a directory that is empty while it goes away, or one whose damage has
        // been reported already.
        if (!file.blocks.empty() && (!names.contains(".") || !names.contains("..")))
            faults_.add("directory ", inode, " has no . or no ..");
    }

    void read_chunk(std::uint32_t directory, std::uint64_t start,
                    std::unordered_set<std::string> &names, std::uint64_t &entries)
    {
        for (unsigned at = 0; at < UFS_DIRBLKSIZ; entries++) {
            const direct *entry = record_at<direct>(disk_, start + at);
            unsigned reclen = entry->reclen, rest = UFS_DIRBLKSIZ - at;
            // A length that passes is not 0 and ends within the chunk, so the loop moves on and
            // stops at its end. After a bad one the next entry cannot be found, and the rest of
            // this chunk is left out.
            if (reclen % 4 != 0 || reclen < ufs_dirsiz(1) || reclen > rest ||
                (entry->ino != 0 && reclen < ufs_dirsiz(entry->namlen)))
                return faults_.add("directory ", directory, " has an entry of ", reclen,
                                   " bytes, the name of which has ", unsigned{entry->namlen});
            // Inode 0 marks unused space, which still counts as a place.
            if (entry->ino != 0)
                read_entry(directory, *entry, names, entries);
            at += reclen;
        }
    }

    void read_entry(std::uint32_t directory, const direct &entry,
                    std::unordered_set<std::string> &names, std::uint64_t place)
    {
        std::string name(entry.name, entry.namlen);
        std::uint32_t inode = entry.ino;
        // The byte behind the name belongs to the entry, since read_chunk has compared its length
        // with that of the name.
        if (name.empty() || name.find('\0') != name.npos || name.find('/') != name.npos ||
            entry.name[entry.namlen] != 0)
            return faults_.add("directory ", directory, " has a name that is none");
        if (!names.insert(name).second)
            faults_.add("directory ", directory, " has ", name, " twice");
        // A whiteout hides a name and has no file. It has to be let through before the next check,
        // which would call its inode free.
        if (inode == UFS_WINO && entry.type == whiteout)
            return;
        if (inode < UFS_ROOTINO || inode >= found_.by_inode.size() ||
            found_.by_inode[inode].mode == 0)
            return faults_.add("directory ", directory, " has ", name, " for inode ", inode,
                               ", which is free");

        const found_file &file = found_.by_inode[inode];
        // The type is the upper part of the mode: 0040000 for a directory gives 4. Volumes in the
        // old format have no types, so 0 is expected there.
        unsigned type = sb_.fs_maxsymlinklen > 0 ? (file.mode & S_IFMT) >> 12 : 0;
        if (entry.type != type)
            faults_.add("directory ", directory, " has ", name, " with type ", unsigned{entry.type},
                        ", not ", type);
        // The entries . and .. count as well, since the inode's links include them.
        names_[inode]++;
        if (place < 2) {
            std::uint32_t expected = place == 0 ? directory : parents_[directory];
            if (name != (place == 0 ? "." : "..") || inode != expected)
                faults_.add("directory ", directory, " begins with ", name, " for inode ", inode);
        } else if (S_ISDIR(file.mode)) {
            // A directory is put on the list only when it gets its parent, so it is read once and
            // a loop in the tree ends.
            if (parents_[inode] != 0)
                return faults_.add("directory ", inode, " is in two directories");
            parents_[inode] = directory;
            waiting_.push_back(inode);
        }
    }

    void check_links(std::uint32_t inode)
    {
        const found_file &file = found_.by_inode[inode];
        if (file.mode == 0)
            return;
        /* The root has no name, but its .. leads to itself. */
        std::int32_t names = names_[inode] - (inode == UFS_ROOTINO);
        // The journal's file is named by the superblock instead of a directory, which counts as
        // its one name.
        if (sb_.fs_journal_location == UFS_WAPBL_JOURNALLOC_IN_FILESYSTEM &&
            sb_.fs_journallocs[3] == inode)
            names++;
        // Removed while still open: the journal knows of it, so it is not lost.
        if (names == 0 && file.links == 0 && unnamed_.contains(inode))
            return;
        if (names == 0)
            faults_.add("inode ", inode, " is in use, but has no name");
        else if (names != file.links)
            faults_.add("inode ", inode, " has ", names, " names, but says ", file.links);
    }

    std::span<std::uint8_t> disk_;
    const fs &sb_;
    const found_files &found_;
    const unnamed_files &unnamed_;
    fault_list &faults_;
    // Both this and `parents_` are indexed by inode; a parent of 0 means not reached yet.
    std::vector<std::int32_t> names_;
    std::vector<std::uint32_t> parents_; /* of directories that were reached */
    std::vector<std::uint32_t> waiting_;
};

} // namespace

void check_directories(std::span<std::uint8_t> disk, const fs &sb, const found_files &found,
                       const unnamed_files &unnamed, fault_list &faults)
{
    directory_check(disk, sb, found, unnamed, faults).run();
}

} // namespace volume
