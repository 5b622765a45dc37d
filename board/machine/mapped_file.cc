/*
 * Maps a whole file read-only and unmaps it on destruction; failures leave the span empty instead
 * of throwing.
 */
#include "machine/mapped_file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace board
{

mapped_file::mapped_file(const std::string &path)
{
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0)
        return;
    struct stat status;
    // An empty file is not mapped, since mmap refuses a length of zero.
    if (fstat(file, &status) == 0 && status.st_size > 0) {
        void *start = mmap(nullptr, status.st_size, PROT_READ, MAP_PRIVATE, file, 0);
        if (start != MAP_FAILED)
            bytes_ = {static_cast<const std::uint8_t *>(start), std::size_t(status.st_size)};
    }
    // The mapping stays valid without the descriptor.
    close(file);
}

mapped_file::~mapped_file()
{
    if (!bytes_.empty())
        munmap(const_cast<std::uint8_t *>(bytes_.data()), bytes_.size());
}

} // namespace board
