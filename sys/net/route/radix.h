/*
 * A trie of binary keys with masks: the best match for a key is the entry with the longest mask
 * under which the two agree.
 *
 * A key is a string of bytes that begins with its own length. Bits are numbered from the highest
 * of byte 0. A tree ignores the first bytes of all its keys, as its bit offset says; in masks
 * these bytes count as ones.
 *
 * An inner node tests one bit; a leaf has a key. Each entry brings two nodes, first the leaf and
 * then the inner node by which the tree may split for it: the tree allocates none. Entries with
 * the same key and different masks form a chain, from the most special to the most general, of
 * which the first is in the tree.
 *
 * Keys on both sides of an inner node may match an entry whose mask is too short to reach the
 * node's bit. Such an entry is listed at the highest of these nodes above it, where a search that
 * went to either side finds it on its way back up.
 *
 * Nothing here takes a lock: callers run at the soft network level.
 */
#pragma once

#include <cstdint>

/* The first byte is the length, which all keys of a tree share. */
using radix_key = const std::uint8_t *;

enum : std::uint8_t {
    RNF_NORMAL = 1, /* a leaf whose mask is ones, then zeroes */
    RNF_ROOT = 2,   /* one of the three nodes that a tree begins with */
    RNF_ACTIVE = 4, /* in a tree */
};

struct radix_node {
    radix_node *rn_mklist; /* the entries listed at an inner node; a leaf's next in such a list */
    radix_node *rn_parent; /* the top's is the top; of a leaf in a chain: the one before it */
    std::int16_t rn_bit;   /* the tested bit; of a leaf -1 - the bits of its mask, -1 without */
    std::uint8_t rn_bmask; /* the tested bit in its byte */
    std::uint8_t rn_flags;
    union {
        struct { /* a leaf */
            radix_key rn_key;
            radix_key rn_mask; /* as the tree of masks has it; null: a single host */
            radix_node *rn_dupedkey;
        };
        struct {        /* an inner node */
            int rn_off; /* of the byte with the tested bit */
            radix_node *rn_left;
            radix_node *rn_right; /* where the bit is set */
        };
    };

    bool is_leaf() const { return rn_bit < 0; }
};

struct radix_node_head {
    radix_node *rnh_treetop;
    radix_node rnh_nodes[3]; /* the leaf of zeroes, the top, and the leaf of ones */
};

using radix_visitor = int(radix_node *, void *argument);

inline constexpr int max_keylen = 36; /* the longest key of any family that has routes */

extern "C" {
void rn_init(); /* the tree of all masks */
void rn_inithead0(radix_node_head *, int bit_offset);

/* The best match, which may be one of the tree's own leaves; null: none. */
radix_node *rn_match(radix_key, const radix_node_head *);
/* With a mask, the entry with exactly this key and mask; without, the best match. */
radix_node *rn_lookup(radix_key, radix_key mask, const radix_node_head *);

/* Null: the same key and mask are there already, or there is no memory for a new mask. */
radix_node *rn_addroute(radix_key, radix_key mask, radix_node_head *, radix_node nodes[2]);
/* The removed leaf, which is the caller's again with the node behind it. Null: no such entry. */
radix_node *rn_delete(radix_key, radix_key mask, radix_node_head *);

/* All entries in order, until the function returns something. It may delete its entry. */
int rn_walktree(const radix_node_head *, radix_visitor *, void *argument);
/* The first for which the function returns something. */
radix_node *rn_search_matched(const radix_node_head *, radix_visitor *matcher, void *argument);

bool rn_refines(radix_key m, radix_key n); /* is m strictly more special? */
}
