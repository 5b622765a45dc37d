/*
 * Checks that per-CPU objects keep their bytes while later allocations make the storage grow, that
 * a new object is zeroed, and that constructor and destructor run once for the one CPU expected.
 * Each percpu_getref() is paired with a percpu_putref() before the next allocation, because
 * percpu_alloc() may sleep.
 */
#include "kern/cpu/info.h"
#include "kern/sync/percpu.h"
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

static bool all_bytes(percpu *pc, std::size_t size, unsigned char wanted)
{
    auto copy = static_cast<unsigned char *>(percpu_getref(pc));
    bool good = true;

    for (std::size_t i = 0; i < size; i++)
        good &= copy[i] == wanted;
    percpu_putref(pc);
    return good;
}

/* Enough of them that the storage is replaced several times under those that exist. */
KTEST(objects_keep_their_contents_while_storage_grows)
{
    static constexpr unsigned COUNT = 24, SIZE = 500;
    percpu *objects[COUNT];

    for (unsigned i = 0; i < COUNT; i++) {
        objects[i] = percpu_alloc(SIZE);
        KCHECK(objects[i]->pc_offset >= 8);
        KCHECK(all_bytes(objects[i], SIZE, 0));
        // The fill runs from 1 to 24 and is never 0, so a copy that was lost and reads as zeroes
        // cannot pass for a kept one.
        memset(percpu_getref(objects[i]), int(i + 1), SIZE);
        percpu_putref(objects[i]);
    }
    for (unsigned i = 0; i < COUNT; i++) {
        KCHECK(all_bytes(objects[i], SIZE, i + 1));
        percpu_free(objects[i], SIZE);
    }

    /* A new one may get an old one's place, but not its contents. */
    percpu *fresh = percpu_alloc(SIZE);
    KCHECK(all_bytes(fresh, SIZE, 0));
    percpu_free(fresh, SIZE);
}

struct built {
    unsigned stamp;
    cpu_info *cpu;
};

KTEST(constructor_and_destructor_see_each_copy_once)
{
    // The callbacks become plain function pointers and cannot capture anything; static storage
    // lets them reach the counters.
    static unsigned constructed, destroyed;
    constructed = destroyed = 0;

    percpu *pc = percpu_create(
        sizeof(built),
        [](void *copy, void *stamp, cpu_info *ci) {
            auto b = static_cast<built *>(copy);
            KCHECK_EQ(b->stamp, 0);
            *b = {*static_cast<unsigned *>(stamp), ci};
            constructed++;
        },
        [](void *copy, void *stamp, cpu_info *ci) {
            auto b = static_cast<built *>(copy);
            KCHECK_EQ(b->stamp, *static_cast<unsigned *>(stamp) + 1);
            KCHECK_EQ(b->cpu, ci);
            destroyed++;
        },
        &constructed);
    KCHECK_EQ(constructed, 1);
    percpu_foreach(
        pc,
        [](void *copy, void *, cpu_info *ci) {
            KCHECK_EQ(static_cast<built *>(copy)->cpu, ci);
            // The count is 1 here, so the stamp becomes 2, which the destructor expects as the
            // cookie's value plus 1. A copy that was passed over would still have the
            // constructor's 0.
            static_cast<built *>(copy)->stamp = constructed + 1;
        },
        nullptr);
    percpu_free(pc, sizeof(built));
    KCHECK_EQ(destroyed, 1);
}
