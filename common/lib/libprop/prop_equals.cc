/*
 * Compares two property objects of any depth in a loop instead of by recursion. Two different
 * containers of one kind are both locked for reading and their keys compared, then their values
 * are taken pair by pair. The enclosing pairs wait on a stack, still locked. A difference or a
 * failed push makes the loop leave the open pairs one after the other, which releases their locks.
 */
#include "libprop/prop_object.h"
#include "libprop/prop_stack.h"
#include <utility>

/* Until equals_leave(). */
static void lock_both(prop_container *a, prop_container *b) UNCHECKED_LOCKS
{
    // Locking by address gives two threads that compare the same two containers the other way
    // round one common order. The swap changes only the local pointers.
    if (b < a)
        std::swap(a, b);
    rw_enter(&a->pc_lock, RW_READER);
    rw_enter(&b->pc_lock, RW_READER);
}

/* Equal keys are one object. */
static bool same_keys(const prop_container *a, const prop_container *b)
{
    if (a->pc_count != b->pc_count)
        return false;
    for (std::uint32_t i = 0; i < a->pc_count; i++)
        if (a->pc_entries[i].pe_key != b->pc_entries[i].pe_key)
            return false;
    return true;
}

/* From the pair that is compared to one inside it. False: they differ, or no memory. */
static bool equals_enter(prop_object *a, prop_object *b, prop_stack_elem *pair, prop_stack *outer,
                         bool *error)
{
    // The outer pair is saved before it is overwritten. If that fails it is still in `pair`, so
    // the caller's loop unlocks it.
    if (pair->object && !_prop_stack_push(outer, *pair)) {
        *error = true;
        return false;
    }
    *pair = {static_cast<prop_container *>(a), static_cast<prop_container *>(b), 0};
    lock_both(pair->object, pair->second);
    return same_keys(pair->object, pair->second);
}

static void equals_leave(prop_stack_elem *pair, prop_stack *outer) UNCHECKED_LOCKS
{
    rw_exit(&pair->object->pc_lock);
    rw_exit(&pair->second->pc_lock);
    if (!_prop_stack_pop(outer, pair))
        pair->object = nullptr;
}

bool prop_object_equals_with_error(prop_object *a, prop_object *b, bool *error)
{
    prop_stack outer;
    _prop_stack_init(&outer);
    prop_stack_elem pair = {}; /* the innermost two containers that are compared, both locked */
    bool equal, no_memory = false;

    do {
        // This also keeps one container from being locked twice as both sides.
        if (a == b)
            equal = true;
        else if (a->po_type != b->po_type)
            equal = false;
        else if (prop_is_container(a))
            equal = equals_enter(a, b, &pair, &outer, &no_memory);
        else
            equal = a->po_type->equals(a, b);

        while (pair.object && (!equal || pair.index == pair.object->pc_count))
            equals_leave(&pair, &outer);
        if (pair.object) {
            a = pair.object->pc_entries[pair.index].pe_value;
            b = pair.second->pc_entries[pair.index].pe_value;
            pair.index++;
        }
    } while (pair.object);

    if (error)
        *error = no_memory;
    return equal;
}

bool prop_object_equals(prop_object *a, prop_object *b)
{
    return prop_object_equals_with_error(a, b, nullptr);
}
