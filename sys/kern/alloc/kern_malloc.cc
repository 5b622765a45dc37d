/*
 * Puts an 8-byte header with the size in front of each block, so that freeing and resizing need
 * only the pointer. Allocation takes header and block from kmem in one piece; kern_free() works
 * out from the header where that piece began and how long it was. Resizing keeps a block that is
 * large enough, and otherwise allocates, copies and frees.
 */
#include "kern/alloc/kern_malloc.h"
#include "kern/alloc/kmem.h"
#include "kern/base/vm_param.h"
#include "lib/libkern/string.h"

struct malloc_header {
    std::uint32_t mh_size; /* from the header to the end of the block */
    std::uint32_t mh_spare;
};

static_assert(sizeof(malloc_header) == 8);

/* A large block's header ends the page before it. */
static constexpr std::size_t LARGE_OFFSET = PAGE_SIZE - sizeof(malloc_header);

static malloc_header *malloc_header_of(void *block)
{
    return static_cast<malloc_header *>(block) - 1;
}

void *kern_malloc(std::size_t size, int flags)
{
    std::size_t offset = size < PAGE_SIZE ? 0 : LARGE_OFFSET;
    std::size_t whole;
    if (__builtin_add_overflow(size, offset + sizeof(malloc_header), &whole))
        whole = SIZE_MAX;

    int wait = flags & MALLOC_NOWAIT ? KM_NOSLEEP : KM_SLEEP;
    auto *memory = static_cast<char *>(kmem_intr_alloc(whole, wait));
    if (!memory)
        return nullptr;
    // This comes before the header is written, which it would wipe out.
    if (flags & MALLOC_ZERO)
        memset(memory, 0, whole);

    auto *header = reinterpret_cast<malloc_header *>(memory + offset);
    header->mh_size = whole - offset;
    return header + 1;
}

void kern_free(void *block)
{
    malloc_header *header = malloc_header_of(block);
    std::size_t size = header->mh_size;

    // Only requests below PAGE_SIZE stay under this limit. One of exactly PAGE_SIZE took 2 *
    // PAGE_SIZE: its header says PAGE_SIZE + 8, and LARGE_OFFSET adds the rest.
    if (size < PAGE_SIZE + sizeof(malloc_header))
        kmem_intr_free(header, size);
    else
        kmem_intr_free(static_cast<char *>(block) - PAGE_SIZE, size + LARGE_OFFSET);
}

void *kern_realloc(void *block, std::size_t size, int flags)
{
    if (!block)
        return kern_malloc(size, flags);
    if (size == 0) {
        kern_free(block);
        return nullptr;
    }

    std::size_t usable = malloc_header_of(block)->mh_size - sizeof(malloc_header);
    if (usable >= size)
        return block;
    void *larger = kern_malloc(size, flags);
    if (larger) {
        memcpy(larger, block, usable);
        kern_free(block);
    }
    return larger;
}
