/* Maps for the debugger, and the checks that a damaged one does not pass. */
#include "kern/base/printf.h"
#include "uvm/map/impl.h"
#include "uvm/pmap/pmap.h"

static char yes(bool b)
{
    return b ? 'T' : 'F';
}

void uvm_map_printit(vm_map *map, bool full, void (*pr)(const char *, ...)) SYSTEM_STANDS_STILL
{
    pr("MAP %p: [%#lx->%#lx]\n", (void *)map, long(vm_map_min(map)), long(vm_map_max(map)));
    pr("\t#ent=%d, sz=%d, ref=%d, version=%d, flags=%#x\n", map->nentries, int(map->size),
       map->ref_count, map->version, map->flags);
    pr("\tpmap=%p(resident=%ld, wired=%ld)\n", (void *)map->pmap,
       long(pmap_resident_count(map->pmap)), long(pmap_wired_count(map->pmap)));
    if (!full)
        return;
    // The list is a ring through the header, so meeting the header again ends the walk.
    for (vm_map_entry *e = map->header.next; e != &map->header; e = e->next) {
        pr(" - %p: %#lx->%#lx: obj=%p/%#llx, amap=%p/%d\n", (void *)e, long(e->start), long(e->end),
           (void *)e->object.uvm_obj, e->offset, (void *)e->aref.ar_amap, e->aref.ar_pageoff);
        pr("\tsubmap=%c, cow=%c, nc=%c, prot(max)=%d/%d, inh=%d, wc=%d, adv=%d%s\n",
           yes(e->entry_type & UVM_ET_SUBMAP), yes(e->entry_type & UVM_ET_COPYONWRITE),
           yes(e->entry_type & UVM_ET_NEEDSCOPY), e->protection, e->max_protection, e->inheritance,
           e->wired_count, e->advice, e == map->first_free ? " (first_free)" : "");
    }
}

// Goes down from the kernel's map: each lookup that succeeds prints a line, and the entry of a
// submap leads into that submap, where the same address is looked up again. It ends at a gap or at
// an entry that is no submap. A lookup may move the hint of the map it searches.
void uvm_whatis(vaddr_t address, void (*pr)(const char *, ...)) SYSTEM_STANDS_STILL
{
    for (vm_map *map = kernel_map; map;) {
        vm_map_entry *entry;
        if (!uvm_map_lookup_entry(map, address, &entry))
            return;
        pr("%p is %p+%zu from VMMAP %p\n", (void *)address, (void *)entry->start,
           std::size_t(address - entry->start), (void *)map);
        map = entry->entry_type & UVM_ET_SUBMAP ? entry->object.submap : nullptr;
    }
}

int _uvm_map_sanity(vm_map *map) SYSTEM_STANDS_STILL
{
    vm_map_entry *first_free = nullptr;
    bool hint_found = map->hint == &map->header, free_found = map->first_free == &map->header;

    for (vm_map_entry *e = &map->header;;) {
        // The header takes part: its end is the lower bound of the map and its start the upper
        // one, so free space before the first mapping and behind the last is seen, too.
        if (!first_free && e->end != e->next->start)
            first_free = e;
        hint_found |= e == map->hint;
        free_found |= e == map->first_free;
        if ((e = e->next) == &map->header)
            break;
    }
    /* The map's `first_free` may stand before the free space, never behind it. */
    bool before = !first_free;
    // With mappings at 0x1000-0x2000, 0x2000-0x3000 and 0x5000-0x6000 in a map from 0x1000,
    // `first_free` here is the second. The map's own may be that one, the first or the header; the
    // third fails. A full map passes with any.
    for (vm_map_entry *e = first_free; e && !before; e = e->prev) {
        before = e == map->first_free;
        if (e == &map->header)
            break;
    }
    if (!before) {
        printf("first_free %p should be %p\n", (void *)map->first_free, (void *)first_free);
        return -1;
    }
    if (!hint_found)
        printf("stale hint\n");
    if (!free_found)
        printf("stale first_free\n");
    return hint_found && free_found ? 0 : -1;
}

// Visits the subtree in address order and returns its number of entries, or -1 after a mismatch.
// `previous` carries the last entry visited from call to call, so that the order of the tree is
// compared with that of the list.
static int check_subtree(vm_map *map, rb_node *node, vm_map_entry *&previous) SYSTEM_STANDS_STILL
{
    if (!node)
        return 0;
    int n = check_subtree(map, node->rb_nodes[RB_DIR_LEFT], previous);
    vm_map_entry *e = entry_of(node);
    vsize_t most = e->gap;

    // A gap of 0x1000 above children with a `maxgap` of 0x3000 and 0x2000 has to give 0x3000. The
    // children's stored values will do, as each child gets a check of its own.
    for (rb_node *child : node->rb_nodes)
        if (child && entry_of(child)->maxgap > most)
            most = entry_of(child)->maxgap;
    if (n < 0)
        return -1;
    if (e->gap != e->next->start - e->end) {
        printf("%d/%d gap %#lx != %#lx %s\n", n, map->nentries, long(e->gap),
               long(e->next->start - e->end), e->next == &map->header ? "(last)" : "");
        return -1;
    }
    if (e->maxgap != most) {
        printf("maxgap %#lx != %#lx\n", long(e->maxgap), long(most));
        return -1;
    }
    if (e->prev != previous) {
        printf("lookup: %d: %p->prev=%p: %p\n", n, (void *)e, (void *)e->prev, (void *)previous);
        return -1;
    }
    previous = e;
    int right = check_subtree(map, node->rb_nodes[RB_DIR_RIGHT], previous);
    return right < 0 ? -1 : n + 1 + right;
}

int _uvm_tree_sanity(vm_map *map) SYSTEM_STANDS_STILL
{
    // The first entry in the list has the header before it.
    vm_map_entry *previous = &map->header;
    int n = check_subtree(map, map->tree.rbt_root, previous);

    if (n >= 0 && n != map->nentries)
        printf("nentries: %d vs %d\n", n, map->nentries);
    return n == map->nentries ? 0 : -1;
}
