#include "image.h"

#include <cerrno>
#include <system_error>

#include <fcntl.h>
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

struct open_file {
    int number;
    ~open_file() { close(number); }
};

} // namespace

static std::span<std::uint8_t> map(const std::string &path, int file, std::uint64_t size,
                                   int sharing)
{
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

} // namespace volume
