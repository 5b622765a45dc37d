#include "libc/gen/radix_tree.h"

#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "machine/cache_line.h"
#include "machine/ipl.h"

static constexpr unsigned RADIX_TREE_MAX_HEIGHT = 64 / RADIX_TREE_BITS_PER_HEIGHT;
static constexpr unsigned RADIX_TREE_INVALID_HEIGHT = RADIX_TREE_MAX_HEIGHT + 1;

/* A node in the pool is all zero, and so is one that just left it. */
constinit pool_cache_of<radix_tree_node> *radix_tree_node_cache = nullptr;

template <class T = void>
static T *entry_ptr(void *entry)
{
    return reinterpret_cast<T *>(reinterpret_cast<std::uintptr_t>(entry) & ~RADIX_TREE_TAG_MASK);
}

static radix_tree_tagmask entry_tagmask(void *entry)
{
    return reinterpret_cast<std::uintptr_t>(entry) & RADIX_TREE_TAG_MASK;
}

static void *entry_compose(void *pointer, radix_tree_tagmask tags)
{
    return reinterpret_cast<void *>(reinterpret_cast<std::uintptr_t>(pointer) | tags);
}

/* There is an entry, and it carries one of the tags if any are asked for. */
static bool entry_match_p(void *entry, radix_tree_tagmask tagmask)
{
    KASSERT_TEXT(entry_ptr(entry) || !entry_tagmask(entry),
                 "entry_ptr(p) != NULL || entry_tagmask(p) == 0");
    return entry && (!tagmask || (entry_tagmask(entry) & tagmask));
}

/* The tags of every entry at once; 0 exactly when the node is empty. */
static std::uintptr_t radix_tree_sum_node(const radix_tree_node *n)
{
    std::uintptr_t sum = 0;
    for (void *entry : n->n_ptrs)
        sum |= reinterpret_cast<std::uintptr_t>(entry);
    return sum;
}

static int radix_tree_node_ctor(void *argument, void *item, unsigned)
{
    KASSERT_TEXT(!argument, "dummy == NULL");
    *static_cast<radix_tree_node *>(item) = {};
    return 0;
}

static radix_tree_node *alloc_node()
{
    radix_tree_node *n = pool_cache_get(radix_tree_node_cache, PR_NOWAIT);
    KASSERT_TEXT(!n || radix_tree_sum_node(n) == 0, "n == NULL || radix_tree_sum_node(n) == 0");
    return n;
}

static void free_node(radix_tree_node *n)
{
    KASSERT(radix_tree_sum_node(n) == 0);
    pool_cache_put(radix_tree_node_cache, n);
}

void radix_tree_init()
{
    radix_tree_node_cache = pool_cache_init<radix_tree_node>({.name = "radixnode",
                                                              .align = coherency_unit,
                                                              .flags = PR_LARGECACHE,
                                                              .ctor = radix_tree_node_ctor});
    KASSERT_TEXT(radix_tree_node_cache, "radix_tree_node_cache != NULL");
}

void radix_tree_await_memory()
{
    radix_tree_node *nodes[RADIX_TREE_MAX_HEIGHT]; /* as many as any insertion needs */

    for (radix_tree_node *&n : nodes)
        n = pool_cache_get(radix_tree_node_cache, PR_WAITOK);
    for (unsigned i = RADIX_TREE_MAX_HEIGHT; i-- > 0;)
        free_node(nodes[i]);
}

void radix_tree_init_tree(radix_tree *t)
{
    *t = {nullptr, 0};
}

void radix_tree_fini_tree(radix_tree *t)
{
    KASSERT(t->t_root == NULL);
    KASSERT(t->t_height == 0);
}

bool radix_tree_empty_tree_p(const radix_tree *t)
{
    return !t->t_root;
}

bool radix_tree_empty_tagged_tree_p(const radix_tree *t, radix_tree_tagmask tagmask)
{
    KASSERT(tagmask != 0);
    return !(entry_tagmask(t->t_root) & tagmask);
}

/* The slot that an index selects on a level, the lowest being 0. No 64-bit shift: it is slow. */
static unsigned digit(std::uint64_t index, unsigned level)
{
    constexpr unsigned half = RADIX_TREE_MAX_HEIGHT / 2;
    std::uint32_t word = level < half ? std::uint32_t(index) : std::uint32_t(index >> 32);
    return (word >> level % half * RADIX_TREE_BITS_PER_HEIGHT) % RADIX_TREE_PTR_PER_NODE;
}

/* The levels that a tree needs to hold the index. */
static unsigned height_for(std::uint64_t index)
{
    return index ? (63 - __builtin_clzll(index)) / RADIX_TREE_BITS_PER_HEIGHT + 1 : 0;
}

/* The entry that holds the index, or null where the way ends before. */
static void **find_slot(radix_tree *t, std::uint64_t index)
{
    if (height_for(index) > t->t_height)
        return nullptr;
    void **slot = &t->t_root;
    for (unsigned level = t->t_height; level-- > 0;) {
        auto *n = entry_ptr<radix_tree_node>(*slot);
        if (!n)
            return nullptr;
        slot = &n->n_ptrs[digit(index, level)];
    }
    return *slot ? slot : nullptr;
}

[[gnu::noinline]] static void *lookup_any(const radix_tree *t, std::uint64_t index)
{
    void **slot = find_slot(const_cast<radix_tree *>(t), index);
    return slot ? entry_ptr(*slot) : nullptr;
}

void *radix_tree_lookup_node(const radix_tree *t, std::uint64_t index)
{
    /* Page faults come here: indices of 32 bits and trees to match need only single words. */
    if (index >> 32 || t->t_height * RADIX_TREE_BITS_PER_HEIGHT >= 32)
        return lookup_any(t, index);
    return radix_tree_lookup_low(t, std::uint32_t(index));
}

void *radix_tree_replace_node(radix_tree *t, std::uint64_t index, void *p)
{
    KASSERT(p != NULL);
    KASSERT_TEXT(!entry_tagmask(p), "entry_tagmask(entry_compose(p, 0)) == 0");
    void **vpp = find_slot(t, index);
    KASSERT(vpp != NULL);
    void *oldp = *vpp;
    *vpp = entry_compose(p, entry_tagmask(oldp));
    return entry_ptr(oldp);
}

/*
 * The way from the root entry to an index: `p_refs[d]` is the entry at depth d. It ends at
 * depth `p_lastidx`: at the bottom, at the first entry without a match, or nowhere
 * (RADIX_TREE_INVALID_HEIGHT) for an index that the tree is too low for.
 */
struct radix_tree_path {
    void **p_refs[RADIX_TREE_MAX_HEIGHT + 1];
    unsigned p_lastidx;

    radix_tree_node *node_at(unsigned depth) const
    {
        return entry_ptr<radix_tree_node>(*p_refs[depth]);
    }
};

static void find_path(radix_tree *t, std::uint64_t index, radix_tree_tagmask tagmask,
                      radix_tree_path *path)
{
    if (height_for(index) > t->t_height) {
        path->p_lastidx = RADIX_TREE_INVALID_HEIGHT;
        return;
    }
    unsigned depth = 0;
    path->p_refs[0] = &t->t_root;
    while (depth < t->t_height && entry_match_p(*path->p_refs[depth], tagmask)) {
        radix_tree_node *n = path->node_at(depth);
        depth++;
        path->p_refs[depth] = &n->n_ptrs[digit(index, t->t_height - depth)];
    }
    path->p_lastidx = depth;
}

/* For an index that must hold an entry. */
static void find_entry_path(radix_tree *t, std::uint64_t index, radix_tree_path *path)
{
    find_path(t, index, 0, path);
    KASSERT_TEXT(path->p_lastidx == t->t_height && *path->p_refs[t->t_height], "*vpp != NULL");
}

/*
 * Free the empty nodes on a way that ends at an empty entry; the result is the depth of
 * the last entry that became or already was empty.
 */
static unsigned free_empty_nodes(radix_tree *t, const radix_tree_path *path)
{
    unsigned depth = path->p_lastidx;
    while (depth > 0) {
        radix_tree_node *n = path->node_at(depth - 1);
        if (radix_tree_sum_node(n) != 0)
            return depth;
        depth--;
        *path->p_refs[depth] = nullptr;
        free_node(n);
    }
    t->t_height = 0;
    return 0;
}

/* Tell the entries above the one at `depth` which tags are left below them. */
static void update_tags(const radix_tree_path *path, unsigned depth)
{
    for (; depth > 0; depth--) {
        radix_tree_node *n = path->node_at(depth - 1);
        void *entry = entry_compose(n, radix_tree_sum_node(n) & RADIX_TREE_TAG_MASK);
        if (*path->p_refs[depth - 1] == entry)
            return;
        *path->p_refs[depth - 1] = entry;
    }
}

/* Put levels on top of the tree. */
static int radix_tree_grow(radix_tree *t, unsigned height)
{
    if (!t->t_root) {
        t->t_height = height;
        return 0;
    }
    unsigned old_height = t->t_height;
    for (; t->t_height < height; t->t_height++) {
        radix_tree_node *n = alloc_node();
        if (!n)
            break;
        n->n_ptrs[0] = t->t_root;
        t->t_root = entry_compose(n, entry_tagmask(t->t_root));
    }
    if (t->t_height == height)
        return 0;

    for (; t->t_height > old_height; t->t_height--) {
        auto *n = entry_ptr<radix_tree_node>(t->t_root);
        t->t_root = n->n_ptrs[0];
        n->n_ptrs[0] = nullptr;
        free_node(n);
    }
    return ENOMEM;
}

int radix_tree_insert_node(radix_tree *t, std::uint64_t index, void *p)
{
    KASSERT(p != NULL);
    KASSERT_TEXT(!entry_tagmask(p), "entry_tagmask(entry_compose(p, 0)) == 0");

    if (unsigned height = height_for(index); height > t->t_height) {
        if (int error = radix_tree_grow(t, height))
            return error;
    }

    void **vpp = &t->t_root;
    for (unsigned level = t->t_height; level-- > 0;) {
        if (!*vpp) {
            *vpp = alloc_node();
            if (!*vpp) {
                radix_tree_path path;
                find_path(t, index, 0, &path);
                free_empty_nodes(t, &path);
                return ENOMEM;
            }
        }
        vpp = &entry_ptr<radix_tree_node>(*vpp)->n_ptrs[digit(index, level)];
    }
    KASSERT(*vpp == NULL);
    *vpp = p;
    return 0;
}

void *radix_tree_remove_node(radix_tree *t, std::uint64_t index)
{
    radix_tree_path path;
    find_path(t, index, 0, &path);
    KASSERT_TEXT(path.p_lastidx == t->t_height, "vpp != NULL");
    void *oldp = *path.p_refs[path.p_lastidx];
    KASSERT(oldp != NULL);
    *path.p_refs[path.p_lastidx] = nullptr;

    update_tags(&path, free_empty_nodes(t, &path));
    return entry_ptr(oldp);
}

radix_tree_tagmask radix_tree_get_tag(const radix_tree *t, std::uint64_t index,
                                      radix_tree_tagmask tagmask)
{
    if (height_for(index) > t->t_height)
        return 0;
    void *entry = t->t_root;
    for (unsigned level = t->t_height; level-- > 0;) {
        if (!entry_match_p(entry, tagmask))
            return 0;
        entry = entry_ptr<radix_tree_node>(entry)->n_ptrs[digit(index, level)];
    }
    KASSERT_TEXT(entry, "*vpp != NULL");
    return entry_tagmask(entry) & tagmask;
}

void radix_tree_set_tag(radix_tree *t, std::uint64_t index, radix_tree_tagmask tagmask)
{
    KASSERT(tagmask != 0);
    radix_tree_path path;
    find_entry_path(t, index, &path);

    for (unsigned depth = t->t_height + 1; depth-- > 0;) {
        void **entry = path.p_refs[depth];
        if ((entry_tagmask(*entry) & tagmask) == tagmask)
            break; /* and so does everything above */
        *entry = entry_compose(*entry, tagmask);
    }
}

void radix_tree_clear_tag(radix_tree *t, std::uint64_t index, radix_tree_tagmask tagmask)
{
    KASSERT(tagmask != 0);
    radix_tree_path path;
    find_entry_path(t, index, &path);

    void **entry = path.p_refs[t->t_height];
    *entry = entry_compose(entry_ptr(*entry), entry_tagmask(*entry) & ~tagmask);
    update_tags(&path, t->t_height);
}

/* All scans, in steps of 1 or -1. */
static unsigned gang_lookup(const radix_tree *t, std::uint64_t index, void **results,
                            unsigned maxresults, bool dense, radix_tree_tagmask tagmask, int step)
{
    KASSERT(maxresults > 0);
    unsigned found = 0;
    radix_tree_path path;
    find_path(const_cast<radix_tree *>(t), index, tagmask, &path);
    unsigned depth = path.p_lastidx;

    if (depth == RADIX_TREE_INVALID_HEIGHT) {
        if (step > 0 || dense)
            return 0;
        depth = 0; /* everything lies below the index: start with the last */
        path.p_refs[0] = const_cast<void **>(&t->t_root);
    }
    for (;;) {
        /* Down along the near edge, as far as there is a match. */
        while (depth < t->t_height && entry_match_p(*path.p_refs[depth], tagmask)) {
            radix_tree_node *n = path.node_at(depth);
            path.p_refs[++depth] = &n->n_ptrs[step > 0 ? 0 : RADIX_TREE_PTR_PER_NODE - 1];
        }
        if (void *entry = *path.p_refs[depth]; entry_match_p(entry, tagmask)) {
            KASSERT_TEXT(depth == t->t_height, "lastidx == t->t_height");
            results[found++] = entry_ptr(entry);
            if (found == maxresults)
                return found;
        } else if (dense) {
            return found;
        }

        /* On to the next match: beside this entry, or beside one above it. */
        for (;; depth--) {
            if (depth == 0)
                return found;
            radix_tree_node *n = path.node_at(depth - 1);
            unsigned i = path.p_refs[depth] - n->n_ptrs + step;
            while (i < RADIX_TREE_PTR_PER_NODE && !entry_match_p(n->n_ptrs[i], tagmask)) {
                if (dense)
                    return found;
                i += step;
            }
            if (i < RADIX_TREE_PTR_PER_NODE) {
                path.p_refs[depth] = &n->n_ptrs[i];
                break;
            }
        }
    }
}

unsigned radix_tree_gang_lookup_node(const radix_tree *t, std::uint64_t index, void **results,
                                     unsigned maxresults, bool dense)
{
    return gang_lookup(t, index, results, maxresults, dense, 0, 1);
}

unsigned radix_tree_gang_lookup_node_reverse(const radix_tree *t, std::uint64_t index,
                                             void **results, unsigned maxresults, bool dense)
{
    return gang_lookup(t, index, results, maxresults, dense, 0, -1);
}

unsigned radix_tree_gang_lookup_tagged_node(const radix_tree *t, std::uint64_t index,
                                            void **results, unsigned maxresults, bool dense,
                                            radix_tree_tagmask tagmask)
{
    KASSERT(tagmask != 0);
    return gang_lookup(t, index, results, maxresults, dense, tagmask, 1);
}

unsigned radix_tree_gang_lookup_tagged_node_reverse(const radix_tree *t, std::uint64_t index,
                                                    void **results, unsigned maxresults, bool dense,
                                                    radix_tree_tagmask tagmask)
{
    KASSERT(tagmask != 0);
    return gang_lookup(t, index, results, maxresults, dense, tagmask, -1);
}
