/*
 * Random puts and deletes go both to the map and to an array of expected values, and each step
 * first looks its key up and compares the two. The allocator underneath fails at random and counts
 * its blocks, so the run also covers puts that get no memory and shows at the end that every block
 * came back.
 */
#include "lib/container/thmap.h"

#include "kern/alloc/kmem.h"
#include "kern/test/ktest.h"
#include <span>

static constexpr unsigned KEYS = 400;

struct key {
    std::uint8_t bytes[8];
};

/* The first three have the same first 32 bits of hash, so only the keyed part tells them apart. */
static constexpr key colliding[] = {
    {{0x11, 0x11, 0x11, 0x11, 0x44, 0x44, 0x44, 0x44}},
    {{0x22, 0x22, 0x22, 0x22, 0x1c, 0x1c, 0x24, 0x80}},
    {{0x33, 0x33, 0x33, 0x33, 0xe2, 0x40, 0x7f, 0xde}},
};

static key keys[KEYS];
static void *model[KEYS];

/* Memory that fails now and then, and knows what is still out. */
static unsigned blocks_out;
static unsigned failures;
static bool scarce;

static std::uintptr_t count_alloc(std::size_t length)
{
    if (scarce && ktest_random() % 16 == 0) {
        failures++;
        return 0;
    }
    blocks_out++;
    return reinterpret_cast<std::uintptr_t>(kmem_alloc(length, KM_SLEEP));
}

static void count_free(std::uintptr_t address, std::size_t length)
{
    blocks_out--;
    kmem_free(reinterpret_cast<void *>(address), length);
}

static constexpr thmap_ops counting = {count_alloc, count_free};

// No reader runs beside the test, so what is staged can be freed at once. The second staging must
// find nothing left.
static void free_staged(thmap *map)
{
    thmap_gc(map, thmap_stage_gc(map));
    KCHECK_EQ(thmap_stage_gc(map), nullptr);
}

static void agree_with_table(unsigned flags)
{
    scarce = false;
    blocks_out = failures = 0;
    thmap *map = thmap_create(0, &counting, flags);
    KREQUIRE(map);
    // Failures start only now, as the test cannot go on without a map.
    scarce = true;
    for (unsigned i = 0; i < KEYS; i++) {
        // Key 300 becomes 0x2c, 0x01, 'k' and zeros, so no two indexes share a key.
        keys[i] = {{std::uint8_t(i), std::uint8_t(i >> 8), 'k'}};
        model[i] = nullptr;
    }
    for (unsigned i = 0; i < std::size(colliding); i++)
        keys[i] = colliding[i];

    for (unsigned step = 0; step < 12000; step++) {
        /* The colliding ones come up often; the map fills and empties by turns. */
        unsigned i = ktest_random() % (ktest_random() % 4 ? KEYS : std::size(colliding));
        const key &k = keys[i];
        void *value = &model[ktest_random() % KEYS];

        KREQUIRE(thmap_get(map, &k, sizeof(k)) == model[i]);
        KREQUIRE(thmap_get(map, &k, sizeof(k) - 1) == nullptr);
        // Puts are three in four for 3000 steps, then one in four for the next 3000.
        if (ktest_random() % 4 < (step / 3000 % 2 ? 1 : 3)) {
            void *stored = thmap_put(map, &k, sizeof(k), value);
            // A key that is present keeps its old value; null is accepted only while allocation
            // may fail, and then the model stays as it was.
            KREQUIRE(stored == (model[i] ? model[i] : value) || (scarce && !stored));
            if (stored)
                model[i] = stored;
        } else {
            KREQUIRE(thmap_del(map, &k, sizeof(k)) == model[i]);
            model[i] = nullptr;
        }
        if (step % 64 == 0)
            free_staged(map);
    }
    KCHECK(failures > 100);

    for (unsigned i = 0; i < KEYS; i++)
        KREQUIRE(thmap_del(map, &keys[i], sizeof(key)) == model[i]);
    free_staged(map);
    KCHECK_EQ(blocks_out, 1); /* the root array: emptied levels are gone */
    thmap_destroy(map);
    KCHECK_EQ(blocks_out, 0);
}

KTEST(agrees_with_a_table_of_values)
{
    agree_with_table(0);
}

KTEST(agrees_with_a_table_when_it_keeps_the_callers_keys)
{
    // The map refers to keys[] itself here, so the array must not change until the map is empty.
    agree_with_table(THMAP_NOCOPY);
}

KTEST(refuses_what_it_cannot_use)
{
    KCHECK_EQ(thmap_create(2, nullptr, 0), nullptr);
    thmap *map = thmap_create(0, nullptr, 0);
    KCHECK_EQ(thmap_setroot(map, 64), -1);
    thmap_destroy(map);
}
