#include "libprop/prop_container.h"

#include "kern/alloc/kern_malloc.h"
#include "kern/base/assert.h"
#include "lib/libkern/string.h"

static constexpr std::uint32_t GROWTH = 16;

static prop_entry container_retain(prop_entry entry)
{
    if (entry.pe_key)
        prop_object_retain(entry.pe_key);
    prop_object_retain(entry.pe_value);
    return entry;
}

static bool container_expand(prop_container *container, std::uint32_t capacity)
{
    if (capacity > SIZE_MAX / sizeof(prop_entry))
        return false;
    auto *entries = kern_malloc_array<prop_entry>(capacity, MALLOC_ZERO);
    if (!entries)
        return false;
    if (container->pc_entries) {
        memcpy(entries, container->pc_entries, container->pc_count * sizeof(prop_entry));
        kern_free(container->pc_entries);
    }
    container->pc_entries = entries;
    container->pc_capacity = capacity;
    return true;
}

prop_container *prop_container_create(const prop_kind *kind, std::uint32_t capacity)
{
    auto *container = prop_object_alloc<prop_container>(kind);
    if (!container)
        return nullptr;
    rw_init(&container->pc_lock);
    if (capacity > 0 && !container_expand(container, capacity)) {
        prop_container_free(container);
        return nullptr;
    }
    return container;
}

void prop_container_free(prop_container *container)
{
    if (container->pc_entries)
        kern_free(container->pc_entries);
    rw_destroy(&container->pc_lock);
    prop_object_free(container);
}

prop_container *prop_container_copy(prop_container *container, bool immutable)
{
    if (!container)
        return nullptr;
    rw_read_guard guard(container->pc_lock);
    prop_container *copy = prop_container_create(container->po_type, container->pc_count);
    if (!copy)
        return nullptr;
    for (; copy->pc_count < container->pc_count; copy->pc_count++)
        copy->pc_entries[copy->pc_count] = container_retain(container->pc_entries[copy->pc_count]);
    copy->pc_immutable = immutable && container->pc_immutable;
    return copy;
}

void prop_container_make_immutable(prop_container *container)
{
    if (!container)
        return;
    rw_write_guard guard(container->pc_lock);
    container->pc_immutable = true;
}

bool prop_container_mutable(prop_container *container)
{
    if (!container)
        return false;
    rw_read_guard guard(container->pc_lock);
    return !container->pc_immutable;
}

std::uint32_t prop_container_count(prop_container *container)
{
    if (!container)
        return 0;
    rw_read_guard guard(container->pc_lock);
    return container->pc_count;
}

std::uint32_t prop_container_capacity(prop_container *container)
{
    if (!container)
        return 0;
    rw_read_guard guard(container->pc_lock);
    return container->pc_capacity;
}

bool prop_container_ensure_capacity(prop_container *container, std::uint32_t capacity)
{
    if (!container)
        return false;
    rw_write_guard guard(container->pc_lock);
    return capacity <= container->pc_capacity || container_expand(container, capacity);
}

bool prop_container_insert(prop_container *container, std::uint32_t index, prop_entry entry)
{
    KASSERT(index <= container->pc_count);
    if (container->pc_count == container->pc_capacity &&
        !container_expand(container, container->pc_count + GROWTH))
        return false;
    prop_entry *place = container->pc_entries + index;
    memmove(place + 1, place, (container->pc_count - index) * sizeof(prop_entry));
    *place = container_retain(entry);
    container->pc_count++;
    container->pc_version++;
    return true;
}

prop_entry prop_container_remove(prop_container *container, std::uint32_t index)
{
    KASSERT(index < container->pc_count);
    prop_entry *place = container->pc_entries + index;
    prop_entry entry = *place;
    container->pc_count--;
    memmove(place, place + 1, (container->pc_count - index) * sizeof(prop_entry));
    container->pc_version++;
    return entry;
}

prop_object_iterator *prop_container_iterator(prop_container *container)
{
    if (!container)
        return nullptr;
    auto *iterator = kern_new<prop_object_iterator>();
    if (!iterator)
        return nullptr;
    prop_object_retain(container);
    iterator->pi_object = container;
    prop_object_iterator_reset(iterator);
    return iterator;
}

prop_object *prop_object_iterator_next(prop_object_iterator *iterator)
{
    prop_container *container = iterator->pi_object;
    rw_read_guard guard(container->pc_lock);
    if (iterator->pi_version != container->pc_version || iterator->pi_index == container->pc_count)
        return nullptr;
    prop_entry entry = container->pc_entries[iterator->pi_index++];
    return entry.pe_key ? entry.pe_key : entry.pe_value;
}

void prop_object_iterator_reset(prop_object_iterator *iterator)
{
    rw_read_guard guard(iterator->pi_object->pc_lock);
    iterator->pi_index = 0;
    iterator->pi_version = iterator->pi_object->pc_version;
}

void prop_object_iterator_release(prop_object_iterator *iterator)
{
    prop_object_release(iterator->pi_object);
    kern_free(iterator);
}
