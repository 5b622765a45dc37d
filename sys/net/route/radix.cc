/*
 * Sets up a trie, searches it and walks its entries in order. A search follows the key's bits down
 * to one leaf and compares the keys only there; if they differ, it tries the leaf's chain and then
 * the lists at the inner nodes on the way back up to the top. The walk goes from chain to chain by
 * the parent links, so it needs no stack.
 */
#include "net/route/radix.h"
#include "net/route/radix_impl.h"

void rn_inithead0(radix_node_head *head, int bit_offset)
{
    radix_node &left = head->rnh_nodes[0];
    radix_node &top = head->rnh_nodes[1];
    radix_node &right = head->rnh_nodes[2];

    *head = {};
    top.rn_parent = left.rn_parent = right.rn_parent = &top;
    top.rn_flags = left.rn_flags = right.rn_flags = RNF_ROOT | RNF_ACTIVE;
    // With an offset of 32 the top tests the highest bit of byte 4: rn_bmask is 0x80 and rn_off is
    // 4.
    top.rn_bit = std::int16_t(bit_offset);
    top.rn_bmask = std::uint8_t(0x80 >> (bit_offset & 7));
    top.rn_off = bit_offset >> 3;
    top.rn_left = &left;
    top.rn_right = &right;
    left.rn_bit = right.rn_bit = std::int16_t(-1 - bit_offset);
    left.rn_key = rn_zeros;
    right.rn_key = rn_ones;
    head->rnh_treetop = &top;
}

/* Of the leaves near the searched one, which differs from the key first in this bit. */
static bool matches_leaf(radix_key key, const radix_node *leaf, int bit, int skip)
{
    // Up to the end of its own mask this leaf agrees with the searched one. With 40 mask bits, a
    // key that first differs in bit 40 still matches; one that differs in bit 39 does not.
    if (leaf->rn_flags & RNF_NORMAL)
        return rn_mask_bits(leaf) <= bit;
    if (!leaf->rn_mask)
        return false;
    // A mask of zeroes only has length 0 and is not marked normal: the loop does not run, and any
    // key matches.
    for (int i = skip; i < leaf->rn_mask[0]; i++) {
        if ((key[i] ^ leaf->rn_key[i]) & leaf->rn_mask[i])
            return false;
    }
    return true;
}

radix_node *rn_match(radix_key key, const radix_node_head *head)
{
    radix_node *top = head->rnh_treetop;
    radix_node *leaf = rn_search(key, top);
    int end = leaf->rn_mask ? leaf->rn_mask[0] : key[0];
    int skip = top->rn_off;
    int byte = rn_difference(key, leaf->rn_key, skip, end);

    // The tree's own leaf stays first in its chain, so a real entry with the same key is found
    // behind it.
    if (byte >= end)
        return leaf->rn_flags & RNF_ROOT && leaf->rn_dupedkey ? leaf->rn_dupedkey : leaf;

    int bit = rn_differing_bit(key, leaf->rn_key, byte);
    for (radix_node *m = leaf->rn_mask ? leaf : leaf->rn_dupedkey; m; m = m->rn_dupedkey) {
        if (matches_leaf(key, m, bit, skip))
            return m;
    }
    radix_node *node = leaf;
    // Entries listed higher up have shorter masks, so among masks without holes the first hit is
    // the longest.
    do {
        node = node->rn_parent;
        for (radix_node *m = node->rn_mklist; m; m = m->rn_mklist) {
            if (matches_leaf(key, m, bit, skip))
                return m;
        }
    } while (node != top);
    return nullptr;
}

radix_node *rn_lookup(radix_key key, radix_key mask, const radix_node_head *head)
{
    if (!mask)
        return rn_match(key, head);

    // Equal masks share one leaf, which lets the loop below compare addresses. A mask never
    // entered belongs to no entry.
    const radix_node *entered = rn_addmask(mask, true, head->rnh_treetop->rn_off);
    if (!entered)
        return nullptr;
    radix_node *leaf = rn_match(key, head);
    while (leaf && leaf->rn_mask != entered->rn_key)
        leaf = leaf->rn_dupedkey;
    return leaf;
}

static radix_node *leftmost_leaf(radix_node *node)
{
    while (!node->is_leaf())
        node = node->rn_left;
    return node;
}

/* The next leaf in the tree; null behind the last one. */
static radix_node *next_leaf(radix_node *node)
{
    while (node->rn_parent->rn_right == node) {
        node = node->rn_parent;
        // The top is its own parent. Without this test the walk would start on the right half
        // again.
        if (node->rn_parent == node)
            return nullptr;
    }
    return leftmost_leaf(node->rn_parent->rn_right);
}

/* The first entry for which the function returns something, which goes to `result`. */
static radix_node *radix_walk(const radix_node_head *head, radix_visitor *visit, void *argument,
                              int *result)
{
    radix_node *next;

    for (radix_node *chain = leftmost_leaf(head->rnh_treetop); chain; chain = next) {
        /* The function may delete what it is given. */
        next = next_leaf(chain);
        while (radix_node *leaf = chain) {
            // Both this link and `next` are held during the call, so the function may delete only
            // the entry it was given.
            chain = leaf->rn_dupedkey;
            if (!(leaf->rn_flags & RNF_ROOT) && (*result = visit(leaf, argument)) != 0)
                return leaf;
        }
    }
    return nullptr;
}

int rn_walktree(const radix_node_head *head, radix_visitor *visit, void *argument)
{
    // Stays 0 if the tree has no entries, as nothing is then visited.
    int result = 0;

    radix_walk(head, visit, argument, &result);
    return result;
}

radix_node *rn_search_matched(const radix_node_head *head, radix_visitor *matcher, void *argument)
{
    int result;

    return radix_walk(head, matcher, argument, &result);
}
