/*
 * Takes objects from the pool of their kind and counts the references to them. A new object starts
 * with one, and the release that gives back the last one frees it along with whatever it alone
 * still held. Containers that run out of references are chained through pc_next and emptied in a
 * loop, so deep nesting costs no stack.
 */
#include "libprop/prop_object.h"

#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/sync/mutex.h"
#include "libprop/prop_container.h"
#include "machine/atomic.h"

void _prop_object_init(prop_object *object, const prop_kind *kind)
{
    object->po_type = kind;
    object->po_refcount = 1;
}

prop_object *prop_object_alloc(const prop_kind *kind)
{
    auto *object = static_cast<prop_object *>(pool_get(kind->objects, PR_WAITOK | PR_ZERO));
    if (object)
        _prop_object_init(object, kind);
    return object;
}

void prop_object_free(prop_object *object)
{
    pool_put(object->po_type->objects, object);
}

void prop_object_retain(prop_object *object)
{
    std::uint32_t ncnt = atomic_inc_32_nv(&object->po_refcount);
    KASSERT(ncnt != 0);
}

/*
 * Gives back one reference. A container that loses its last one is only put aside. Only kinds whose
 * objects are looked up to be shared have a lock.
 */
static void object_drop(prop_object *object, prop_container **dead) UNCHECKED_LOCKS
{
    const prop_kind *kind = object->po_type;
    // Held from before the count falls until free() has returned, so that a search under the same
    // lock cannot meet an object whose count is already zero.
    if (kind->lock)
        mutex_enter(kind->lock);
    membar_release();
    std::uint32_t ocnt = atomic_dec_32_nv(&object->po_refcount) + 1;
    KASSERT(ocnt != 0);
    if (ocnt == 1) {
        membar_acquire();
        if (prop_is_container(object)) {
            auto *container = static_cast<prop_container *>(object);
            container->pc_next = *dead;
            *dead = container;
        } else {
            kind->free(object);
        }
    }
    if (kind->lock)
        mutex_exit(kind->lock);
}

void prop_object_release(prop_object *object)
{
    KASSERT_TEXT(object, "obj");
    prop_container *dead = nullptr;
    object_drop(object, &dead);
    while (prop_container *container = dead) {
        // Unlinked before its entries are dropped, since those may put more containers in front.
        // When an array holds the last reference to a dictionary, the first round frees the array
        // and the second the dictionary.
        dead = container->pc_next;
        while (container->pc_count > 0) {
            prop_entry entry = container->pc_entries[--container->pc_count];
            if (entry.pe_key)
                object_drop(entry.pe_key, &dead);
            object_drop(entry.pe_value, &dead);
        }
        prop_container_free(container);
    }
}

prop_type_t prop_object_type(prop_object *object)
{
    return object ? object->po_type->type_code : PROP_TYPE_UNKNOWN;
}
