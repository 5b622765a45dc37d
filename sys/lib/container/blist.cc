/*
 * Records which of a row of numbered blocks are free and finds runs of them, in a tree with 16
 * children to a node and bitmaps of 32 blocks as leaves. Inner nodes hold a count of free blocks
 * and a bound on the longest run, which lets a search pass over subtrees. A node that is wholly
 * free or wholly taken leaves its children out of date; they are rewritten when an operation next
 * has to descend. A new list has all blocks taken, and blist_free() supplies them. Nothing here
 * locks, so callers must serialise.
 */
#include "lib/container/blist.h"

#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include <bit>

static constexpr std::uint32_t LEAF_BLOCKS = 32;
static constexpr std::uint32_t CHILDREN = 16;
static constexpr std::uint32_t ALL = ~std::uint32_t{0};
static constexpr std::uint32_t HINT_END = ~std::uint32_t{0}; /* nothing is managed from here on */

struct blmeta {
    union {
        std::uint32_t bmu_avail;  /* free blocks below a node */
        std::uint32_t bmu_bitmap; /* of a leaf; set: free */
    };
    // Only an upper bound, which may be too high: freeing raises it, and a search that fails
    // lowers it.
    std::uint32_t bm_bighint; /* no run below is longer */
};

/* The nodes lie depth first in one array: each before its children's subtrees. */
struct blist {
    std::uint32_t bl_blocks;
    // Has 64 bits because the steps are large: for more than 2^29 blocks the next radix is 2^33.
    std::uint64_t bl_radix; /* that a tree of this height covers */
    // With 512 blocks covered this is 16; with 8192 it is (16 + 1) * 16 = 272, 16 children and
    // their 256 leaves.
    std::uint32_t bl_skip;  /* nodes below the root, if it were full */
    std::uint32_t bl_free;
    blmeta *bl_root;
    std::uint32_t bl_rootblks;
};

/* A node with all below it. */
struct subtree {
    blmeta *node;
    std::uint32_t first;
    std::uint64_t radix;
    std::uint32_t skip;

    explicit subtree(const blist *bl)
        : node(bl->bl_root), first(0), radix(bl->bl_radix), skip(bl->bl_skip)
    {
    }

    bool leaf() const { return radix == LEAF_BLOCKS; }
    bool managed() const { return node->bm_bighint != HINT_END; }

    /* What a node has below is only true while some of it is free and some is not. */
    bool all_free() const { return leaf() ? node->bmu_bitmap == ALL : node->bmu_avail == radix; }

    // For a node with radix 8192 and skip 272 the stride is 17, so child 2 lies 1 + 34 = 35 nodes
    // further on, starts 1024 blocks later and has skip 16.
    subtree child(unsigned i) const
    {
        subtree below = *this;
        std::uint32_t stride = skip / CHILDREN;
        below.node += 1 + i * stride;
        below.radix /= CHILDREN;
        below.first += i * std::uint32_t(below.radix);
        below.skip = stride - 1;
        return below;
    }
};

static std::uint32_t run_mask(std::uint32_t first, std::uint32_t count)
{
    // The run must lie within one leaf and not be empty. First 37 and count 3 give 7 << 5, bits 5
    // to 7.
    return ALL >> (LEAF_BLOCKS - count) << first % LEAF_BLOCKS;
}

/* Only the node itself is written: its children follow when they matter. */
static void set_all(const subtree &t, bool free)
{
    if (t.leaf())
        *t.node = {{free ? ALL : 0}, free ? LEAF_BLOCKS : 0};
    else
        *t.node = {{free ? std::uint32_t(t.radix) : 0}, free ? std::uint32_t(t.radix) : 0};
}

static void set_all_children(const subtree &t, bool free)
{
    // Stops at the child that marks the end, as that mark must survive.
    for (unsigned i = 0; i < CHILDREN && t.child(i).managed(); i++)
        set_all(t.child(i), free);
}

/* Hand every child that a range touches its share of the range. */
template <class Visit>
static void blist_split(const subtree &t, std::uint32_t first, std::uint32_t count,
                        const char *complaint, Visit visit)
{
    std::uint32_t radix = t.radix / CHILDREN;
    // With children of 32 blocks from 0 on, a range of 60 from 40 is split into 24 for child 1, 32
    // for child 2 and 4 for child 3.
    for (unsigned i = (first - t.first) / radix; count != 0; i++) {
        // Past the end mark there may be no nodes in the array at all, so a range that goes there
        // must not be followed.
        if (i >= CHILDREN || !t.child(i).managed())
            panic("%s", complaint);
        subtree below = t.child(i);
        std::uint32_t share = below.first + radix - first;
        if (share > count)
            share = count;
        visit(below, first, share);
        first += share;
        count -= share;
    }
}

/* Write empty nodes, or only count them when there is no array yet: the last index in use. */
static std::uint32_t radix_init(blmeta *node, std::uint64_t radix, std::uint32_t skip,
                                std::uint32_t count)
{
    if (node)
        *node = {};
    if (radix == LEAF_BLOCKS)
        return 0;

    std::uint32_t last = 0;
    std::uint32_t stride = skip / CHILDREN;
    radix /= CHILDREN;
    for (unsigned i = 0; i < CHILDREN; i++) {
        std::uint32_t at = 1 + i * stride;
        // The blocks have run out: one end mark is written and later siblings get no nodes, which
        // keeps the array short.
        if (count == 0) {
            if (node)
                node[at].bm_bighint = HINT_END;
            return at;
        }
        std::uint32_t share = count < radix ? count : std::uint32_t(radix);
        last = at + radix_init(node ? node + at : nullptr, radix, stride - 1, share);
        count -= share;
    }
    return last;
}

blist *blist_create(std::uint32_t blocks)
{
    auto *bl = kmem_new<blist>();
    bl->bl_blocks = blocks;
    bl->bl_radix = LEAF_BLOCKS;
    while (bl->bl_radix < blocks) {
        bl->bl_radix *= CHILDREN;
        bl->bl_skip = (bl->bl_skip + 1) * CHILDREN;
    }
    // The first pass only counts, the second writes. For 100 blocks the root has leaves at 1 to 4
    // and the end mark at 5, so 6 nodes are allocated.
    bl->bl_rootblks = 1 + radix_init(nullptr, bl->bl_radix, bl->bl_skip, blocks);
    bl->bl_root = kmem_alloc_array<blmeta>(bl->bl_rootblks);
    radix_init(bl->bl_root, bl->bl_radix, bl->bl_skip, blocks);
    return bl;
}

void blist_destroy(blist *bl)
{
    kmem_free_array(bl->bl_root, bl->bl_rootblks);
    kmem_delete(bl);
}

static std::uint32_t leaf_alloc(const subtree &t, std::uint32_t count)
{
    /* Bit i of `starts`: a run of `length` free blocks starts there. */
    std::uint32_t starts = count <= LEAF_BLOCKS ? t.node->bmu_bitmap : 0;
    // Doubles the proven length and then adds the remainder: for a count of 5 it goes 1, 2, 4, 5.
    // The shift brings in zeros, so no run reaches beyond the leaf.
    for (std::uint32_t length = 1; length < count && starts;) {
        std::uint32_t more = length < count - length ? length : count - length;
        starts &= starts >> more;
        length += more;
    }
    if (!starts) {
        // The search has just shown that no run of `count` is here, so one less is a true bound.
        t.node->bm_bighint = t.node->bmu_bitmap ? count - 1 : 0;
        return BLIST_NONE;
    }
    std::uint32_t first = t.first + std::countr_zero(starts);
    t.node->bmu_bitmap &= ~run_mask(first, count);
    return first;
}

static std::uint32_t subtree_alloc(const subtree &t, std::uint32_t count)
{
    if (t.leaf())
        return leaf_alloc(t, count);

    blmeta *node = t.node;
    if (node->bmu_avail == 0) {
        node->bm_bighint = 0;
        return BLIST_NONE;
    }
    // Must happen before the count drops, since afterwards nothing would show that the children
    // are out of date.
    if (t.all_free())
        set_all_children(t, true);

    for (unsigned i = 0; i < CHILDREN; i++) {
        subtree below = t.child(i);
        if (!below.managed())
            break;
        // Runs do not cross leaves, so at most 32 blocks can be had at once. A child's bound may
        // be too high; if it fails, the next one is tried.
        if (count <= below.node->bm_bighint) {
            std::uint32_t first = subtree_alloc(below, count);
            if (first != BLIST_NONE) {
                node->bmu_avail -= count;
                // No run can be longer than what is free in total.
                if (node->bm_bighint > node->bmu_avail)
                    node->bm_bighint = node->bmu_avail;
                return first;
            }
        } else if (count > below.radix) {
            panic("blist_meta_alloc: allocation too large");
        }
    }
    // Every child was passed over or failed, so later searches of this size can skip the whole
    // node.
    if (node->bm_bighint >= count)
        node->bm_bighint = count - 1;
    return BLIST_NONE;
}

std::uint32_t blist_alloc(blist *bl, std::uint32_t count)
{
    if (!bl || count == 0)
        return BLIST_NONE;
    std::uint32_t first = subtree_alloc(subtree(bl), count);
    if (first != BLIST_NONE)
        bl->bl_free -= count;
    return first;
}

static void subtree_free(const subtree &t, std::uint32_t first, std::uint32_t count)
{
    blmeta *node = t.node;
    if (t.leaf()) {
        std::uint32_t run = run_mask(first, count);
        // Checked before the bitmap changes: freeing a block twice is a mistake of the caller.
        if (node->bmu_bitmap & run)
            panic("blst_radix_free: freeing free block");
        node->bmu_bitmap |= run;
        // The longest run is not worked out here; leaf_alloc() lowers the bound when it finds
        // nothing.
        node->bm_bighint = LEAF_BLOCKS;
        return;
    }

    // The children may be out of date from when the node was emptied, so they are marked as taken
    // first. If the whole node is freed, they are not looked at.
    if (node->bmu_avail == 0) {
        node->bm_bighint = count;
        if (count != t.radix)
            set_all_children(t, false);
    }
    // Added in 64 bits, so that the sum cannot wrap before it is compared.
    std::uint64_t avail = std::uint64_t{node->bmu_avail} + count;
    if (avail > t.radix)
        panic("blst_meta_free: freeing already free blocks (%llu) %llu/%llu",
              (unsigned long long)count, (unsigned long long)avail, (unsigned long long)t.radix);
    node->bmu_avail = avail;
    // Now wholly free: the count says it all, and the children stay as they are until somebody
    // descends.
    if (avail == t.radix) {
        node->bm_bighint = avail;
        return;
    }
    blist_split(t, first, count, "blst_meta_free: freeing unexpected range",
                [node](const subtree &below, std::uint32_t start, std::uint32_t share) {
                    subtree_free(below, start, share);
                    if (node->bm_bighint < below.node->bm_bighint)
                        node->bm_bighint = below.node->bm_bighint;
                });
}

void blist_free(blist *bl, std::uint32_t first, std::uint32_t count)
{
    if (!bl || count == 0)
        return;
    subtree_free(subtree(bl), first, count);
    bl->bl_free += count;
}

// Takes a range out whether its blocks are free or not, and returns how many were. The bounds of
// partly filled nodes may stay too high, which is allowed.
static std::uint32_t subtree_fill(const subtree &t, std::uint32_t first, std::uint32_t count)
{
    blmeta *node = t.node;
    if (t.leaf()) {
        std::uint32_t taken = node->bmu_bitmap & run_mask(first, count);
        node->bmu_bitmap &= ~taken;
        return std::popcount(taken);
    }

    // One cleared node stands for the whole subtree, as a count of 0 makes its children
    // irrelevant.
    if (count == t.radix || node->bmu_avail == 0) {
        std::uint32_t taken = node->bmu_avail;
        *node = {};
        return taken;
    }
    if (count > t.radix)
        panic("blist_meta_fill: allocation too large");
    if (t.all_free())
        set_all_children(t, true);

    std::uint32_t taken = 0;
    blist_split(t, first, count, "blst_meta_fill: filling unexpected range",
                [&taken](const subtree &below, std::uint32_t start, std::uint32_t share) {
                    taken += subtree_fill(below, start, share);
                });
    node->bmu_avail -= taken;
    return taken;
}

std::uint32_t blist_fill(blist *bl, std::uint32_t first, std::uint32_t count)
{
    if (!bl || count == 0)
        return 0;
    std::uint32_t taken = subtree_fill(subtree(bl), first, count);
    // If 4 of 10 blocks were still free, only those 4 are subtracted.
    bl->bl_free -= taken;
    return taken;
}

/* Free in `to` what is free of the first `count` blocks here. */
static void copy_free(const subtree &t, blist *to, std::uint32_t count)
{
    // Must be asked before descending, because the children of a wholly free node may be out of
    // date. The same holds for a count of 0 below.
    if (t.all_free()) {
        blist_free(to, t.first, count < t.radix ? count : std::uint32_t(t.radix));
    } else if (t.leaf()) {
        for (std::uint32_t i = 0; i < LEAF_BLOCKS && i < count; i++) {
            if (t.node->bmu_bitmap >> i & 1)
                blist_free(to, t.first + i, 1);
        }
    } else if (t.node->bmu_avail != 0) {
        for (unsigned i = 0; i < CHILDREN && count != 0 && t.child(i).managed(); i++) {
            subtree below = t.child(i);
            std::uint32_t share = count < below.radix ? count : std::uint32_t(below.radix);
            copy_free(below, to, share);
            count -= share;
        }
    }
}

// Builds a new list and frees the old one, so other copies of the old pointer become invalid.
void blist_resize(blist **pbl, std::uint32_t blocks, bool freenew)
{
    blist *old = *pbl;
    blist *bl = blist_create(blocks);
    // When shrinking, free blocks from the new size on are left behind.
    copy_free(subtree(old), bl, old->bl_blocks < blocks ? old->bl_blocks : blocks);
    // Growing from 100 to 150 frees 50 blocks from 100 on; without `freenew` they begin as taken.
    if (freenew && blocks > old->bl_blocks)
        blist_free(bl, old->bl_blocks, blocks - old->bl_blocks);
    *pbl = bl;
    blist_destroy(old);
}
