/*
 * Maps private anonymous pages, which the system fills with zeroes on first touch, and unmaps them
 * on destruction.
 */
#include "machine/zeroed_memory.h"

#include <new>

#include <sys/mman.h>

namespace board
{

zeroed_memory::zeroed_memory(std::size_t size) : size_(size)
{
    void *bytes = mmap(nullptr, size, PROT_READ | PROT_WRITE,
                       MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (bytes == MAP_FAILED)
        throw std::bad_alloc();
    // A refusal is ignored, as this is just a hint.
    madvise(bytes, size, MADV_HUGEPAGE); /* a start touches some ten thousand small pages */
    bytes_ = static_cast<std::uint8_t *>(bytes);
}

zeroed_memory::~zeroed_memory()
{
    munmap(bytes_, size_);
}

} // namespace board
