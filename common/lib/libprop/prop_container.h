/*
 * What dictionaries and arrays have in common: a row of entries that grows.
 *
 * `pc_lock` guards all of it. Whoever holds the locks of several containers took those of the
 * outer ones first, and of two that are compared the one at the lower address.
 */
#pragma once

#include "kern/sync/rwlock.h"
#include "libprop/prop_object.h"

struct prop_entry {
    prop_object *pe_key; /* a dictionary's key symbol; null in an array */
    prop_object *pe_value;
};

struct prop_container : prop_object {
    krwlock pc_lock;
    bool pc_immutable;         /* for good */
    std::uint32_t pc_version;  /* when it changes, iterators end */
    std::uint32_t pc_capacity; /* never shrinks */
    std::uint32_t pc_count;
    prop_entry *pc_entries; /* null without capacity */
    /*
     * Used by one thread that nobody else can disturb: while a text is read, the container around
     * this one; after the last reference is gone, the next one to free.
     */
    prop_container *pc_next;
};

/* Yields an array's values or a dictionary's key symbols, and keeps the container alive. */
struct prop_object_iterator {
    prop_container *pi_object;
    std::uint32_t pi_version;
    std::uint32_t pi_index;
};

extern "C" {
/* Null at the end, and once the container has changed: then only a reset helps. */
prop_object *prop_object_iterator_next(prop_object_iterator *);
void prop_object_iterator_reset(prop_object_iterator *);
void prop_object_iterator_release(prop_object_iterator *);
}

inline bool prop_is_container(const prop_object *object)
{
    return object->po_type == &_prop_object_type_dictionary ||
           object->po_type == &_prop_object_type_array;
}

/* These serve both kinds. The container may be null where a caller's object was another kind. */
prop_container *prop_container_create(const prop_kind *, std::uint32_t capacity);
prop_container *prop_container_copy(prop_container *, bool immutable);
void prop_container_make_immutable(prop_container *);
bool prop_container_mutable(prop_container *);
std::uint32_t prop_container_count(prop_container *);
std::uint32_t prop_container_capacity(prop_container *);
bool prop_container_ensure_capacity(prop_container *, std::uint32_t capacity);
prop_object_iterator *prop_container_iterator(prop_container *);

/*
 * With the lock held for writing. The container takes references of its own; those of the entry
 * that is removed go to the caller.
 */
bool prop_container_insert(prop_container *, std::uint32_t index, prop_entry);
prop_entry prop_container_remove(prop_container *, std::uint32_t index);

/* Without releasing the entries. */
void prop_container_free(prop_container *);
