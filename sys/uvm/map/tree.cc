/*
 * The entries of a map: their records, their order and the free space between them.
 *
 * Every entry knows the gap behind it, and the largest gap of the subtree below it, so that
 * free space is found without a look at each entry.
 */
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "uvm/amap/amap.h"
#include "uvm/map/impl.h"
#include <utility>

static constinit pool_cache_of<vm_map_entry> *uvm_map_entry_cache = nullptr;
constinit pool_cache_of<vmspace> *uvm_vmspace_cache = nullptr;

void uvm_map_init() {}

void uvm_map_init_caches()
{
    uvm_map_entry_cache = pool_cache_init<vm_map_entry>(
        {.name = "vmmpepl", .align = coherency_unit, .flags = PR_LARGECACHE});
    uvm_vmspace_cache = pool_cache_init<vmspace>({.name = "vmsppl"});
}

vm_map_entry *uvm_mapent_alloc(int flags)
{
    vm_map_entry *entry = pool_cache_get(
        uvm_map_entry_cache, flags & UVM_FLAG_NOWAIT ? unsigned{PR_NOWAIT} : unsigned{PR_WAITOK});
    if (entry)
        entry->flags = 0;
    return entry;
}

vm_map_entry *uvm_mapent_copy(const vm_map_entry *entry)
{
    vm_map_entry *copy = uvm_mapent_alloc(0);
    *copy = *entry;
    copy->flags = 0;
    return copy;
}

void uvm_mapent_free(vm_map_entry *entry)
{
    pool_cache_put(uvm_map_entry_cache, entry);
}

static rb_node *parent_of(const rb_node *node)
{
    return reinterpret_cast<rb_node *>(node->rb_info & ~std::uintptr_t{RB_FLAG_MASK});
}

static rb_node *above_root(vm_map *map)
{
    return reinterpret_cast<rb_node *>(&map->tree);
}

static vsize_t gap_behind(const vm_map_entry *entry)
{
    return entry->next->start - entry->end;
}

/* Whether it has changed. */
static bool refresh_gap(rb_node *node)
{
    vm_map_entry *entry = entry_of(node);
    vsize_t most = entry->gap;
    for (const rb_node *child : node->rb_nodes)
        if (child && entry_of(child)->maxgap > most)
            most = entry_of(child)->maxgap;
    return std::exchange(entry->maxgap, most) != most;
}

/*
 * Put `maxgap` right from a node up to the root. What balancing the tree has moved is on that
 * way, or a child of what is.
 */
static void fix_up(vm_map *map, rb_node *node)
{
    for (const rb_node *below = nullptr; node != above_root(map); node = parent_of(node)) {
        for (rb_node *child : node->rb_nodes)
            if (child && child != below)
                refresh_gap(child);
        refresh_gap(node);
        below = node;
    }
}

void uvm_map_gap_changed(vm_map *map, vm_map_entry *entry)
{
    if (entry == &map->header)
        return;
    entry->gap = gap_behind(entry);
    for (rb_node *node = &entry->rb_node_; node != above_root(map) && refresh_gap(node);)
        node = parent_of(node);
}

void uvm_map_entry_link(vm_map *map, vm_map_entry *after, vm_map_entry *entry)
{
    KASSERT_TEXT(after->end <= entry->start,
                 "eparent->start < ekey->start || eparent->start >= ekey->end");
    KASSERT_TEXT(entry->end <= after->next->start,
                 "ekey->start < eparent->start || ekey->start >= eparent->end");
    map->nentries++;
    entry->prev = after;
    entry->next = after->next;
    entry->next->prev = entry;
    after->next = entry;

    entry->gap = entry->maxgap = gap_behind(entry);
    if (after != &map->header)
        after->gap = gap_behind(after);

    /* One of two neighbours is below the other, and has a place free on that side. */
    if (after != &map->header && !after->rb_node_.rb_nodes[RB_DIR_RIGHT])
        rb_link(&map->tree, &after->rb_node_, RB_DIR_RIGHT, &entry->rb_node_);
    else
        rb_link(&map->tree, entry->next == &map->header ? above_root(map) : &entry->next->rb_node_,
                RB_DIR_LEFT, &entry->rb_node_);
    fix_up(map, &entry->rb_node_); /* the entry before it is on that way, too */
}

void uvm_map_entry_unlink(vm_map *map, vm_map_entry *entry)
{
    map->nentries--;
    entry->next->prev = entry->prev;
    entry->prev->next = entry->next;
    uvm_map_gap_changed(map, entry->prev);
    fix_up(map, rb_unlink(&map->tree, &entry->rb_node_));
}

/*
 * The first entry of a subtree, seen from the side we come from, with a gap that is known to be
 * there.
 */
static vm_map_entry *nearest_gap(rb_node *node, unsigned direction, vsize_t length)
{
    for (;;) {
        rb_node *nearer = node->rb_nodes[direction ^ RB_DIR_OTHER];
        if (nearer && entry_of(nearer)->maxgap >= length)
            node = nearer;
        else if (entry_of(node)->gap >= length)
            return entry_of(node);
        else
            node = node->rb_nodes[direction];
    }
}

vm_map_entry *uvm_map_next_gap(const vm_map *map, const vm_map_entry *entry, unsigned direction,
                               vsize_t length)
{
    const auto *top = reinterpret_cast<const rb_node *>(&map->tree);

    if (entry == &map->header) {
        rb_node *root = map->tree.rbt_root;
        return root && entry_of(root)->maxgap >= length ? nearest_gap(root, direction, length)
                                                        : nullptr;
    }
    const rb_node *node = &entry->rb_node_;
    for (;;) {
        rb_node *further = node->rb_nodes[direction];
        if (further && entry_of(further)->maxgap >= length)
            return nearest_gap(further, direction, length);

        /* Up, until there is somebody on that side. */
        unsigned position;
        do {
            position = (node->rb_info & RB_FLAG_POSITION) != 0;
            node = parent_of(node);
            if (node == top)
                return nullptr;
        } while (position == direction);
        if (entry_of(node)->gap >= length)
            return entry_of(node);
    }
}

bool uvm_map_lookup_entry(vm_map *map, vaddr_t address, vm_map_entry **result)
{
    vm_map_entry *entry = map->hint;

    if (entry != &map->header && address >= entry->start && address < entry->end) {
        *result = entry;
        return true;
    }

    vm_map_entry *before = &map->header;
    for (rb_node *node = map->tree.rbt_root; node;) {
        entry = entry_of(node);
        if (address < entry->start) {
            node = node->rb_nodes[RB_DIR_LEFT];
        } else if (address < entry->end) {
            *result = map->hint = entry;
            return true;
        } else {
            before = entry;
            node = node->rb_nodes[RB_DIR_RIGHT];
        }
    }
    *result = map->hint = before;
    return false;
}

/* Divide an entry at an address. Both parts come as the whole entry, one as a copy of it. */
static void split_entry(vm_map_entry *lower, vm_map_entry *upper, vaddr_t at)
{
    KASSERT_TEXT(lower->start < at, "entry1->start < splitat");
    KASSERT_TEXT(at < lower->end, "splitat < entry1->end");
    const vsize_t size = at - lower->start;

    lower->end = upper->start = at;
    if (lower->aref.ar_amap)
        amap_splitref(&lower->aref, &upper->aref, size);
    if (lower->entry_type & UVM_ET_SUBMAP) {
        uvm_map_reference(lower->object.submap);
    } else if (lower->entry_type & UVM_ET_OBJECT) {
        uvm_object *object = lower->object.uvm_obj;
        upper->offset += size;
        if (object->pgops && object->pgops->pgo_reference)
            object->pgops->pgo_reference(object);
    }
}

void uvm_map_clip_start(vm_map *map, vm_map_entry *entry, vaddr_t at)
{
    vm_map_entry *lower = uvm_mapent_copy(entry);
    split_entry(lower, entry, at);
    uvm_map_entry_link(map, entry->prev, lower);
}

void uvm_map_clip_end(vm_map *map, vm_map_entry *entry, vaddr_t at)
{
    vm_map_entry *upper = uvm_mapent_copy(entry);
    split_entry(entry, upper, at);
    uvm_map_entry_link(map, entry, upper);
}

void uvm_mapent_append(vm_map *map, vm_map_entry *entry)
{
    uvm_map_entry_link(map, map->header.prev, entry);
}
