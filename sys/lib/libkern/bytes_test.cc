/*
 * Checks the byte scans, the comparison, the heap sort and the disk label checksum, with small
 * cases worked by hand and with sweeps over alignments, positions and array sizes.
 */
#include "kern/test/ktest.h"
#include "lib/libkern/bytes.h"
#include "lib/libkern/dkcksum.h"

KTEST(scans)
{
    static constexpr std::uint8_t bytes[] = {7, 7, 7, 9, 7};
    static constinit std::uint8_t table[256] = {};
    table[9] = 4;

    KCHECK_EQ(skpc(7, 5, bytes), 2);
    KCHECK_EQ(skpc(7, 3, bytes), 0);
    // The entry for 9 is 4, which shares a bit with mask 6 but none with mask 2, so the second
    // scan runs to the end.
    KCHECK_EQ(scanc(5, bytes, table, 6), 2);
    KCHECK_EQ(scanc(5, bytes, table, 2), 0);

    alignas(4) std::uint8_t map[40] = {};
    // Every start within two words meets every position of the hit, so both the bytewise steps and
    // the word skip are covered.
    for (unsigned start = 0; start < 8; start++)
        for (unsigned at = start; at < sizeof(map); at++) {
            map[at] = 9;
            KREQUIRE(scanc(sizeof(map) - start, map + start, table, 4) == sizeof(map) - at);
            map[at] = 0;
        }

    KCHECK_EQ(consttime_memequal(bytes, bytes + 1, 2), 1);
    KCHECK_EQ(consttime_memequal(bytes, bytes + 1, 3), 0);
    KCHECK_EQ(consttime_memequal(bytes, table, 0), 1);
}

struct element {
    std::uint16_t key;
    std::uint8_t tag[3]; /* follows from the key, so a torn element shows */
};

static int by_key(const void *a, const void *b)
{
    return static_cast<const element *>(a)->key - static_cast<const element *>(b)->key;
}

KTEST(sorting)
{
    static element elements[200];

    for (unsigned count = 0; count < 200; count++) {
        std::uint32_t sum = 0;
        for (unsigned i = 0; i < count; i++) {
            // The small range makes equal keys common.
            std::uint16_t key = ktest_random() % (count + 5);
            elements[i] = {key, {std::uint8_t(key), 0, std::uint8_t(~key)}};
            // The order check alone would miss an element lost or doubled; the sum of squares must
            // come back to 0.
            sum += key * key;
        }
        element scratch;
        KREQUIRE(kheapsort(elements, count, sizeof(element), by_key, &scratch) == 0);
        for (unsigned i = 0; i < count; i++) {
            const element &e = elements[i];
            KREQUIRE(i == 0 || elements[i - 1].key <= e.key);
            KREQUIRE(e.tag[0] == std::uint8_t(e.key) && e.tag[2] == std::uint8_t(~e.key));
            sum -= e.key * e.key;
        }
        KREQUIRE(sum == 0);
    }
    KCHECK_EQ(kheapsort(elements, 2, 0, by_key, nullptr), -1);
}

KTEST(disk_label_checksum)
{
    static constinit disklabel label = {};
    label.d_magic = label.d_magic2 = DISKMAGIC;
    label.d_npartitions = 3;
    label.d_partitions[2].p_cpg = 0x1234;
    label.d_partitions[3].p_size = 0x5678; /* not in use */

    label.d_checksum = dkcksum(&label);
    // The two equal magics cancel under exclusive or, which leaves the partition count and the one
    // field set in a used partition: 0x1237.
    KCHECK_EQ(label.d_checksum, 3 ^ 0x1234);
    // With the checksum now in the label, the total cancels to 0.
    KCHECK_EQ(dkcksum(&label), 0);
    // Counting two partitions leaves 0x1234 out, and counting four takes 0x5678 in, so neither
    // cancels.
    KCHECK(dkcksum_sized(&label, 2) != 0 && dkcksum_sized(&label, 4) != 0);
}
