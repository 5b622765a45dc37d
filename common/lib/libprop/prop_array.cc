#include "libprop/prop_array.h"

#include "libprop/prop_pools.h"
#include <utility>

constinit const prop_kind _prop_object_type_array = {
    .type_code = PROP_TYPE_ARRAY,
    .objects = &_prop_array_pool,
};

prop_array *prop_array_create()
{
    return prop_array_create_with_capacity(0);
}

prop_array *prop_array_create_with_capacity(unsigned capacity)
{
    return static_cast<prop_array *>(prop_container_create(prop_array::kind, capacity));
}

prop_array *prop_array_copy(prop_object *array)
{
    return static_cast<prop_array *>(prop_container_copy(prop_as<prop_array>(array), true));
}

prop_array *prop_array_copy_mutable(prop_object *array)
{
    return static_cast<prop_array *>(prop_container_copy(prop_as<prop_array>(array), false));
}

void prop_array_make_immutable(prop_object *array)
{
    prop_container_make_immutable(prop_as<prop_array>(array));
}

bool prop_array_mutable(prop_object *array)
{
    return prop_container_mutable(prop_as<prop_array>(array));
}

unsigned prop_array_capacity(prop_object *array)
{
    return prop_container_capacity(prop_as<prop_array>(array));
}

unsigned prop_array_count(prop_object *array)
{
    return prop_container_count(prop_as<prop_array>(array));
}

bool prop_array_ensure_capacity(prop_object *array, unsigned capacity)
{
    return prop_container_ensure_capacity(prop_as<prop_array>(array), capacity);
}

prop_object_iterator *prop_array_iterator(prop_object *array)
{
    return prop_container_iterator(prop_as<prop_array>(array));
}

prop_object *prop_array_get(prop_object *object, unsigned index)
{
    auto *array = prop_as<prop_array>(object);
    if (!array)
        return nullptr;
    rw_read_guard guard(array->pc_lock);
    return index < array->pc_count ? array->pc_entries[index].pe_value : nullptr;
}

/* With the lock held for writing. */
static bool _prop_array_add(prop_array *array, prop_object *value)
{
    return !array->pc_immutable && prop_container_insert(array, array->pc_count, {nullptr, value});
}

bool prop_array_add(prop_object *object, prop_object *value)
{
    auto *array = prop_as<prop_array>(object);
    if (!array || !value)
        return false;
    rw_write_guard guard(array->pc_lock);
    return _prop_array_add(array, value);
}

bool prop_array_set(prop_object *object, unsigned index, prop_object *value)
{
    auto *array = prop_as<prop_array>(object);
    if (!array || !value)
        return false;
    prop_object *old;
    {
        rw_write_guard guard(array->pc_lock);
        if (index == array->pc_count)
            return _prop_array_add(array, value);
        if (array->pc_immutable || index > array->pc_count)
            return false;
        prop_object_retain(value);
        old = std::exchange(array->pc_entries[index].pe_value, value);
        array->pc_version++;
    }
    prop_object_release(old);
    return true;
}

void prop_array_remove(prop_object *object, unsigned index)
{
    auto *array = prop_as<prop_array>(object);
    if (!array)
        return;
    prop_object *old;
    {
        rw_write_guard guard(array->pc_lock);
        if (array->pc_immutable || index >= array->pc_count)
            return;
        old = prop_container_remove(array, index).pe_value;
    }
    prop_object_release(old);
}

bool prop_array_equals(prop_object *a, prop_object *b)
{
    return prop_equals_as<prop_array>(a, b);
}
