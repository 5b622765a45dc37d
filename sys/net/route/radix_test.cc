/*
 * Checks the trie against a plain table. Random steps add entries to one static tree and take them
 * out again, while each entry's `present` flag records what the tree should hold. After each step
 * a random address is looked up both in the tree and by a scan of the table, and the two must
 * agree. Each random test calls begin() first, because the tree and the table are shared. A last
 * test compares pairs of masks without any tree.
 */
#include "net/route/radix.h"

#include "kern/test/ktest.h"
#include <bit>
#include <iterator>

static constexpr unsigned ENTRIES = 300;
static constexpr unsigned HOST = 33; /* more special than any mask */

/* As an IPv4 address has it: four bytes that are ignored, the address, and zeroes. */
struct key {
    std::uint8_t bytes[16];
};

struct entry {
    // Must stay the first member: a leaf's address is cast back to that of its entry.
    radix_node nodes[2];
    // The tree keeps a pointer to these bytes, so they may change only while the entry is not
    // present.
    key destination;
    std::uint32_t address;
    std::uint32_t mask;
    unsigned bits;
    bool present;
};

static radix_node_head tree;
static entry entries[ENTRIES];

// The address fills bytes 4 to 7, so its highest bit is bit 32. Byte 2 is random to show that the
// tree ignores it.
static key key_of(std::uint32_t address, unsigned length = sizeof(key))
{
    return {{std::uint8_t(length), 2, std::uint8_t(ktest_random()), 0, std::uint8_t(address >> 24),
             std::uint8_t(address >> 16), std::uint8_t(address >> 8), std::uint8_t(address)}};
}

/* Few values a byte, so that addresses often share their beginning, and meet both ends. */
static std::uint32_t random_address()
{
    constexpr std::uint8_t bytes[] = {0, 0, 1, 0x7f, 0x80, 0xff};
    std::uint32_t address = 0;

    for (int i = 0; i < 4; i++)
        address = address << 8 | bytes[ktest_random() % std::size(bytes)];
    return address;
}

static constexpr std::uint32_t prefix_mask(unsigned bits)
{
    // A shift by 32 would be undefined, hence the case for 0. With 8 bits the shift is 24, which
    // gives 0xff000000.
    return bits == 0 ? 0 : ~std::uint32_t{0} << (32 - bits);
}

static bool same(const entry &a, const entry &b)
{
    // A host and a 32-bit prefix have the same mask value but are separate entries. Other
    // differences in `bits` do not count, since choose_holes leaves it 0 even when its mask
    // happens to be a prefix.
    return a.address == b.address && a.mask == b.mask && (a.bits == HOST) == (b.bits == HOST);
}

/* In the tree, if the tree is right. */
static entry *find(const entry &wanted)
{
    for (entry &e : entries) {
        if (e.present && same(e, wanted))
            return &e;
    }
    return nullptr;
}

static radix_node *add(entry &e)
{
    // A local is enough here: the tree of masks makes its own copy.
    key mask = key_of(e.mask, 8);
    return rn_addroute(e.destination.bytes, e.bits == HOST ? nullptr : mask.bytes, &tree, e.nodes);
}

static radix_node *remove(const entry &e)
{
    key mask = key_of(e.mask, 8);
    return rn_delete(e.destination.bytes, e.bits == HOST ? nullptr : mask.bytes, &tree);
}

/* Adds entries and takes them out again at random, as the table says. */
static void change(entry &e, void (*choose)(entry &))
{
    if (e.present) {
        KCHECK_EQ(remove(e), e.nodes);
        KCHECK_EQ(e.nodes[0].rn_flags | e.nodes[1].rn_flags, 0);
        // A second removal must find nothing, even though the entry still has its old key and
        // mask.
        KCHECK_EQ(remove(e), nullptr);
        e.present = false;
        return;
    }
    choose(e);
    e.destination = key_of(e.address);
    // Asked while this entry is not present, so it cannot find itself.
    bool taken = find(e);
    KCHECK_EQ(add(e), taken ? nullptr : e.nodes);
    // A refused entry must not be left marked as in the tree.
    KCHECK_EQ(e.nodes[0].rn_flags & RNF_ACTIVE, taken ? 0 : RNF_ACTIVE);
    e.present = !taken;
}

static void choose_prefix(entry &e)
{
    // Gives 0 to 33, so both the empty mask and hosts occur.
    e.bits = ktest_random() % (HOST + 1);
    e.mask = prefix_mask(e.bits == HOST ? 32 : e.bits);
    // The scans compare the masked address with this one, so it must have no bits outside the
    // mask.
    e.address = random_address() & e.mask;
}

static void choose_holes(entry &e)
{
    e.bits = 0;
    e.mask = random_address();
    e.address = random_address() & e.mask;
}

static const entry *entry_of(const radix_node *leaf)
{
    if (!leaf || leaf->rn_flags & RNF_ROOT)
        return nullptr;
    return reinterpret_cast<const entry *>(leaf);
}

static void begin()
{
    // The offset of 32 bits skips the four bytes that key_of puts before the address.
    rn_inithead0(&tree, 32);
    for (entry &e : entries)
        e.present = false;
}

static int count_in_order(radix_node *leaf, void *last)
{
    auto *&before = *static_cast<const entry **>(last);
    const entry *e = entry_of(leaf);

    KCHECK(e->present);
    // Addresses ascend, and for the same address the longer mask comes first. Holds for prefixes
    // only, where `bits` tells the length.
    KCHECK(!before || before->address < e->address ||
           (before->address == e->address && before->bits > e->bits));
    before = e;
    return 0;
}

static int remove_some(radix_node *leaf, void *removed)
{
    entry &e = *reinterpret_cast<entry *>(leaf);

    // Odd lengths go, hosts with their 33 among them; even ones stay. Each removal takes out the
    // very leaf being visited.
    if (e.bits % 2 == 0)
        return 0;
    KCHECK_EQ(remove(e), leaf);
    e.present = false;
    ++*static_cast<unsigned *>(removed);
    return 0;
}

static unsigned count_present()
{
    unsigned count = 0;
    for (const entry &e : entries)
        count += e.present;
    return count;
}

static int count_one(radix_node *, void *count)
{
    ++*static_cast<unsigned *>(count);
    return 0;
}

KTEST(finds_the_longest_of_random_prefixes)
{
    begin();
    for (unsigned step = 0; step < 6000; step++) {
        change(entries[ktest_random() % ENTRIES], choose_prefix);

        std::uint32_t address = random_address();
        const entry *best = nullptr;
        for (const entry &e : entries) {
            // The best is unique: two matching prefixes of equal length would have the same
            // address, and the tree refuses the second.
            if (e.present && (address & e.mask) == e.address && (!best || e.bits > best->bits))
                best = &e;
        }
        key destination = key_of(address);
        KREQUIRE(entry_of(rn_match(destination.bytes, &tree)) == best);
        // Hosts are left out, since a lookup with a full mask would ask for the 32-bit prefix
        // instead.
        if (best && best->bits != HOST) {
            // The mask was added with length 8 and is looked up with 16; zeroes at the end must
            // make no difference.
            key mask = key_of(best->mask, sizeof(key));
            KREQUIRE(rn_lookup(best->destination.bytes, mask.bytes, &tree) == best->nodes);
        }
    }
    const entry *last = nullptr;
    rn_walktree(&tree, count_in_order, &last);

    unsigned before = count_present(), removed = 0, left = 0;
    rn_walktree(&tree, remove_some, &removed);
    rn_walktree(&tree, count_one, &left);
    // Makes sure that the walk really had entries to delete.
    KCHECK(removed > 10);
    KCHECK_EQ(left, before - removed);
    KCHECK_EQ(left, count_present());
}

/* Such masks have no longest one, but whatever matches is found. */
KTEST(finds_a_match_among_masks_with_holes)
{
    begin();
    for (unsigned step = 0; step < 6000; step++) {
        change(entries[ktest_random() % ENTRIES],
               ktest_random() % 4 ? choose_holes : choose_prefix);

        std::uint32_t address = random_address();
        bool exists = false;
        for (const entry &e : entries)
            exists |= e.present && (address & e.mask) == e.address;
        key destination = key_of(address);
        const entry *match = entry_of(rn_match(destination.bytes, &tree));
        KREQUIRE(!!match == exists);
        // Which entry is found is left open; it only has to cover the address.
        KREQUIRE(!match || (address & match->mask) == match->address);
    }
}

KTEST(a_mask_refines_another_that_covers_less)
{
    constexpr struct {
        std::uint32_t m, n;
        bool refines;
    } cases[] = {
        {0xffff0000, 0xff000000, true},
        {0xff000000, 0xffff0000, false},
        {0xff000000, 0xff000000, false},
        {0xff00ff00, 0xff000000, true},
        {0xff00ff00, 0xffff0000, false},
        {0xff000000, 0, true},
        {0, 0, false},
    };
    for (const auto &c : cases) {
        // One mask has 8 bytes and the other 16, then the reverse: the result must not depend on
        // the length.
        for (std::uint8_t length : {8, 16}) {
            key m = key_of(c.m, length), n = key_of(c.n, 24 - length);
            // rn_refines compares from byte 1 on, so the random byte has to be made equal.
            m.bytes[2] = n.bytes[2] = 0;
            KCHECK_EQ(rn_refines(m.bytes, n.bytes), c.refines);
        }
    }
    /* What is cut off is as good as zeroes. */
    constexpr std::uint8_t none[] = {0};
    key some = key_of(0xff000000), zeroes = {};
    KCHECK(rn_refines(some.bytes, none));
    KCHECK(!rn_refines(zeroes.bytes, none));
}
