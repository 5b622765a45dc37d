/*
 * Objects that exist once for each value: numbers, immutable strings, keys. Who asks for a
 * value that lives already gets that object.
 *
 * An object loses its last reference and leaves the tree in one go, under the tree's mutex
 * (`lock` of its kind). So what is found in the tree is alive, and stays so with the finder's
 * reference. The mutex is never held while memory is allocated.
 */
#pragma once

#include "kern/sync/mutex.h"
#include "libc/gen/rb_tree.h"
#include "libprop/prop_object.h"

struct prop_interned : prop_object {
    rb_node pi_link;
};

template <class T, class Order>
class interned_tree
{
public:
    kmutex mutex = {};

    /* With a reference for the caller, or null. */
    template <class Key>
    T *find(const Key &key)
    {
        mutex_guard guard(mutex);
        T *found = tree_.find(key);
        if (found)
            prop_object_retain(found);
        return found;
    }

    /* The object itself, or the equal one that another thread made meanwhile. */
    T *insert(T *object)
    {
        mutex_guard guard(mutex);
        T *found = tree_.insert(object);
        if (found != object)
            prop_object_retain(found);
        return found;
    }

    /* For an object's `free`, which runs with the mutex held. */
    void remove(T *object) { tree_.remove(object); }

private:
    sorted_tree<T, &T::pi_link, Order> tree_ = {};
};
