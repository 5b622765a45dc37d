/*
 * Turns a folder into a disk image with a UFS volume, and room for a journal and swap if wished.
 * The folder is read into a tree, from which a fitting superblock is worked out; then the image is
 * made and labelled. write_files() numbers the inodes before it writes any, since directories hold
 * the numbers of their entries. An inode_writer for each file then fills in the inode and takes
 * blocks through the shared space object, whose finish() has to come last.
 */
#include "make.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <stdexcept>
#include <system_error>

#include <fcntl.h>
#include <unistd.h>

#include "image.h"
#include "label.h"
#include "pointers.h"
#include "space.h"
#include "ufs/ufs/dir.h"

namespace volume
{

namespace
{

// Owns an open file; a copy would close the same number twice.
class descriptor
{
public:
    explicit descriptor(const std::string &path) : number_(open(path.c_str(), O_RDONLY))
    {
        if (number_ < 0)
            throw std::system_error(errno, std::generic_category(), path);
    }
    descriptor(const descriptor &) = delete;
    descriptor &operator=(const descriptor &) = delete;
    ~descriptor() { close(number_); }
    operator int() const { return number_; }

private:
    int number_;
};

/* Entries one after another; the last of each chunk reaches to the chunk's end. */
class directory_writer
{
public:
    void add(const std::string &name, std::uint32_t inode, mode_t mode)
    {
        std::uint32_t size = ufs_dirsiz(static_cast<unsigned>(name.size()));
        // An entry may not cross a chunk's end. If it does not fit, a new chunk begins and the
        // last entry keeps its reach; the first call, with no bytes yet, goes this way too.
        // Otherwise the last entry is cut down to what it uses. With chunks of 512 bytes, "."
        // first has a reclen of 512; adding ".." makes that 12 and leaves 500 for "..".
        if (bytes_.size() - next_ < size) {
            next_ = bytes_.size();
            bytes_.resize(next_ + UFS_DIRBLKSIZ);
        } else {
            entry_at(last_)->reclen = static_cast<std::uint16_t>(next_ - last_);
        }
        direct *entry = entry_at(next_);
        entry->ino = inode;
        entry->reclen = static_cast<std::uint16_t>(bytes_.size() - next_);
        // The file type's bits, moved down, are the entry's type: 0040000 for a folder gives 4,
        // 0100000 for a regular file 8.
        entry->type = static_cast<std::uint8_t>((mode & S_IFMT) >> 12);
        entry->namlen = static_cast<std::uint8_t>(name.size());
        std::memcpy(entry->name, name.data(), name.size());
        last_ = next_;
        next_ += size;
    }
    const std::vector<std::uint8_t> &bytes() const { return bytes_; }

private:
    direct *entry_at(std::size_t offset) { return record_at<direct>(bytes_, offset); }

    std::vector<std::uint8_t> bytes_;
    std::size_t last_ = 0, next_ = 0;
};

} // namespace

// The size of the result depends on the names alone, so needed_by() can ask for it before there
// are inode numbers.
static std::vector<std::uint8_t> entries_of(const file &directory, std::uint32_t parent)
{
    directory_writer entries;
    entries.add(".", directory.inode, S_IFDIR);
    entries.add("..", parent, S_IFDIR);
    for (const auto &[name, entry] : directory.entries)
        entries.add(name, entry->inode, entry->status.st_mode);
    return entries.bytes();
}

namespace
{

/* Fills in one inode and what belongs to it. */
template <class Inode>
class inode_writer
{
public:
    inode_writer(std::span<std::uint8_t> disk, const fs &sb, space &space, std::uint32_t number)
        : disk_(disk), sb_(sb), space_(space), group_(ffs_ino_to_cg(&sb, number)),
          inode_(record_at<Inode>(disk, ffs_ino_to_fsba(&sb, number) << sb.fs_fshift) +
                 ffs_ino_to_fsbo(&sb, number))
    {
    }

    void set_status(const file &file, bool keep_owner)
    {
        inode_->mode = static_cast<std::uint16_t>(file.status.st_mode);
        inode_->nlink = static_cast<std::int16_t>(file.links);
        if (keep_owner) {
            inode_->uid = file.status.st_uid;
            inode_->gid = file.status.st_gid;
        }
        set_time(inode_->atime, inode_->atimensec, file.status.st_atim);
        set_time(inode_->mtime, inode_->mtimensec, file.status.st_mtim);
        set_time(inode_->ctime, inode_->ctimensec, file.status.st_ctim);
        if constexpr (requires { inode_->birthtime; })
            set_time(inode_->birthtime, inode_->birthnsec, file.status.st_mtim);
    }

    void set_link(const std::string &target)
    {
        // A target below the limit lies in the inode where the pointers would be, and takes no
        // block. With a limit of 120, 119 bytes stay in the inode and 120 go to a block.
        if (static_cast<std::int32_t>(target.size()) >= sb_.fs_maxsymlinklen) {
            set_contents({reinterpret_cast<const std::uint8_t *>(target.data()), target.size()});
            return;
        }
        inode_->size = target.size();
        // Counted from the inode and not from db, because a long target runs on into the indirect
        // pointers.
        std::memcpy(reinterpret_cast<char *>(inode_) + offsetof(Inode, db), target.data(),
                    target.size());
    }

    /* This computer has major and minor number in the same bits. */
    void set_device(dev_t device) { inode_->db[0] = static_cast<std::uint32_t>(device); }

    void set_contents(std::span<const std::uint8_t> bytes)
    {
        // Set before the loop, as new_block() needs the whole size to tell how large the last
        // block is.
        inode_->size = bytes.size();
        for (std::uint64_t at = 0; at < bytes.size(); at += sb_.fs_bsize)
            std::ranges::copy(
                bytes.subspan(at, std::min<std::size_t>(bytes.size() - at, sb_.fs_bsize)),
                new_block(at));
    }

    void copy_from(const file &file)
    {
        descriptor from(file.path);
        std::uint64_t size = static_cast<std::uint64_t>(file.status.st_size);
        if (size > sb_.fs_maxfilesize)
            throw std::runtime_error(file.path + " is too large for such a volume");
        inode_->size = size;
        // Blocks are taken just for the ranges with data; holes keep their pointers untouched.
        // new_block() gives the start of a block, so a range has to begin at a multiple of the
        // block size.
        for (auto [at, end] : data_of(from, size, sb_.fs_bsize)) {
            for (; at < end; at += sb_.fs_bsize) {
                std::size_t length = std::min<std::size_t>(end - at, sb_.fs_bsize);
                if (pread(from, new_block(at), length, static_cast<off_t>(at)) < 0)
                    throw std::system_error(errno, std::generic_category(), file.path);
            }
        }
    }

private:
    using pointer = std::remove_extent_t<decltype(Inode::db)>;
    using pointer_number = decltype(+std::declval<pointer>());

    template <class Seconds>
    static void set_time(Seconds &seconds, disk_i32 &nanoseconds, const timespec &from)
    {
        seconds = static_cast<decltype(+seconds)>(from.tv_sec);
        nanoseconds = static_cast<std::int32_t>(from.tv_nsec);
    }

    std::int64_t take(std::uint32_t bytes)
    {
        // Indirect blocks pass through here too, so the inode counts them as well, in units of 512
        // bytes.
        inode_->blocks = inode_->blocks + bytes / 512;
        return space_.take(group_, bytes >> sb_.fs_fshift);
    }

    /* Where the file's bytes from this offset on go, up to the next block. */
    std::uint8_t *new_block(std::uint64_t offset)
    {
        std::int64_t block = ffs_lblkno(&sb_, static_cast<std::int64_t>(offset));
        auto take_indirect = [this] { return take(sb_.fs_bsize); };
        pointer &to = *pointer_to(disk_, sb_, *inode_, block, take_indirect);
        // A small file's last block gets just the fragments it needs. With blocks of 32768 bytes
        // and fragments of 4096, a file of 40000 bytes has 7232 in its second block, which takes
        // 8192.
        to = static_cast<pointer_number>(take(ffs_blksize(&sb_, inode_->size, block)));
        return record_at<std::uint8_t>(disk_, std::uint64_t(to) << sb_.fs_fshift);
    }

    std::span<std::uint8_t> disk_;
    const fs &sb_;
    space &space_;
    std::uint32_t group_;
    Inode *inode_;
};

} // namespace

template <class Inode>
static void write_files(std::span<std::uint8_t> disk, const fs &sb, space &space, const tree &tree,
                        bool keep_owners)
{
    /* Folders take turns in the groups, and files stay with the first folder that names them. */
    std::uint32_t directories = 0;
    // This pass gives out numbers only. The tests for 0 keep a file with several names from
    // getting a second number.
    for (file *file : tree.files) {
        if (S_ISDIR(file->status.st_mode) && file->inode == 0)
            file->inode = space.take_inode(directories++ % sb.fs_ncg, true);
        for (auto &[name, entry] : file->entries) {
            if (!S_ISDIR(entry->status.st_mode) && entry->inode == 0)
                entry->inode = space.take_inode(ffs_ino_to_cg(&sb, file->inode), false);
        }
    }

    // The root is its own parent. Other folders are noted here when their parent is written, so
    // tree.files has to list a parent before its subfolders; otherwise their ".." would get 0.
    std::map<const file *, std::uint32_t> parents{{tree.root.get(), tree.root->inode}};
    for (const file *file : tree.files) {
        inode_writer<Inode> inode(disk, sb, space, file->inode);
        inode.set_status(*file, keep_owners);
        switch (file->status.st_mode & S_IFMT) {
        case S_IFDIR:
            inode.set_contents(entries_of(*file, parents[file]));
            for (auto &[name, entry] : file->entries)
                parents[entry.get()] = file->inode;
            break;
        case S_IFREG:
            inode.copy_from(*file);
            break;
        case S_IFLNK:
            inode.set_link(file->target);
            break;
        case S_IFCHR:
        case S_IFBLK:
            inode.set_device(file->status.st_rdev);
            break;
        }
    }
}

/* The space that the files need at most, in bytes. */
static std::uint64_t needed_by(const tree &tree, const geometry &layout)
{
    std::uint64_t needed = 0, per_indirect = layout.block / (layout.version == 1 ? 4 : 8);
    auto add = [&](std::uint64_t begin, std::uint64_t end) {
        std::uint64_t tail = end % layout.block;
        // With blocks of 32768 bytes and fragments of 4096, an end at 60000 leaves a tail of
        // 27232, which counts as a whole block; an end at 40000 leaves 7232, to which one fragment
        // is added.
        needed += end - begin;
        /* Two tails share a block if they are short. */
        if (tail != 0)
            needed += tail > layout.block / 2 ? layout.block - tail : layout.fragment;
        // Each indirect block serves per_indirect blocks, and 3 more allow for partly filled ones.
        // 1 GiB in blocks of 32768 bytes with 8-byte pointers is 32768 blocks, so 8 + 3 are added.
        if (end > UFS_NDADDR * layout.block)
            needed += ((end - begin) / layout.block / per_indirect + 3) * layout.block;
    };
    for (const file *file : tree.files) {
        std::uint64_t size = static_cast<std::uint64_t>(file->status.st_size);
        if (S_ISDIR(file->status.st_mode))
            add(0, entries_of(*file, 0).size());
        else if (S_ISLNK(file->status.st_mode))
            add(0, file->target.size());
        else if (S_ISREG(file->status.st_mode) && size > 0)
            for (auto [begin, end] : data_of(descriptor(file->path), size, layout.block))
                add(begin, end);
    }
    return needed;
}

static fs fitting_superblock(const tree &tree, geometry layout)
{
    std::uint32_t files = static_cast<std::uint32_t>(tree.files.size()) + UFS_ROOTINO;
    auto superblock = [&](std::uint64_t size) {
        geometry sized = layout;
        sized.size = size;
        if (sized.inodes == 0)
            sized.inodes = files + files / 2 + static_cast<std::uint32_t>(size / 16384);
        return superblock_of(sized);
    };
    if (layout.size != 0)
        return superblock(layout.size);

    /* Half as much again, and what the volume itself takes. */
    std::uint64_t wanted = needed_by(tree, layout) * 3 / 2 + (1 << 20);
    // What the volume takes for itself depends on its size, so sizes are tried, each an eighth
    // larger, until the data area suffices. Files of 40 MiB want 61 MiB. The 1 MiB in that keeps
    // size / 8 above 0, so the loop always advances.
    for (std::uint64_t size = wanted + layout.inodes * sizeof(ufs2_dinode);; size += size / 8) {
        fs sb = superblock(size / 65536 * 65536);
        if (std::uint64_t(sb.fs_dsize << sb.fs_fshift) >= wanted)
            return sb;
    }
}

void make_volume(const std::string &folder, const std::string &image_path, wishes wishes)
{
    tree tree = read_tree(folder, wishes.devices);
    fs sb = fitting_superblock(tree, wishes.layout);
    std::uint64_t size = std::uint64_t(sb.fs_size << sb.fs_fshift) + wishes.journal_room;
    // Rounded up to whole sectors so that the volume and its journal keep all their bytes; swap is
    // rounded down.
    size = (size + 511) / 512 * 512;
    const std::uint64_t whole = size + wishes.swap / 512 * 512;
    if (whole / 512 > UINT32_MAX)
        throw std::runtime_error("a disk's label has no room for such a size");

    image disk(image_path, whole);
    write_label(disk.bytes(), size);
    space space(disk.bytes(), sb);
    if (sb.fs_magic == FS_UFS1_MAGIC)
        write_files<ufs1_dinode>(disk.bytes(), sb, space, tree, wishes.keep_owners);
    else
        write_files<ufs2_dinode>(disk.bytes(), sb, space, tree, wishes.keep_owners);
    space.finish(wishes.time.value_or(std::time(nullptr)));
}

} // namespace volume
