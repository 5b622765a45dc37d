/*
 * How entries come and go.
 *
 * A new key splits the tree with its own inner node, a key that leaves takes an inner node out.
 * That need not be its own: then its own moves into the place of the one taken out. So each chain
 * always has one inner node in the tree among those of its entries; the chains of the tree's own
 * leaves have none.
 */
#include "lib/libkern/string.h"
#include "net/route/radix_impl.h"

/* Put a node where another one is. */
static void take_place(radix_node *node, const radix_node *old)
{
    radix_node *parent = old->rn_parent;

    (parent->rn_left == old ? parent->rn_left : parent->rn_right) = node;
    node->rn_parent = parent;
}

static void move_inner(radix_node *to, radix_node *from)
{
    *to = *from;
    take_place(to, from);
    to->rn_left->rn_parent = to;
    to->rn_right->rn_parent = to;
    from->rn_flags = 0;
}

radix_node *rn_insert(radix_node_head *head, radix_node nodes[2])
{
    radix_node *leaf = &nodes[0], *inner = &nodes[1], *top = head->rnh_treetop;
    radix_key key = leaf->rn_key;
    radix_node *below = rn_search(key, top);
    int byte = rn_difference(key, below->rn_key, top->rn_off, key[0]);

    if (byte >= key[0])
        return below;

    int bit = rn_differing_bit(key, below->rn_key, byte);
    below = top;
    while (!below->is_leaf() && below->rn_bit < bit)
        below = rn_branch(below, key);

    inner->rn_bit = std::int16_t(bit);
    inner->rn_bmask = std::uint8_t(0x80 >> (bit & 7));
    inner->rn_off = byte;
    inner->rn_flags = RNF_ACTIVE;
    take_place(inner, below);
    inner->rn_left = inner->rn_right = below;
    rn_branch(inner, key) = leaf;
    below->rn_parent = leaf->rn_parent = inner;
    leaf->rn_flags |= RNF_ACTIVE;
    return leaf;
}

/* In chains and lists, the more special mask comes first. */
static bool precedes(const radix_node *a, const radix_node *b)
{
    if (!a->rn_mask || !b->rn_mask)
        return !a->rn_mask;
    if (a->rn_bit != b->rn_bit)
        return a->rn_bit < b->rn_bit;
    /* With zeroes before some ones: a mask that has all ones of another is longer or larger. */
    int byte = rn_difference(a->rn_mask, b->rn_mask, 0, a->rn_mask[0]);
    return byte < a->rn_mask[0] && a->rn_mask[byte] > b->rn_mask[byte];
}

/* Add an entry to those with the same key; false when its mask is there already. */
static bool join_chain(radix_node *chain, radix_node *leaf)
{
    radix_node *before = nullptr, *after = chain;

    for (; after; before = after, after = after->rn_dupedkey) {
        if (after->rn_flags & RNF_ROOT)
            continue;
        if (after->rn_mask == leaf->rn_mask)
            return false;
        if (precedes(leaf, after))
            break;
    }
    if (before) {
        before->rn_dupedkey = leaf;
        leaf->rn_parent = before;
    } else {
        take_place(leaf, chain);
    }
    leaf->rn_dupedkey = after;
    if (after)
        after->rn_parent = leaf;
    leaf->rn_flags |= RNF_ACTIVE;
    return true;
}

static void leave_chain(radix_node *chain, radix_node *leaf)
{
    radix_node *next = leaf->rn_dupedkey;

    if (leaf == chain) {
        take_place(next, leaf);
        chain = next;
    } else {
        leaf->rn_parent->rn_dupedkey = next;
        if (next)
            next->rn_parent = leaf->rn_parent;
    }
    if (leaf[1].rn_flags & RNF_ACTIVE)
        move_inner(&chain[1], &leaf[1]);
}

/* The inner node at which an entry of this chain is listed; null: at none. */
static radix_node *listing_node(const radix_node *chain, const radix_node *leaf)
{
    radix_node *node = chain->rn_parent;
    int bits = rn_mask_bits(leaf);

    if (!leaf->rn_mask || bits > node->rn_bit)
        return nullptr;
    while (node->rn_parent != node && bits <= node->rn_parent->rn_bit)
        node = node->rn_parent;
    return node;
}

static void list_entry(radix_node *node, radix_node *leaf)
{
    radix_node **link = &node->rn_mklist;

    while (*link && precedes(*link, leaf))
        link = &(*link)->rn_mklist;
    leaf->rn_mklist = *link;
    *link = leaf;
}

static void unlist_entry(radix_node *node, radix_node *leaf)
{
    radix_node **link = &node->rn_mklist;

    while (*link != leaf)
        link = &(*link)->rn_mklist;
    *link = leaf->rn_mklist;
}

/* A new inner node is now the highest that some of the entries below do not reach. */
static void take_listed(radix_node *inner, radix_node *below)
{
    if (below->is_leaf()) {
        for (radix_node *leaf = below; leaf; leaf = leaf->rn_dupedkey) {
            if (listing_node(below, leaf) == inner)
                list_entry(inner, leaf);
        }
        return;
    }
    radix_node **link = &below->rn_mklist;
    while (*link && rn_mask_bits(*link) > inner->rn_bit)
        link = &(*link)->rn_mklist;
    inner->rn_mklist = *link;
    *link = nullptr;
}

/* Take the only entry of a key out of the tree, and the inner node above it. */
static void remove_key(radix_node *leaf)
{
    radix_node *inner = leaf->rn_parent;
    radix_node *below = inner->rn_left == leaf ? inner->rn_right : inner->rn_left;

    take_place(below, inner);
    if (!below->is_leaf()) {
        radix_node **link = &below->rn_mklist;
        while (*link)
            link = &(*link)->rn_mklist;
        *link = inner->rn_mklist;
    }
    if (inner != &leaf[1])
        move_inner(inner, &leaf[1]);
}

radix_node *rn_addroute(radix_key key, radix_key mask, radix_node_head *head, radix_node nodes[2])
{
    radix_node *leaf = &nodes[0];

    memset(nodes, 0, 2 * sizeof(radix_node));
    leaf->rn_key = key;
    leaf->rn_bit = -1;
    if (mask) {
        const radix_node *entered = rn_addmask(mask, false, head->rnh_treetop->rn_off);
        if (!entered)
            return nullptr;
        leaf->rn_mask = entered->rn_key;
        leaf->rn_bit = entered->rn_bit;
        leaf->rn_flags = entered->rn_flags & RNF_NORMAL;
    }

    radix_node *chain = rn_insert(head, nodes);
    if (chain == leaf) {
        radix_node *inner = leaf->rn_parent;
        take_listed(inner, inner->rn_left == leaf ? inner->rn_right : inner->rn_left);
    } else if (!join_chain(chain, leaf)) {
        return nullptr;
    } else if (leaf->rn_dupedkey == chain) {
        chain = leaf;
    }
    if (radix_node *node = listing_node(chain, leaf))
        list_entry(node, leaf);
    return leaf;
}

radix_node *rn_delete(radix_key key, radix_key mask, radix_node_head *head)
{
    radix_node *top = head->rnh_treetop;
    radix_node *chain = rn_search(key, top);

    if (rn_difference(key, chain->rn_key, top->rn_off, key[0]) < key[0])
        return nullptr;
    if (mask) {
        const radix_node *entered = rn_addmask(mask, true, top->rn_off);
        if (!entered)
            return nullptr;
        mask = entered->rn_key;
    }
    radix_node *leaf = chain;
    while (leaf && (leaf->rn_mask != mask || leaf->rn_flags & RNF_ROOT))
        leaf = leaf->rn_dupedkey;
    if (!leaf)
        return nullptr;

    if (radix_node *node = listing_node(chain, leaf))
        unlist_entry(node, leaf);
    if (leaf == chain && !leaf->rn_dupedkey)
        remove_key(leaf);
    else
        leave_chain(chain, leaf);
    leaf[0].rn_flags = leaf[1].rn_flags = 0;
    return leaf;
}
