/*
 * Takes the place of recursion where nested containers are read: each level is a container,
 * or a pair that is compared, and the index to go on with. Deep nesting takes memory from
 * the heap, not from the kernel stack.
 */
#pragma once

#include "libprop/prop_container.h"

struct prop_stack_elem {
    prop_container *object;
    prop_container *second;
    std::uint32_t index;
};

struct prop_stack_extern_elem {
    prop_stack_elem elem;
    prop_stack_extern_elem *next;
};

struct prop_stack {
    prop_stack_elem intern_elems[16];
    unsigned used_intern_elems;
    prop_stack_extern_elem *extern_elems; /* used only while the others are; the newest first */
};

void _prop_stack_init(prop_stack *);
bool _prop_stack_push(prop_stack *, prop_stack_elem);  /* false: no memory */
bool _prop_stack_pop(prop_stack *, prop_stack_elem *); /* false: empty */
