/*
 * Tests the routines that move, fill and compare bytes, and strlen, against results worked out by
 * plain loops. For copies and fills two arrays get the same random bytes, a loop changes one and
 * the routine the other; comparing them whole also shows a stray write outside the target. Each
 * test counts its failures in `wrong` and checks the count once, after the last round.
 */
#include "kern/test/ktest.h"
#include "lib/libkern/string.h"

static constexpr unsigned ARENA = 256;

static unsigned char arena[ARENA];
static unsigned char expected[ARENA];

static void fill_both()
{
    for (unsigned i = 0; i < ARENA; i++)
        arena[i] = expected[i] = static_cast<unsigned char>(ktest_random());
}

/* Compared without memcmp, which is itself under test. */
static bool arena_as_expected()
{
    for (unsigned i = 0; i < ARENA; i++)
        if (arena[i] != expected[i])
            return false;
    return true;
}

/* Lengths up to three rounds of the unrolled loops, at every position within a word. */
static constexpr unsigned LONGEST = 100;

template <class Body>
static void each_placement(Body body)
{
    // 101 lengths by 4 by 4 positions: the body runs 1616 times.
    for (unsigned length = 0; length <= LONGEST; length++)
        for (unsigned to = 0; to < 4; to++)
            for (unsigned from = 0; from < 4; from++)
                body(length, to, from);
}

KTEST(memcpy_copies_exactly_its_bytes)
{
    unsigned wrong = 0;
    each_placement([&](unsigned length, unsigned to, unsigned from) {
        // The target ends at 8 + 3 + 100 = 111 at most, before the source begins, so the two do
        // not overlap. The 8 bytes in front show a write that starts too early.
        unsigned char *target = arena + 8 + to;
        unsigned char *source = arena + 128 + from;
        fill_both();
        for (unsigned i = 0; i < length; i++)
            expected[8 + to + i] = expected[128 + from + i];
        wrong += memcpy(target, source, length) != target || !arena_as_expected();
    });
    KCHECK_EQ(wrong, 0);
}

KTEST(memmove_copies_overlapping_bytes)
{
    unsigned wrong = 0;
    for (unsigned round = 0; round < 4000; round++) {
        unsigned length = ktest_random() % (LONGEST + 1);
        unsigned from = 50 + ktest_random() % 8;
        // At most 40 away from `from`: between 50 - 40 = 10 and 57 + 40 = 97, so even 100 bytes
        // end at 197, inside the arena.
        unsigned to = from + ktest_random() % 81 - 40;
        unsigned char kept[LONGEST];
        fill_both();
        // By way of a third array: a forward loop within one could overwrite bytes that it has yet
        // to read.
        for (unsigned i = 0; i < length; i++)
            kept[i] = expected[from + i];
        for (unsigned i = 0; i < length; i++)
            expected[to + i] = kept[i];
        wrong += memmove(arena + to, arena + from, length) != arena + to || !arena_as_expected();
    }
    KCHECK_EQ(wrong, 0);
}

KTEST(memset_fills_exactly_its_bytes)
{
    unsigned wrong = 0;
    each_placement([&](unsigned length, unsigned to, unsigned) {
        fill_both();
        for (unsigned i = 0; i < length; i++)
            expected[8 + to + i] = 0xa5;
        // Only the low byte of 0x7a5 may count.
        wrong += memset(arena + 8 + to, 0x7a5, length) != arena + 8 + to || !arena_as_expected();
    });
    KCHECK_EQ(wrong, 0);
}

KTEST(memcmp_orders_by_the_first_difference)
{
    unsigned wrong = 0;
    each_placement([&](unsigned length, unsigned to, unsigned from) {
        unsigned char *a = arena + to;
        unsigned char *b = arena + 128 + from;
        fill_both();
        for (unsigned i = 0; i < length; i++)
            b[i] = a[i];
        b[length] = static_cast<unsigned char>(~a[length]); /* beyond the end: not looked at */
        wrong += memcmp(a, b, length) != 0;
        if (length == 0)
            return;
        unsigned at = ktest_random() % length;
        a[at] = 0x80; /* bytes are unsigned */
        b[at] = 0x7f;
        // The next byte differs the other way round, so a comparison that lets a later byte of a
        // word decide fails here.
        if (at + 1 < length)
            b[at + 1] = 0xff, a[at + 1] = 0;
        wrong += memcmp(a, b, length) <= 0 || memcmp(b, a, length) >= 0;
    });
    KCHECK_EQ(wrong, 0);
}

KTEST(strlen_finds_the_first_zero)
{
    unsigned wrong = 0;
    for (unsigned start = 0; start < 4; start++) {
        for (unsigned length = 0; length < 20; length++) {
            /* Bytes that a careless search for a zero in a word would trip over. */
            memset(arena, length & 1 ? 0x80 : 0x01, ARENA);
            arena[start + length] = 0;
            wrong += strlen(reinterpret_cast<char *>(arena) + start) != length;
        }
    }
    KCHECK_EQ(wrong, 0);
}
