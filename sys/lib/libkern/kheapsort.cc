#include "kern/base/assert.h"
#include "lib/libkern/bytes.h"
#include "lib/libkern/string.h"

namespace
{

struct heap {
    char *base;
    std::size_t size; /* of an element */
    int (*compare)(const void *, const void *);
    void *scratch;

    char *at(std::size_t index) const { return base + index * size; }
    void copy(void *to, const void *from) const { memcpy(to, from, size); }

    /*
     * Put the scratch element where the heap has a hole. The hole sinks to the bottom along
     * the larger children first and then rises: what comes from the end of the heap nearly
     * always belongs near the bottom, so this saves half of the comparisons.
     */
    void fill_hole(std::size_t hole, std::size_t count) const
    {
        const std::size_t top = hole;

        for (std::size_t child; (child = 2 * hole + 1) < count; hole = child) {
            if (child + 1 < count && compare(at(child), at(child + 1)) < 0)
                child++;
            copy(at(hole), at(child));
        }
        while (hole > top) {
            std::size_t parent = (hole - 1) / 2;
            if (compare(scratch, at(parent)) <= 0)
                break;
            copy(at(hole), at(parent));
            hole = parent;
        }
        copy(at(hole), scratch);
    }
};

} // namespace

#define LIBRARY_ASSERT(condition, text)                                                            \
    ((condition) ? (void)0 : kern_assert(KASSERT_FORMAT, "", text, __FILE__, __LINE__))

int kheapsort(void *base, std::size_t count, std::size_t size,
              int (*compare)(const void *, const void *), void *scratch)
{
    LIBRARY_ASSERT(base, "vbase != ((void *)0)");
    LIBRARY_ASSERT(compare, "compar != ((void *)0)");
    if (count < 2)
        return 0;
    if (size == 0)
        return -1;

    const heap h{static_cast<char *>(base), size, compare, scratch};
    for (std::size_t i = count / 2; i-- > 0;) {
        h.copy(scratch, h.at(i));
        h.fill_hole(i, count);
    }
    for (std::size_t last = count - 1; last > 0; last--) {
        h.copy(scratch, h.at(last));
        h.copy(h.at(last), h.at(0));
        h.fill_hole(0, last);
    }
    return 0;
}
