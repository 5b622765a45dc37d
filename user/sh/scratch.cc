/*
 * Hands out memory from a stack of chunks. A scope notes the top chunk and how much of it is used,
 * and goes back there when it ends, so scopes have to end in reverse order.
 */
#include "scratch.h"
#include <err.h>
#include <stdlib.h>

struct chunk {
    chunk *below;
    std::size_t size; /* of the memory behind this record */
};

static constexpr std::size_t USUAL_SIZE = 8192 - 2 * sizeof(chunk);

static chunk *top, *kept;
static std::size_t used, kept_used; /* of these */

void *take_scratch(std::size_t size)
{
    // Multiples of 8 keep the pieces aligned: 13 becomes 16.
    size = (size + 7) & ~std::size_t{7};
    if (!top || size > top->size - used) {
        const std::size_t room = size > USUAL_SIZE ? size : USUAL_SIZE;
        auto *next = static_cast<chunk *>(malloc(sizeof(chunk) + room));
        if (!next)
            errx(2, "out of memory");
        *next = {top, room};
        top = next;
        used = 0;
    }
    void *taken = reinterpret_cast<char *>(top + 1) + used;
    used += size;
    return taken;
}

void keep_scratch()
{
    kept = top;
    kept_used = used;
}

char *scratch_text(const char *from, std::size_t length)
{
    auto *const copy = static_cast<char *>(take_scratch(length + 1));
    memcpy(copy, from, length);
    copy[length] = '\0';
    return copy;
}

scratch_scope::scratch_scope() : top_(top), used_(used) {}

scratch_scope::~scratch_scope()
{
    // Chunks from `kept` downwards are not freed, even if the scope began below them, and in
    // `kept` itself `used` stays at or above its mark.
    while (top != top_ && top != kept) {
        chunk *below = top->below;
        free(top);
        top = below;
    }
    used = top == top_ ? used_ : 0;
    if (top == kept && used < kept_used)
        used = kept_used;
}
