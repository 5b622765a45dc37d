/*
 * Radix trees: pointers by a 64-bit index, each with two tag bits.
 *
 * Every level takes four bits of the index, and the tree is only as high as its largest
 * index needs. An entry's tags are also set in every entry above it, so a scan for tagged
 * entries passes by whole subtrees without any.
 *
 * A tree has no lock: its owner keeps changes apart from everything else, while lookups
 * and scans may run together. Only an insertion needs memory, and it never waits for it.
 */
#pragma once

#include <cstdint>

template <class T>
struct pool_cache_of;

/* Nothing but entries: pointers with their tags in the two low bits. */
inline constexpr unsigned RADIX_TREE_BITS_PER_HEIGHT = 4;
inline constexpr unsigned RADIX_TREE_PTR_PER_NODE = 1 << RADIX_TREE_BITS_PER_HEIGHT;
inline constexpr std::uintptr_t RADIX_TREE_TAG_MASK = 3;
struct radix_tree_node {
    void *n_ptrs[RADIX_TREE_PTR_PER_NODE];
};

/* All zero when the tree is empty. */
struct radix_tree {
    void *t_root;           /* an entry, too */
    std::uint32_t t_height; /* levels of nodes below the root entry, up to 16; of an empty tree 0 */
};

/* Tags 1 and 2, or both for "any of the two". */
using radix_tree_tagmask = unsigned;

extern "C" {
extern pool_cache_of<radix_tree_node> *radix_tree_node_cache;

void radix_tree_init();
void radix_tree_init_tree(radix_tree *);
void radix_tree_fini_tree(radix_tree *);
bool radix_tree_empty_tree_p(const radix_tree *);
bool radix_tree_empty_tagged_tree_p(const radix_tree *, radix_tree_tagmask);

/* Store a pointer, not null and aligned to four bytes, at a free index. ENOMEM. */
int radix_tree_insert_node(radix_tree *, std::uint64_t index, void *);

/* These two need an entry at the index, and return it; the new one keeps the tags. */
void *radix_tree_replace_node(radix_tree *, std::uint64_t index, void *);
void *radix_tree_remove_node(radix_tree *, std::uint64_t index);

void *radix_tree_lookup_node(const radix_tree *, std::uint64_t index);

/*
 * Up to `maximum` entries from the index upwards, or downwards in the reverse forms; the
 * result is their number. A dense scan ends at the first index without a fitting entry.
 */
unsigned radix_tree_gang_lookup_node(const radix_tree *, std::uint64_t index, void **results,
                                     unsigned maximum, bool dense);
unsigned radix_tree_gang_lookup_node_reverse(const radix_tree *, std::uint64_t index,
                                             void **results, unsigned maximum, bool dense);
unsigned radix_tree_gang_lookup_tagged_node(const radix_tree *, std::uint64_t index, void **results,
                                            unsigned maximum, bool dense, radix_tree_tagmask);
unsigned radix_tree_gang_lookup_tagged_node_reverse(const radix_tree *, std::uint64_t index,
                                                    void **results, unsigned maximum, bool dense,
                                                    radix_tree_tagmask);

/* The index must hold an entry to change its tags. */
radix_tree_tagmask radix_tree_get_tag(const radix_tree *, std::uint64_t index, radix_tree_tagmask);
void radix_tree_set_tag(radix_tree *, std::uint64_t index, radix_tree_tagmask);
void radix_tree_clear_tag(radix_tree *, std::uint64_t index, radix_tree_tagmask);

/* Wait until there is memory for an insertion that failed. */
void radix_tree_await_memory();
}

/* Without a call, in a tree of less than eight levels; in a higher one nothing is found. */
inline void *radix_tree_lookup_low(const radix_tree *t, std::uint32_t index)
{
    unsigned shift = t->t_height * RADIX_TREE_BITS_PER_HEIGHT;
    if (shift >= 32 || index >> shift)
        return nullptr;
    auto entry = reinterpret_cast<std::uintptr_t>(t->t_root) & ~RADIX_TREE_TAG_MASK;
    if (shift == 0)
        return reinterpret_cast<void *>(entry);
    for (const std::uint32_t place = index * sizeof(void *);;) {
        shift -= RADIX_TREE_BITS_PER_HEIGHT;
        entry += place >> shift & (RADIX_TREE_PTR_PER_NODE - 1) * sizeof(void *);
        entry = *reinterpret_cast<std::uintptr_t *>(entry) & ~RADIX_TREE_TAG_MASK;
        if (shift == 0 || entry == 0)
            return reinterpret_cast<void *>(entry);
    }
}
