/* The map tree, for the files that change maps. */
#pragma once

#include "lib/libkern/member.h"
#include "uvm/map/map.h"

inline vm_map_entry *entry_of(const rb_node *node)
{
    return record_of<vm_map_entry, &vm_map_entry::rb_node_>(node);
}

/* Put an entry behind another one, or take it out; `hint` and `first_free` are the caller's. */
void uvm_map_entry_link(vm_map *map, vm_map_entry *after, vm_map_entry *) REQUIRES(map->lock);
void uvm_map_entry_unlink(vm_map *map, vm_map_entry *) REQUIRES(map->lock);

/* All of them at once; the counts are the caller's. */
inline void uvm_map_forget_entries(vm_map *map) REQUIRES(map->lock)
{
    map->tree = {};
    map->header.next = map->header.prev = &map->header;
    map->hint = map->first_free = &map->header;
}

/* An entry's end has moved, or its successor's start: tell the tree of the new gap. */
void uvm_map_gap_changed(vm_map *, vm_map_entry *);

/* The nearest entry on one side with so much free space behind it, or null. */
vm_map_entry *uvm_map_next_gap(const vm_map *map, const vm_map_entry *, unsigned direction,
                               vsize_t length) REQUIRES_SHARED(map->lock);

/* Whether lists, gaps and counts agree; -1 and a report when they do not. For debugging. */
int _uvm_map_sanity(vm_map *);
int _uvm_tree_sanity(vm_map *);
