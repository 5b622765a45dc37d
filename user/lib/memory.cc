/*
 * Memory comes from the kernel in large pieces and is handed out in blocks of 2^n bytes. A free
 * block waits in the list of its size; nothing goes back to the kernel.
 */
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>

union block {
    unsigned size_class; /* while it is in use */
    block *next;         /* while it is free */
    std::uint64_t alignment;
};

static constexpr unsigned SMALLEST = 4, LARGEST = 28; /* powers of two */
static constexpr std::size_t PIECE = 64 * 1024;

static block *free_blocks[LARGEST + 1];
static char *piece;
static std::size_t left;

static block *new_block(std::size_t size)
{
    if (size > left) {
        const std::size_t length = size > PIECE ? size : PIECE;
        void *memory = mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANON, -1, 0);
        if (memory == MAP_FAILED)
            return nullptr;
        piece = static_cast<char *>(memory);
        left = length;
    }
    auto *taken = reinterpret_cast<block *>(piece);
    piece += size;
    left -= size;
    return taken;
}

void *malloc(std::size_t size)
{
    unsigned size_class = SMALLEST;
    if (size > (std::size_t{1} << LARGEST) - sizeof(block))
        return nullptr;
    while (std::size_t{1} << size_class < size + sizeof(block))
        size_class++;

    block *taken = free_blocks[size_class];
    if (taken)
        free_blocks[size_class] = taken->next;
    else if (!(taken = new_block(std::size_t{1} << size_class)))
        return nullptr;
    taken->size_class = size_class;
    return taken + 1;
}

void free(void *memory)
{
    if (!memory)
        return;
    block *given = static_cast<block *>(memory) - 1;
    block *&list = free_blocks[given->size_class];
    given->next = list;
    list = given;
}

char *strdup(const char *text)
{
    const std::size_t size = strlen(text) + 1;
    void *copy = malloc(size);
    return copy ? static_cast<char *>(memcpy(copy, text, size)) : nullptr;
}
