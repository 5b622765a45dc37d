/*
 * All masks in use, in a tree of their own: equal masks are one leaf, so that they are compared by
 * address. A mask stands there without its zeroes at the end, and is never removed.
 */
#include "kern/alloc/kern_malloc.h"
#include "kern/base/assert.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "net/route/radix_impl.h"

struct entered_mask {
    radix_node nodes[2];
    std::uint8_t key[max_keylen];
};

static constinit radix_node_head mask_rnhead = {};

constinit const std::uint8_t rn_zeros[max_keylen] = {};
constinit const std::uint8_t rn_ones[max_keylen] = {
    0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff,
    0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff,
    0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff,
};

void rn_init()
{
    if (mask_rnhead.rnh_treetop)
        panic("radix already initialized");
    rn_inithead0(&mask_rnhead, 0);
}

/* How many bits come before the first zero, and whether no one follows it. */
static void measure_leaf(radix_node *leaf)
{
    radix_key mask = leaf->rn_key;
    int end = mask[0];
    int byte = rn_difference(mask, rn_ones, 1, end);
    int ones = byte < end ? std::countl_one(mask[byte]) : 0;

    leaf->rn_bit = std::int16_t(-1 - (byte * 8 + ones));
    if (byte == end || (byte == end - 1 && std::uint8_t(mask[byte] << ones) == 0))
        leaf->rn_flags |= RNF_NORMAL;
}

radix_node *rn_addmask(radix_key mask, bool search, int skip)
{
    std::uint8_t key[max_keylen] = {};
    int length = min(int(mask[0]), max_keylen);

    skip = max(skip, 1);
    while (length > skip && mask[length - 1] == 0)
        length--;
    if (length <= skip)
        return &mask_rnhead.rnh_nodes[0];
    key[0] = std::uint8_t(length);
    memcpy(key + 1, rn_ones, skip - 1);
    memcpy(key + skip, mask + skip, length - skip);

    radix_node *leaf = rn_search(key, mask_rnhead.rnh_treetop);
    if (rn_difference(key, leaf->rn_key, 0, length) == length)
        return leaf;
    auto *entered = search ? nullptr : kern_new<entered_mask>(MALLOC_NOWAIT);
    if (!entered)
        return nullptr;
    memcpy(entered->key, key, sizeof(key));
    entered->nodes[0].rn_key = entered->key;
    measure_leaf(entered->nodes);
    return rn_insert(&mask_rnhead, entered->nodes);
}

bool rn_refines(radix_key m, radix_key n)
{
    int common = max(min(m[0], n[0]), std::uint8_t(1));
    bool same = true;

    for (int i = 1; i < common; i++) {
        if (n[i] & ~m[i])
            return false;
        same = same && n[i] == m[i];
    }
    for (int i = common; i < n[0]; i++) {
        if (n[i])
            return false;
    }
    if (!same)
        return true;
    for (int i = common; i < m[0]; i++) {
        if (m[i])
            return true;
    }
    return false;
}
