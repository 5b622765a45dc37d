/*
 * Checks the set operations against the same arithmetic on plain 32-bit words, then the reference
 * counting and the length limits. Sets are built from a word and turned back into one, so each
 * expected result can be written as an ordinary expression. Each test destroys the sets it
 * creates.
 */
#include "kern/cpu/cpuset.h"

#include "abi/errno.h"
#include "kern/test/ktest.h"

static kcpuset *set_of(std::uint32_t bits)
{
    kcpuset *kcp;
    kcpuset_create(&kcp, true);
    for (unsigned cpu = 0; cpu < KC_CPUS; cpu++) {
        if (bits >> cpu & 1)
            kcpuset_set(kcp, cpu);
    }
    return kcp;
}

// Starts from 0 because the export writes no more than the set holds.
static std::uint32_t bits_of(const kcpuset *kcp)
{
    std::uint32_t bits = 0;
    kcpuset_export_u32(kcp, &bits, sizeof(bits));
    return bits;
}

KTEST(combinations_agree_with_words)
{
    // Covers the empty and the full set, the lowest and highest CPU alone, and mixtures, so that
    // every pairing meets the edges of the word.
    constexpr std::uint32_t words[] = {0, 1, 0x80000000, 0xffffffff, 0x00ff00f0, 0x7ffffffe};
    for (std::uint32_t a : words) {
        for (std::uint32_t b : words) {
            kcpuset *left = set_of(a), *right = set_of(b);
            KCHECK_EQ(kcpuset_match(left, right), a == b);
            KCHECK_EQ(kcpuset_intersecting_p(left, right), (a & b) != 0);
            // Both sides count from one and give 0 for no common bit; 0x80000000 with itself gives
            // 32.
            KCHECK_EQ(kcpuset_ffs_intersecting(left, right), __builtin_ffs(a & b));
            KCHECK_EQ(kcpuset_iszero(left), a == 0);
            KCHECK_EQ(kcpuset_countset(left), __builtin_popcount(a));
            KCHECK_EQ(kcpuset_isset(left, 31), a >> 31);
            // The shift drops bit 31, which leaves just the other CPUs: 0x80000000 becomes 0,
            // while 0xffffffff does not.
            KCHECK_EQ(kcpuset_isotherset(left, 31), (a << 1) != 0);

            const struct {
                void (*plain)(kcpuset *, const kcpuset *);
                void (*atomic)(kcpuset *, const kcpuset *);
                std::uint32_t result;
            } operations[] = {
                {kcpuset_merge, kcpuset_atomicly_merge, a | b},
                {kcpuset_intersect, kcpuset_atomicly_intersect, a & b},
                {kcpuset_remove, kcpuset_atomicly_remove, a & ~b},
            };
            for (const auto &operation : operations) {
                kcpuset *copy;
                kcpuset_clone(&copy, left);
                operation.plain(copy, right);
                KCHECK_EQ(bits_of(copy), operation.result);
                // Restores the left operand, since the plain operation has changed the copy and
                // the atomic one must start from the same bits.
                kcpuset_copy(copy, left);
                operation.atomic(copy, right);
                KCHECK_EQ(bits_of(copy), operation.result);
                kcpuset_destroy(copy);
            }
            kcpuset_destroy(left);
            kcpuset_destroy(right);
        }
    }
}

KTEST(last_user_leaves_the_set_on_the_list)
{
    kcpuset *first = set_of(1), *second = set_of(2), *list = nullptr;
    // The count is now 2, so the first release leaves the list empty and the set usable; only the
    // second one chains it.
    kcpuset_use(first);
    kcpuset_unuse(first, &list);
    KCHECK_EQ(list, nullptr);
    KCHECK(kcpuset_isset(first, 0));
    kcpuset_unuse(first, &list);
    KCHECK_EQ(list, first);
    kcpuset_unuse(second, &list);
    KCHECK_EQ(list, second);
    // Frees both sets, as `first` is chained behind `second`.
    kcpuset_destroy(list);
}

KTEST(copies_no_more_than_there_is)
{
    kcpuset *kcp = set_of(0);
    std::uint32_t outside[2] = {};
    // Two words are 8 bytes against the 4 of a set, so the length alone must cause the refusal.
    KCHECK_EQ(kcpuset_copyin(as_user_ptr(outside), kcp, sizeof(outside)), EINVAL);
    KCHECK_EQ(kcpuset_copyout(kcp, as_user_ptr(outside), sizeof(outside)), EINVAL);
    kcpuset_destroy(kcp);
}
