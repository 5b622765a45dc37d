/* What the parts of the trie share. */
#pragma once

#include "net/route/radix.h"
#include <bit>

extern const std::uint8_t rn_zeros[max_keylen];
extern const std::uint8_t rn_ones[max_keylen];

/* How many bits come before the mask's first zero, those ignored before the key included. */
inline int rn_mask_bits(const radix_node *leaf)
{
    return -1 - leaf->rn_bit;
}

/* The side of an inner node that a key belongs to. */
inline radix_node *&rn_branch(radix_node *inner, radix_key key)
{
    return key[inner->rn_off] & inner->rn_bmask ? inner->rn_right : inner->rn_left;
}

inline radix_node *rn_search(radix_key key, radix_node *node)
{
    while (!node->is_leaf())
        node = rn_branch(node, key);
    return node;
}

/* The first byte in which two keys differ, or `end`. */
inline int rn_difference(radix_key a, radix_key b, int from, int end)
{
    while (from < end && a[from] == b[from])
        from++;
    return from;
}

/* The first bit, where it is known which byte differs. */
inline int rn_differing_bit(radix_key a, radix_key b, int byte)
{
    return byte * 8 + std::countl_zero(std::uint8_t(a[byte] ^ b[byte]));
}

/* Put the first node into the tree, a leaf with a key; or return the one that has this key. */
radix_node *rn_insert(radix_node_head *, radix_node nodes[2]);

/* The leaf of a mask in the tree of masks. Null: no memory, or with `search` no such mask. */
radix_node *rn_addmask(radix_key mask, bool search, int skip);
