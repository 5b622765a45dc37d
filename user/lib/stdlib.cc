/*
 * Sorts an array in place by insertion over shrinking gaps; equal items may change their order.
 */
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

/* By Shell's method: no memory, no recursion, and lists of files are short. */
void qsort(void *items, std::size_t count, std::size_t size,
           int (*compare)(const void *, const void *))
{
    char *const base = static_cast<char *>(items);

    // Ten items are sorted with gaps 5, 2 and 1; fewer than two give gap 0 and are left alone.
    for (std::size_t gap = count / 2; gap > 0; gap /= 2)
        for (std::size_t i = gap; i < count; i++)
            for (std::size_t j = i; j >= gap; j -= gap) {
                char *lower = base + (j - gap) * size, *upper = base + j * size;
                // Everything below is in order already.
                if (compare(lower, upper) <= 0)
                    break;
                for (std::size_t byte = 0; byte < size; byte++) {
                    const char kept = lower[byte];
                    lower[byte] = upper[byte];
                    upper[byte] = kept;
                }
            }
}
