/*
 * Checks the red-black tree in two ways. The first test drives the untyped functions with random
 * insertions and removals, keeps a plain array of flags beside the tree, and after each step
 * checks the tree's shape and compares three lookups with a scan of the flags. The second test
 * fills the typed wrapper in scrambled order, walks it in both directions and empties it. Both use
 * the same static cards, whose embedded node can serve only one tree at a time.
 */
#include "libc/gen/rb_tree.h"

#include "kern/test/ktest.h"
#include <cstddef>

namespace
{

constexpr unsigned KEYS = 128;

struct card {
    unsigned number;
    rb_node node;
};

// Both overloads end in the same comparison of numbers, so the order between two cards and the
// order between a card and a bare key cannot disagree.
struct by_number {
    static int compare(const card &a, unsigned number) { return rb_order(a.number, number); }
    static int compare(const card &a, const card &b) { return compare(a, b.number); }
};

} // namespace

static int compare_cards(void *, const void *a, const void *b)
{
    return by_number::compare(*static_cast<const card *>(a), *static_cast<const card *>(b));
}

static int compare_number(void *, const void *a, const void *number)
{
    return by_number::compare(*static_cast<const card *>(a),
                              *static_cast<const unsigned *>(number));
}

static constinit const rb_tree_ops card_ops = {compare_cards, compare_number, offsetof(card, node),
                                               nullptr};

static card cards[KEYS];

// Steps back from the embedded node to the card around it. Null is kept apart, since subtracting
// the offset from it would give a pointer that no longer tests as null.
static card *card_of(rb_node *node)
{
    return node ? reinterpret_cast<card *>(reinterpret_cast<char *>(node) - offsetof(card, node))
                : nullptr;
}

// The parent's address shares a word with the flags, so these are masked off first. The root
// carries the address of the tree itself there; null is returned for it, which ends a climb.
static rb_node *parent_of(const rb_tree *tree, rb_node *node)
{
    auto *parent = reinterpret_cast<rb_node *>(node->rb_info & ~RB_FLAG_MASK);
    return parent == reinterpret_cast<const rb_node *>(tree) ? nullptr : parent;
}

static bool is_red(rb_node *node)
{
    return node->rb_info & RB_FLAG_RED;
}

/* Every rule of the tree, seen from each node on its own. */
static bool sound(const rb_tree *tree)
{
    // Zero means that no path has been measured yet. A real count is at least 1, because the root
    // has to be black.
    unsigned blacks_below = 0;
    rb_node *first = tree->rbt_root;
    if (!first)
        return !tree->rbt_minmax[RB_DIR_LEFT] && !tree->rbt_minmax[RB_DIR_RIGHT];
    if (is_red(first))
        return false;
    // The minimum is found here through the child pointers alone, to be compared with the one the
    // tree remembers.
    while (first->rb_nodes[RB_DIR_LEFT])
        first = first->rb_nodes[RB_DIR_LEFT];
    if (tree->rbt_minmax[RB_DIR_LEFT] != first)
        return false;

    for (rb_node *node = first, *next; node; node = next) {
        next = rb_step(tree, node, RB_DIR_RIGHT);
        // Numbers must rise strictly, so a duplicate fails as well. The last node has no successor
        // and must be the remembered maximum.
        if (next ? card_of(node)->number >= card_of(next)->number
                 : tree->rbt_minmax[RB_DIR_RIGHT] != node)
            return false;

        rb_node *parent = parent_of(tree, node);
        bool right = node->rb_info & RB_FLAG_POSITION;
        // The position flag must name the slot in which the parent holds the node. A root has to
        // be marked as a left child; marked right, it is compared with null and fails.
        if ((parent ? parent->rb_nodes[right] : right ? nullptr : tree->rbt_root) != node)
            return false;
        if (parent && is_red(node) && is_red(parent))
            return false;

        // A path ends wherever a child is missing, and each such path must pass the same number of
        // black nodes. A black root with one red child gives 1 at the root and 1 at the child.
        if (!node->rb_nodes[RB_DIR_LEFT] || !node->rb_nodes[RB_DIR_RIGHT]) {
            unsigned blacks = 0;
            for (rb_node *up = node; up; up = parent_of(tree, up))
                blacks += !is_red(up);
            if (blacks_below && blacks != blacks_below)
                return false;
            blacks_below = blacks;
        }
    }
    return true;
}

KTEST(agrees_with_a_row_of_flags)
{
    rb_tree tree;
    rb_tree_init(&tree, &card_ops);
    // Slots 0 and KEYS + 1 stay false and stand for "no such card" in the scans below.
    bool present[KEYS + 2] = {}; /* with an end on either side */
    card twin;

    for (unsigned step = 0; step < 3000; step++) {
        unsigned number = 1 + ktest_random() % KEYS;
        card *self = &cards[number - 1];
        /* The tree fills up, then empties, and so on. */
        bool insert = ktest_random() % 4 < (step / 500 % 2 ? 1 : 3);
        if (present[number] && !insert) {
            rb_tree_remove_node(&tree, self);
            present[number] = false;
        } else if (present[number]) {
            // A second card with a number already present must not get in: the insertion returns
            // the card that is there.
            twin.number = number;
            KREQUIRE(rb_tree_insert_node(&tree, &twin) == self);
        } else if (insert) {
            self->number = number;
            KREQUIRE(rb_tree_insert_node(&tree, self) == self);
            present[number] = true;
        }
        KREQUIRE(sound(&tree));

        unsigned key = ktest_random() % (KEYS + 2);
        // With only 5 and 9 present, key 7 gives above = 9 and below = 5, so cards[8] and cards[4]
        // are expected.
        unsigned above = key, below = key;
        while (above < KEYS + 1 && !present[above])
            above++;
        while (below > 0 && !present[below])
            below--;
        KREQUIRE(rb_tree_find_node(&tree, &key) == (present[key] ? &cards[key - 1] : nullptr));
        KREQUIRE(rb_tree_find_node_geq(&tree, &key) ==
                 (above <= KEYS ? &cards[above - 1] : nullptr));
        KREQUIRE(rb_tree_find_node_leq(&tree, &key) == (below ? &cards[below - 1] : nullptr));
    }
}

KTEST(typed_tree_walks_both_ways)
{
    sorted_tree<card, &card::node, by_number> tree;
    KCHECK(!tree.first() && !tree.last() && !tree.find(1u));

    for (unsigned i = 0; i < KEYS; i++) {
        // 77 is odd and KEYS a power of two, so the products reach each card exactly once: 0, 77,
        // 26, 103 and so on.
        card *self = &cards[i * 77 % KEYS];
        self->number = 2 * (i * 77 % KEYS);
        KCHECK_EQ(tree.insert(self), self);
    }
    unsigned expected = 0;
    for (card *c = tree.first(); c; c = tree.next(c), expected += 2)
        KCHECK_EQ(c->number, expected);
    // The walk forward leaves expected one step past the last number, at 256. Walking back
    // subtracts before comparing and must come out at 0 again, so both walks meet equally many
    // cards.
    for (card *c = tree.last(); c; c = tree.prev(c))
        KCHECK_EQ(c->number, expected -= 2);
    KCHECK_EQ(expected, 0);

    // Numbers are doubled, so odd keys fall into gaps: 15 lies between cards[7] with 14 and
    // cards[8] with 16.
    KCHECK_EQ(tree.find(14u), &cards[7]);
    KCHECK_EQ(tree.find(15u), nullptr);
    KCHECK_EQ(tree.find_leq(15u), &cards[7]);
    KCHECK_EQ(tree.find_geq(15u), &cards[8]);
    for (card &c : cards)
        tree.remove(&c);
    KCHECK(tree.empty() && !tree.first() && !tree.last());
}
