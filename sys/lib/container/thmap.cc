/*
 * Maps keys to values in a trie whose readers take no lock. A hash of the key picks one of 64 root
 * slots, then 4 bits at a time pick a slot in each node, until a slot is empty or holds a leaf.
 * Writers lock the node at that edge; an insert adds nodes downwards when keys collide, and a
 * delete takes out empty nodes upwards. What a reader might still hold goes on gc_list. To free
 * it, the owner calls thmap_stage_gc(), waits until earlier readers are done, and then calls
 * thmap_gc().
 */
#include "lib/container/thmap.h"

#include "crypto/blake2/blake2s.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/entropy/cprng.h"
#include "lib/libkern/string.h"
#include "libc/hash/murmurhash.h"
#include "machine/atomic.h"

/* An offset from the base; bit 0 tells a leaf from a node. */
using thmap_ptr = std::uintptr_t;

static constexpr thmap_ptr THMAP_NULL = 0;
static constexpr thmap_ptr THMAP_LEAF_BIT = 1;

static constexpr unsigned ROOT_SIZE = 64;
static constexpr unsigned LEVEL_BITS = 4;
static constexpr unsigned LEVEL_SIZE = 1 << LEVEL_BITS;

// Lock, deleted mark and count share one word, so whoever gets the lock learns at once whether the
// node is gone, and can change the count by adding or subtracting one.
enum : unsigned {
    NODE_LOCKED = 1u << 31,
    NODE_DELETED = 1u << 30,
    NODE_COUNT = NODE_DELETED - 1, /* slots in use */
};

struct thmap_inode {
    volatile unsigned state;
    thmap_ptr parent; /* THMAP_NULL: the root array */
    volatile thmap_ptr slots[LEVEL_SIZE];
};

struct thmap_leaf {
    thmap_ptr key;
    std::size_t len;
    void *val;
};

/* Before every block that the map allocates. */
struct thmap_gc_header {
    std::size_t len; /* without the header */
    thmap_gc_header *next;
};

struct thmap {
    std::uintptr_t baseptr;
    volatile thmap_ptr *root;
    unsigned flags;
    const thmap_ops *ops;
    void *volatile gc_list;
    std::uint8_t seed[16];

    template <class T>
    T *at(thmap_ptr offset) const
    {
        return reinterpret_cast<T *>(baseptr + (offset & ~THMAP_LEAF_BIT));
    }
    /* A key of the caller's own lies anywhere, so its lowest bit counts. */
    const void *key_of(const thmap_leaf *leaf) const
    {
        return reinterpret_cast<const void *>(baseptr + leaf->key);
    }
    thmap_ptr offset_of(const void *p) const { return reinterpret_cast<thmap_ptr>(p) - baseptr; }
};

static std::uintptr_t alloc_wrapper(std::size_t length)
{
    return reinterpret_cast<std::uintptr_t>(kmem_intr_alloc(length, KM_NOSLEEP));
}

static void free_wrapper(std::uintptr_t address, std::size_t length)
{
    kmem_intr_free(reinterpret_cast<void *>(address), length);
}

static constexpr thmap_ops thmap_default_ops = {alloc_wrapper, free_wrapper};

/* Zeroed. */
static thmap_ptr gc_alloc(const thmap *map, std::size_t length)
{
    std::uintptr_t offset = map->ops->alloc(length + sizeof(thmap_gc_header));
    if (!offset)
        return THMAP_NULL;
    auto *header = map->at<thmap_gc_header>(offset);
    *header = {length, nullptr};
    // Zero is a valid start for a node: state 0, no parent and 16 empty slots.
    memset(header + 1, 0, length);
    return offset + sizeof(thmap_gc_header);
}

static thmap_gc_header *gc_header_of(const thmap *map, thmap_ptr offset, std::size_t length)
{
    auto *header = map->at<thmap_gc_header>(offset) - 1;
    KASSERTMSG_TEXT(header->len == length, "gc->len == len",
                    "thmap %p ops %p addr %p len %zu gc %p len %zu", (const void *)map,
                    (const void *)map->ops, map->at<void>(offset), length, (void *)header,
                    header->len);
    return header;
}

static void gc_free_block(const thmap *map, thmap_gc_header *header)
{
    map->ops->free(map->offset_of(header), header->len + sizeof(*header));
}

/* At once: for what no reader ever saw. */
static void gc_free(const thmap *map, thmap_ptr offset, std::size_t length)
{
    gc_free_block(map, gc_header_of(map, offset, length));
}

static void stage_mem_gc(thmap *map, thmap_ptr offset, std::size_t length)
{
    thmap_gc_header *header = gc_header_of(map, offset, length);
    void *head = map->gc_list;
    for (;;) {
        // The link lies in the header, so a reader still in the block sees no change. It is set
        // again for each try, and must be visible before the swap makes the block reachable.
        header->next = static_cast<thmap_gc_header *>(head);
        membar_release();
        void *seen = atomic_cas_ptr(&map->gc_list, head, header);
        if (seen == head)
            return;
        head = seen;
    }
}

void *thmap_stage_gc(thmap *map)
{
    // Takes the whole list at once; blocks staged later wait for the next call. Readers that were
    // under way may still be in these blocks, so they must be done before thmap_gc() gets the
    // result.
    return atomic_swap_ptr(&map->gc_list, nullptr);
}

void thmap_gc(thmap *map, void *staged)
{
    for (auto *header = static_cast<thmap_gc_header *>(staged); header;) {
        thmap_gc_header *next = header->next;
        gc_free_block(map, header);
        header = next;
    }
}

thmap *thmap_create(std::uintptr_t base, const thmap_ops *ops, unsigned flags)
{
    // With an odd base, the offset of an aligned block would be odd too, and a node would look
    // like a leaf.
    if (base % 4 != 0)
        return nullptr;
    auto *map = kmem_new<thmap>();
    map->baseptr = base;
    map->ops = ops ? ops : &thmap_default_ops;
    map->flags = flags;
    if (!(flags & THMAP_SETROOT)) {
        thmap_ptr root = gc_alloc(map, ROOT_SIZE * sizeof(thmap_ptr));
        if (!root) {
            kmem_delete(map);
            return nullptr;
        }
        map->root = map->at<volatile thmap_ptr>(root);
    }
    cprng_strong(kern_cprng, map->seed, sizeof(map->seed), 0);
    return map;
}

int thmap_setroot(thmap *map, std::uintptr_t root)
{
    if (map->root)
        return -1;
    map->root = map->at<volatile thmap_ptr>(root);
    return 0;
}

std::uintptr_t thmap_getroot(const thmap *map)
{
    return map->offset_of(const_cast<thmap_ptr *>(map->root));
}

void thmap_destroy(thmap *map)
{
    // Frees the staged blocks and the root array but does not walk the trie, so the keys must have
    // been deleted before. A root that came through thmap_setroot() stays with the caller.
    thmap_gc(map, thmap_stage_gc(map));
    if (!(map->flags & THMAP_SETROOT))
        gc_free(map, thmap_getroot(map), ROOT_SIZE * sizeof(thmap_ptr));
    kmem_delete(map);
}

/*
 * The hash of a key is an endless row of 32-bit blocks: the first one cheap, the others
 * keyed, so that nobody can choose keys that never part.
 */
[[gnu::noinline]] static std::uint32_t hash_block(const thmap *map, const void *key,
                                                  std::size_t length, unsigned block)
{
    if (block == 0)
        return murmurhash2(key, length, 0);

    struct blake2s state;
    // The block's number goes in ahead of the key, so that the blocks of one key come from
    // different input.
    std::uint32_t number = block, hash;
    blake2s_init(&state, sizeof(hash), map->seed, sizeof(map->seed));
    blake2s_update(&state, &number, sizeof(number));
    blake2s_update(&state, key, length);
    blake2s_final(&state, &hash);
    return hash;
}

/* A key's way through the levels of the trie. */
struct thmap_query {
    const thmap *map;
    const void *key;
    std::size_t length;
    unsigned root_slot;
    unsigned level = 0;
    unsigned block = 0; /* the one in `hash` */
    std::uint32_t hash;

    thmap_query(const thmap *m, const void *k, std::size_t len)
        : map(m), key(k), length(len), hash(murmurhash2(k, len, 0))
    {
        // The length is mixed in: with 41 in the top six bits of the hash and a key of 5 bytes,
        // the slot is 41 ^ 5 = 44.
        root_slot = ((hash >> 26) ^ len) % ROOT_SIZE;
    }

    unsigned slot()
    {
        constexpr unsigned levels = 32 / LEVEL_BITS; /* that a block lasts for */
        // A block lasts for 8 levels of 4 bits, so level 9 takes bits 4 to 7 of block 1. Testing
        // for a different block, not a later one, also brings an earlier block back when the level
        // goes down, in thmap_collapse() or for a new search.
        if (level / levels != block) {
            block = level / levels;
            hash = hash_block(map, key, length, block);
        }
        return (hash >> level % levels * LEVEL_BITS) % LEVEL_SIZE;
    }
};

static thmap_query leaf_query(const thmap *map, const thmap_leaf *leaf, unsigned level)
{
    thmap_query query(map, map->key_of(leaf), leaf->len);
    query.level = level;
    return query;
}

static bool is_node(thmap_ptr entry)
{
    return entry != THMAP_NULL && !(entry & THMAP_LEAF_BIT);
}

static bool node_locked_p(const thmap_inode *node)
{
    return node->state & NODE_LOCKED;
}

static void lock_node(thmap_inode *node)
{
    constexpr unsigned longest = 128;
    for (unsigned backoff = 4;;) {
        // Waiting only reads the word, and the pause doubles from 4 to 128 rounds. A failed swap
        // goes back to the short pause, as the lock was just seen free.
        unsigned state = node->state;
        if (state & NODE_LOCKED) {
            for (unsigned i = 0; i < backoff; i++)
                asm volatile("nop");
            if (backoff < longest)
                backoff *= 2;
            continue;
        }
        if (atomic_cas_uint(&node->state, state, state | NODE_LOCKED) == state) {
            membar_acquire();
            return;
        }
        backoff = 4;
    }
}

static void unlock_node(thmap_inode *node)
{
    KASSERT(node_locked_p(node));
    membar_release();
    // A plain store will do: while the lock bit is set, other threads do not try the swap in
    // lock_node(), and nothing else of theirs changes the word.
    node->state = node->state & ~NODE_LOCKED;
}

/* Locked when it has a parent; without one nobody else can see it yet. */
static thmap_inode *node_create(const thmap *map, const thmap_inode *parent)
{
    thmap_ptr offset = gc_alloc(map, sizeof(thmap_inode));
    if (!offset)
        return nullptr;
    auto *node = map->at<thmap_inode>(offset);
    if (parent) {
        node->state = NODE_LOCKED;
        node->parent = map->offset_of(parent);
    }
    return node;
}

static void node_insert(thmap_inode *node, unsigned slot, thmap_ptr child)
{
    KASSERT(node_locked_p(node) || node->parent == THMAP_NULL);
    KASSERT((node->state & NODE_DELETED) == 0);
    KASSERT(node->slots[slot] == THMAP_NULL);
    KASSERT((node->state & NODE_COUNT) < LEVEL_SIZE);
    node->slots[slot] = child;
    node->state = node->state + 1;
}

static void node_remove(thmap_inode *node, unsigned slot)
{
    KASSERT(node_locked_p(node));
    KASSERT((node->state & NODE_DELETED) == 0);
    KASSERT(node->slots[slot] != THMAP_NULL);
    KASSERT((node->state & NODE_COUNT) > 0);
    KASSERT((node->state & NODE_COUNT) <= LEVEL_SIZE);
    node->slots[slot] = THMAP_NULL;
    node->state = node->state - 1;
}

/*
 * The deepest node on the key's way, the slot there and the leaf or nothing that was found in
 * it. Without the node's lock the slot must not be read again: another key may just be
 * pushing the leaf down a level, where it is as valid as before.
 */
struct thmap_edge {
    thmap_inode *node;
    unsigned slot;
    thmap_ptr entry;
};

[[gnu::always_inline]] static inline thmap_edge find_edge_node(const thmap *map, thmap_query *query)
{
    KASSERT(query->level == 0);
    thmap_edge edge = {nullptr, 0, map->root[query->root_slot]};
    if (edge.entry == THMAP_NULL)
        return edge;
    for (;; query->level++) {
        edge.node = map->at<thmap_inode>(edge.entry);
        edge.slot = query->slot();
        edge.entry = edge.node->slots[edge.slot];
        if (!is_node(edge.entry))
            break;
    }
    // A null node stands for an empty root slot as well as for a deleted node. A node is marked
    // deleted only when none of its slots is in use, so thmap_get() and thmap_del() may take it
    // for a missing key, while thmap_put() starts over at the root.
    if (edge.node->state & NODE_DELETED)
        edge.node = nullptr;
    return edge;
}

static thmap_inode *find_edge_node_locked(const thmap *map, thmap_query *query, unsigned *slot)
{
    for (;;) {
        thmap_edge edge = find_edge_node(map, query);
        thmap_inode *node = edge.node;
        *slot = edge.slot;
        if (!node) {
            query->level = 0;
            return nullptr;
        }
        lock_node(node);
        if (!(node->state & NODE_DELETED) && !is_node(node->slots[*slot]))
            return node;

        /* The node went, or a child came between, before we had the lock. */
        bool deleted = node->state & NODE_DELETED;
        unlock_node(node);
        query->level = 0;
        if (deleted)
            return nullptr;
    }
}

/* The leaf behind an entry if it has the key. */
static thmap_leaf *matching_leaf(const thmap *map, thmap_ptr entry, const void *key,
                                 std::size_t length)
{
    if (entry == THMAP_NULL || is_node(entry))
        return nullptr;
    auto *leaf = map->at<thmap_leaf>(entry);
    // The lengths are compared first, so memcmp() does not read past the end of a shorter key.
    return leaf->len == length && memcmp(map->key_of(leaf), key, length) == 0 ? leaf : nullptr;
}

void *thmap_get(thmap *map, const void *key, std::size_t length)
{
    thmap_query query(map, key, length);
    thmap_edge edge = find_edge_node(map, &query);
    if (!edge.node)
        return nullptr;
    thmap_leaf *leaf = matching_leaf(map, edge.entry, key, length);
    // A null value that was stored looks the same as a missing key.
    return leaf ? leaf->val : nullptr;
}

static void leaf_free(const thmap *map, thmap_leaf *leaf)
{
    // Frees at once, which is right only for a leaf that never got into the trie; thmap_del()
    // stages its leaf instead.
    if (!(map->flags & THMAP_NOCOPY))
        gc_free(map, leaf->key, leaf->len);
    gc_free(map, map->offset_of(leaf), sizeof(thmap_leaf));
}

static thmap_leaf *leaf_create(const thmap *map, const void *key, std::size_t length, void *value)
{
    thmap_ptr offset = gc_alloc(map, sizeof(thmap_leaf));
    if (!offset)
        return nullptr;
    auto *leaf = map->at<thmap_leaf>(offset);
    if (map->flags & THMAP_NOCOPY) {
        leaf->key = reinterpret_cast<thmap_ptr>(key);
    } else {
        leaf->key = gc_alloc(map, length);
        if (!leaf->key) {
            gc_free(map, offset, sizeof(thmap_leaf));
            return nullptr;
        }
        memcpy(map->at<void>(leaf->key), key, length);
    }
    leaf->len = length;
    leaf->val = value;
    return leaf;
}

enum class root_result { inserted, taken, no_memory };

/* Hang a first node below an empty slot of the root array. */
static root_result root_try_put(thmap *map, thmap_query *query, thmap_ptr leaf)
{
    volatile thmap_ptr *place = &map->root[query->root_slot];
    if (*place != THMAP_NULL)
        return root_result::taken;

    thmap_inode *node = node_create(map, nullptr);
    if (!node)
        return root_result::no_memory;
    node_insert(node, query->slot(), leaf);
    membar_release();
    thmap_ptr offset = map->offset_of(node);
    // Two writers may both have found the slot empty, and the swap lets one of them win. Nobody
    // saw the loser's node, so it is freed at once, while the leaf is kept for the next try.
    if (atomic_cas_ptr(place, nullptr, reinterpret_cast<void *>(offset)) == nullptr)
        return root_result::inserted;
    gc_free(map, offset, sizeof(thmap_inode));
    return root_result::taken;
}

/*
 * Two keys met in one slot: push the one that is there down, level by level, until they
 * part. The node is locked, and so is the one that comes back; false without memory.
 */
static bool thmap_split_leaf(thmap *map, thmap_query *query, thmap_inode **nodep, unsigned slot,
                             thmap_ptr new_leaf)
{
    thmap_inode *node = *nodep;
    thmap_ptr other = node->slots[slot];
    thmap_query other_query = leaf_query(map, map->at<thmap_leaf>(other), query->level);

    for (;;) {
        thmap_inode *child = node_create(map, node);
        // On failure the node of this round is still locked and the old leaf still hangs in it, so
        // the trie stays valid. Children from earlier rounds remain, as a chain down to that leaf.
        if (!child)
            return false;
        // Both keys go down in step. If their slots at the next level are 2 and 9, the old leaf
        // goes to slot 2 of the child and the new one to slot 9. If both are 2, the child gets the
        // old leaf alone, and the next round puts a further child in its place.
        query->level = ++other_query.level;
        unsigned other_slot = other_query.slot();
        node_insert(child, other_slot, other);
        membar_release();
        // The child takes the place of the leaf, so the node's count stays the same. It is locked
        // already, so a writer that comes this way waits at the child once the node above is let
        // go.
        node->slots[slot] = map->offset_of(child); /* readers see it from here on */
        unlock_node(node);

        KASSERT(node_locked_p(child));
        *nodep = node = child;
        slot = query->slot();
        if (slot != other_slot) {
            node_insert(node, slot, new_leaf);
            return true;
        }
    }
}

void *thmap_put(thmap *map, const void *key, std::size_t length, void *value)
{
    // The leaf is made before a node is locked. The result is `value` if it went in, the value
    // already there if the key exists, and null when memory runs out.
    thmap_leaf *leaf = leaf_create(map, key, length, value);
    if (!leaf)
        return nullptr;
    thmap_ptr entry = map->offset_of(leaf) | THMAP_LEAF_BIT;
    thmap_query query(map, key, length);

    thmap_inode *node;
    unsigned slot;
    // A round fails when the root slot was taken at first, but the search then found it empty or
    // met a deleted node. The next round may hang a node of its own into the root slot.
    do {
        switch (root_try_put(map, &query, entry)) {
        case root_result::inserted:
            return value;
        case root_result::no_memory:
            leaf_free(map, leaf);
            return nullptr;
        case root_result::taken:
            break;
        }
        membar_release();
        node = find_edge_node_locked(map, &query, &slot);
    } while (!node);

    thmap_ptr present = node->slots[slot];
    if (present == THMAP_NULL) {
        node_insert(node, slot, entry);
    } else if (thmap_leaf *same = matching_leaf(map, present, key, length)) {
        value = same->val;
        leaf_free(map, leaf);
    } else if (!thmap_split_leaf(map, &query, &node, slot, entry)) {
        value = nullptr;
        leaf_free(map, leaf);
    }
    unlock_node(node);
    return value;
}

/* Take out nodes that became empty, upwards; the last one looked at is still locked. */
static thmap_inode *thmap_collapse(thmap *map, thmap_query *query, thmap_inode *node)
{
    while (query->level != 0 && (node->state & NODE_COUNT) == 0) {
        KASSERT(node->state == NODE_LOCKED);
        auto *parent = map->at<thmap_inode>(node->parent);
        thmap_ptr offset = map->offset_of(node);
        query->level--;
        unsigned slot = query->slot();

        // Locks are taken from child to parent here. That cannot deadlock with a split, which
        // holds the parent but creates its child locked and so does not wait for it.
        lock_node(parent);
        KASSERT_TEXT((parent->state & NODE_DELETED) == 0,
                     "(atomic_load_relaxed(&parent->state) & NODE_DELETED) == 0");
        // Marked before it is unlocked, so a writer that waited for this node sees the mark as
        // soon as it gets the lock, and leaves the node alone.
        node->state = node->state | NODE_DELETED;
        unlock_node(node);
        KASSERT(parent->slots[slot] == offset);
        node_remove(parent, slot);
        stage_mem_gc(map, offset, sizeof(thmap_inode));
        node = parent;
    }
    return node;
}

void *thmap_del(thmap *map, const void *key, std::size_t length)
{
    thmap_query query(map, key, length);
    unsigned slot;
    thmap_inode *node = find_edge_node_locked(map, &query, &slot);
    if (!node)
        return nullptr;
    thmap_leaf *leaf = matching_leaf(map, node->slots[slot], key, length);
    if (!leaf) {
        unlock_node(node);
        return nullptr;
    }

    node_remove(node, slot);
    node = thmap_collapse(map, &query, node);
    if ((node->state & NODE_COUNT) == 0) {
        KASSERT(query.level == 0 && node->parent == THMAP_NULL);
        thmap_ptr nptr = map->offset_of(node);
        KASSERT_TEXT(map->root[query.root_slot] == nptr, "THMAP_GETOFF(thmap, parent) == nptr");
        node->state = node->state | NODE_DELETED;
        // A plain store is enough, as root_try_put() swaps only into an empty slot. Until this
        // store a put finds the slot taken, is turned away by the mark on the node and tries
        // again.
        map->root[query.root_slot] = THMAP_NULL;
        stage_mem_gc(map, nptr, sizeof(thmap_inode));
    }
    unlock_node(node);

    // The value is read before the leaf is staged, since from then on another thread may collect
    // the leaf and free it.
    void *value = leaf->val;
    if (!(map->flags & THMAP_NOCOPY))
        stage_mem_gc(map, leaf->key, leaf->len);
    stage_mem_gc(map, map->offset_of(leaf), sizeof(thmap_leaf));
    return value;
}
