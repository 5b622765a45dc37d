/*
 * Maps disk images into memory and writes them out as sparse files. A new image is shared with its
 * file, so changes reach it; an existing one is mapped privately, and its changes are lost unless
 * the caller hands the bytes to write_image(). That function builds a complete new file beside the
 * old one and renames it into place as the last step, so a failure midway leaves the old contents.
 */
#include "image.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <system_error>
#include <tuple>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace volume
{

[[noreturn]] static void fail(const std::string &path)
{
    throw std::system_error(errno, std::generic_category(), path);
}

namespace
{

// Closes on every way out of a scope, also when fail() throws. A mapping outlasts its descriptor,
// so the constructors need not keep it.
struct open_file {
    int number;
    ~open_file() { close(number); }
};

} // namespace

static std::span<std::uint8_t> map(const std::string &path, int file, std::uint64_t size,
                                   int sharing)
{
    // mmap refuses a length of zero; the destructor skips an empty span in turn.
    if (size == 0)
        return {};
    void *start = mmap(nullptr, size, PROT_READ | PROT_WRITE, sharing, file, 0);
    if (start == MAP_FAILED)
        fail(path);
    return {static_cast<std::uint8_t *>(start), size};
}

image::image(const std::string &path, std::uint64_t size)
{
    open_file file{open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC, 0666)};
    if (file.number < 0 || ftruncate(file.number, static_cast<off_t>(size)) != 0)
        fail(path);
    bytes_ = map(path, file.number, size, MAP_SHARED);
}

image::image(const std::string &path)
{
    open_file file{open(path.c_str(), O_RDONLY)};
    struct stat status;
    if (file.number < 0 || fstat(file.number, &status) != 0)
        fail(path);
    bytes_ = map(path, file.number, static_cast<std::uint64_t>(status.st_size),
                 MAP_PRIVATE | MAP_NORESERVE);
}

image::~image()
{
    if (!bytes_.empty())
        munmap(bytes_.data(), bytes_.size());
}

/* At a place of the file; what is all zeros stays a hole. */
static bool write_piece(int file, std::span<const std::uint8_t> piece, std::uint64_t at)
{
    // Relies on the file having its full length from ftruncate() and nothing in it yet, so that an
    // unwritten piece reads as zeros.
    if (std::ranges::all_of(piece, [](std::uint8_t byte) { return byte == 0; }))
        return true;
    while (!piece.empty()) {
        const ssize_t written = pwrite(file, piece.data(), piece.size(), static_cast<off_t>(at));
        if (written < 0)
            return false;
        // pwrite may take just a part, so go on with the rest.
        piece = piece.subspan(static_cast<std::size_t>(written));
        at += static_cast<std::uint64_t>(written);
    }
    return true;
}

static bool write_all(int file, std::span<const std::uint8_t> bytes)
{
    constexpr std::size_t PIECE = 65536;
    if (ftruncate(file, static_cast<off_t>(bytes.size())) != 0)
        return false;
    for (std::size_t at = 0; at < bytes.size(); at += PIECE)
        if (!write_piece(file, bytes.subspan(at, std::min(PIECE, bytes.size() - at)), at))
            return false;
    return true;
}

void write_image(const std::string &path, std::span<const std::uint8_t> bytes)
{
    /* Who may not write to the old one may not replace it either. */
    const open_file old{open(path.c_str(), O_WRONLY | O_CREAT, 0666)};
    struct stat status;
    if (old.number < 0 || fstat(old.number, &status) != 0)
        fail(path);
    if (!S_ISREG(status.st_mode))
        throw std::runtime_error(path + ": not a file");
    /* A board would go on to write to what is replaced. */
    if (flock(old.number, LOCK_EX | LOCK_NB) != 0)
        throw std::runtime_error(path + ": in use by a board");

    /* A link goes on to lead to the image. */
    const std::string target = std::filesystem::canonical(path);
    // In the same folder, since rename() cannot cross file systems.
    const std::string fresh = target + ".new" + std::to_string(getpid());
    const open_file file{open(fresh.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0666)};
    if (file.number < 0)
        fail(fresh);
    // The mode given to open() was cut by the umask.
    fchmod(file.number, status.st_mode & 0777);
    /* Only root can give it away. */
    std::ignore = fchown(file.number, status.st_uid, status.st_gid);
    // The data must be on the disk before the name changes, or a crash could leave the name with
    // an incomplete file.
    if (!write_all(file.number, bytes) || fsync(file.number) != 0 ||
        rename(fresh.c_str(), target.c_str()) != 0) {
        // unlink() may change errno, which fail() reads.
        const int error = errno;
        unlink(fresh.c_str());
        errno = error;
        fail(path);
    }
}

} // namespace volume
