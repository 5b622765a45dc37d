/*
 * Allocates and frees arrays of list heads, with the length rounded up to a power of two. The size
 * is not stored: hashdone() works it out again from the mask and the type, so both must be those
 * of hashinit().
 */
#include "lib/container/hash_table.h"

#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include <bit>

struct tailq_head {
    void *first;
    void **last;
};

static std::size_t head_size(hashtype type, const char *caller)
{
    switch (type) {
    case HASH_LIST:
    case HASH_SLIST:
    case HASH_PSLIST:
        return sizeof(void *);
    case HASH_TAILQ:
        return sizeof(tailq_head);
    }
    panic("%s: invalid table type", caller);
}

void *hashinit(unsigned elements, hashtype type, bool waitok, unsigned long *mask)
{
    KASSERT(elements > 0);
    constexpr unsigned most = 1u << 31;
    // Five elements get 8 heads. The cap is the largest power of two that an unsigned holds, so
    // rounding up cannot overflow.
    std::size_t length = std::bit_ceil(elements < most ? elements : most);
    std::size_t size;
    if (__builtin_mul_overflow(length, head_size(type, "hashinit"), &size)) {
        if (waitok)
            panic("hashinit: %u elements are too many", elements);
        return nullptr;
    }

    void *table = kmem_zalloc(size, waitok ? KM_SLEEP : KM_NOSLEEP);
    if (!table)
        return nullptr;
    // For the other types zeroed memory is left as it is; an empty tail queue must point at its
    // own first word.
    if (type == HASH_TAILQ) {
        for (std::size_t i = 0; i < length; i++) {
            auto *head = static_cast<tailq_head *>(table) + i;
            head->last = &head->first;
        }
    }
    *mask = length - 1;
    return table;
}

void hashdone(void *table, hashtype type, unsigned long mask)
{
    kmem_free(table, (mask + 1) * head_size(type, "hashdone"));
}
