/*
 * Turns a folder into a tree of file records and a flat list of them. read_tree reads the folder
 * recursively, adds the device nodes, and only then lists and counts, so that the nodes are
 * included. The list holds plain pointers, which are good only while the tree's records live.
 * data_of stands apart: it finds the parts of an open file that are not holes.
 */
#include "tree.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <system_error>
#include <utility>

#include <sys/sysmacros.h>
#include <unistd.h>

namespace volume
{

using known_files = std::map<std::pair<dev_t, ino_t>, std::shared_ptr<file>>;

static std::shared_ptr<file> read_file(const std::string &path, known_files &known)
{
    auto made = std::make_shared<file>();
    made->path = path;
    if (lstat(path.c_str(), &made->status) != 0)
        throw std::system_error(errno, std::generic_category(), path);
    if (!S_ISDIR(made->status.st_mode)) {
        // Inode numbers are unique only within a device, so both make the key. A further name of a
        // file gets the record of the first, which lets list count its links.
        auto &same = known[{made->status.st_dev, made->status.st_ino}];
        if (same)
            return same;
        same = made;
    }
    if (S_ISLNK(made->status.st_mode))
        made->target = std::filesystem::read_symlink(path).string();
    if (S_ISDIR(made->status.st_mode)) {
        for (const auto &entry : std::filesystem::directory_iterator(path))
            made->entries[entry.path().filename().string()] = read_file(entry.path(), known);
    }
    return made;
}

static std::shared_ptr<file> new_file(const file &like, mode_t mode)
{
    auto made = std::make_shared<file>();
    made->status.st_mode = mode;
    // The times come from the given file, not the clock; owner and group stay 0.
    made->status.st_atim = made->status.st_mtim = made->status.st_ctim = like.status.st_mtim;
    return made;
}

static void add_device(file &root, const device_node &device)
{
    file *folder = &root;
    std::filesystem::path path(device.path);
    for (const auto &name : path.relative_path().parent_path()) {
        auto &next = folder->entries[name.string()];
        if (!next)
            next = new_file(root, S_IFDIR | 0755);
        folder = next.get();
    }
    auto node = new_file(root, (device.block ? S_IFBLK : S_IFCHR) | device.mode);
    node->status.st_rdev = makedev(device.major, device.minor);
    folder->entries[path.filename().string()] = node;
}

static void list(file *from, std::vector<file *> &to)
{
    // Each name adds a link, but only the first puts the file on the list. A folder with two
    // folders inside gets 1 for its name, 2 for their .. and 1 for its own dot: 4.
    if (from->links++ > 0)
        return;
    to.push_back(from);
    for (auto &[name, entry] : from->entries) {
        list(entry.get(), to);
        /* The .. of a folder is a link to the one that holds it. */
        from->links += S_ISDIR(entry->status.st_mode);
    }
    from->links += S_ISDIR(from->status.st_mode);
}

tree read_tree(const std::string &folder, const std::vector<device_node> &devices)
{
    known_files known;
    tree result{.root = read_file(folder, known), .files = {}};
    if (!S_ISDIR(result.root->status.st_mode))
        throw std::system_error(ENOTDIR, std::generic_category(), folder);
    for (const device_node &device : devices)
        add_device(*result.root, device);
    list(result.root.get(), result.files);
    return result;
}

std::vector<extent> data_of(int descriptor, std::uint64_t size, std::uint32_t block)
{
    std::vector<extent> found;
    auto add = [&](std::uint64_t begin, std::uint64_t end) {
        // With blocks of 4096 and a size of 10000, data from 5000 to 6000 becomes 4096 to 8192.
        // The last byte adds 8192 to 10000, which touches it, so one extent remains.
        begin = begin / block * block;
        end = std::min((end + block - 1) / block * block, size);
        if (!found.empty() && found.back().end >= begin)
            found.back().end = std::max(found.back().end, end);
        else
            found.push_back({begin, end});
    };
    for (std::uint64_t at = 0; at < size;) {
        off_t begin = lseek(descriptor, static_cast<off_t>(at), SEEK_DATA);
        if (begin < 0)
            break;
        // The end of the file counts as a hole, so data up to there has an end, too.
        off_t end = lseek(descriptor, begin, SEEK_HOLE);
        add(static_cast<std::uint64_t>(begin), static_cast<std::uint64_t>(end));
        at = static_cast<std::uint64_t>(end);
    }
    if (size > 0)
        add(size - 1, size);
    return found;
}

} // namespace volume
