/*
 * Runs a block list through thousands of random steps beside a plain array with one flag per
 * block, and compares the answers. Each step fills, frees or allocates in both, and every 400
 * steps both are resized first. The model has no tree, so the first fitting run, the count from a
 * fill and the state after a resize are worked out independently of how the list finds them.
 */
#include "lib/container/blist.h"

#include "kern/test/ktest.h"

static constexpr std::uint32_t LARGEST = 1300; /* three levels, the last nodes cut off */

static bool model[LARGEST];

/* Where the first run that stays within a leaf starts. */
static std::uint32_t first_run(std::uint32_t blocks, std::uint32_t count)
{
    std::uint32_t length = 0;
    for (std::uint32_t i = 0; i < blocks; i++) {
        // Starting over at each multiple of 32 keeps a run from crossing a leaf. With blocks 30 to
        // 34 free and a count of 3, the run of 30 and 31 is dropped, and the answer is 34 + 1 - 3
        // = 32.
        if (i % 32 == 0)
            length = 0;
        length = model[i] ? length + 1 : 0;
        if (length == count)
            return i + 1 - count;
    }
    return BLIST_NONE;
}

static std::uint32_t set_range(std::uint32_t first, std::uint32_t count, bool free)
{
    std::uint32_t changed = 0;
    for (std::uint32_t i = first; i < first + count; i++) {
        changed += model[i] != free;
        model[i] = free;
    }
    return changed;
}

/* A range that is allocated throughout. */
static std::uint32_t allocated_run(std::uint32_t first, std::uint32_t blocks, std::uint32_t most)
{
    std::uint32_t count = 0;
    while (first + count < blocks && count < most && !model[first + count])
        count++;
    return count;
}

KTEST(agrees_with_a_row_of_flags)
{
    /* A lone leaf, the border to two levels, and the sizes around a full second level. */
    std::uint32_t blocks = 32;
    blist *bl = blist_create(blocks);
    set_range(0, LARGEST, false);

    for (unsigned step = 0; step < 8000; step++) {
        if (step % 400 == 399) {
            constexpr std::uint32_t sizes[] = {32, 33, 511, 512, 513, LARGEST, 100, 1};
            std::uint32_t resized = sizes[step / 400 % 8];
            bool freenew = step / 400 % 3 != 0;
            // `blocks` still has the old size here, which the model needs to tell which flags were
            // cut off or added.
            blist_resize(&bl, resized, freenew);
            if (resized < blocks)
                set_range(resized, blocks - resized, false);
            else
                set_range(blocks, resized - blocks, freenew);
            blocks = resized;
        }

        std::uint32_t count = 1 + ktest_random() % (ktest_random() % 4 ? 6 : 32);
        std::uint32_t first = ktest_random() % blocks;
        switch (ktest_random() % 8) {
        case 0: /* a wide range, at times all of it */
            if (count % 4 == 0)
                first = 0;
            count = count % 4 ? 1 + ktest_random() % (blocks - first) : blocks;
            KREQUIRE(blist_fill(bl, first, count) == set_range(first, count, false));
            break;
        case 1:
        case 2:
        case 3:
            // The length is zero when `first` is free already; then both sides free nothing, and
            // no free block is freed again.
            count = allocated_run(first, blocks, ktest_random() % 3 ? count : blocks);
            blist_free(bl, first, count);
            set_range(first, count, true);
            break;
        default:
            first = blist_alloc(bl, count);
            KREQUIRE(first == first_run(blocks, count));
            if (first != BLIST_NONE)
                set_range(first, count, false);
        }
    }
    blist_destroy(bl);
    KCHECK_EQ(blist_alloc(nullptr, 1), BLIST_NONE);
}
