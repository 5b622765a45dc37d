#include "libprop/prop_dictionary.h"

#include "lib/libkern/string.h"
#include "libprop/prop_array.h"
#include "libprop/prop_keysym.h"
#include "libprop/prop_pools.h"
#include <utility>

constinit const prop_kind _prop_object_type_dictionary = {
    .type_code = PROP_TYPE_DICTIONARY,
    .objects = &_prop_dictionary_pool,
};

prop_dictionary *prop_dictionary_create()
{
    return prop_dictionary_create_with_capacity(0);
}

prop_dictionary *prop_dictionary_create_with_capacity(unsigned capacity)
{
    return static_cast<prop_dictionary *>(prop_container_create(prop_dictionary::kind, capacity));
}

prop_dictionary *prop_dictionary_copy(prop_object *object)
{
    return static_cast<prop_dictionary *>(
        prop_container_copy(prop_as<prop_dictionary>(object), true));
}

prop_dictionary *prop_dictionary_copy_mutable(prop_object *object)
{
    return static_cast<prop_dictionary *>(
        prop_container_copy(prop_as<prop_dictionary>(object), false));
}

void prop_dictionary_make_immutable(prop_object *object)
{
    prop_container_make_immutable(prop_as<prop_dictionary>(object));
}

unsigned prop_dictionary_count(prop_object *object)
{
    return prop_container_count(prop_as<prop_dictionary>(object));
}

bool prop_dictionary_ensure_capacity(prop_object *object, unsigned capacity)
{
    return prop_container_ensure_capacity(prop_as<prop_dictionary>(object), capacity);
}

prop_object_iterator *prop_dictionary_iterator(prop_object *object)
{
    return prop_container_iterator(prop_as<prop_dictionary>(object));
}

prop_array *prop_dictionary_all_keys(prop_object *object)
{
    auto *dictionary = prop_as<prop_dictionary>(object);
    if (!dictionary)
        return nullptr;
    rw_read_guard guard(dictionary->pc_lock);
    prop_array *keys = prop_array_create_with_capacity(dictionary->pc_count);
    for (std::uint32_t i = 0; keys && i < dictionary->pc_count; i++)
        prop_array_add(keys, dictionary->pc_entries[i].pe_key);
    return keys;
}

/* Where the key is, or belongs. The lock is held. */
static std::uint32_t _prop_dict_lookup(const prop_dictionary *dictionary, const char *key,
                                       bool *found)
{
    std::uint32_t from = 0, to = dictionary->pc_count;
    while (from < to) {
        std::uint32_t probe = from + (to - from) / 2;
        auto *keysym = static_cast<prop_dictionary_keysym *>(dictionary->pc_entries[probe].pe_key);
        int order = strcmp(key, keysym->pdk_key);
        if (order == 0) {
            *found = true;
            return probe;
        }
        if (order < 0)
            to = probe;
        else
            from = probe + 1;
    }
    *found = false;
    return from;
}

prop_object *prop_dictionary_get(prop_object *object, const char *key)
{
    auto *dictionary = prop_as<prop_dictionary>(object);
    if (!dictionary || !key)
        return nullptr;
    rw_read_guard guard(dictionary->pc_lock);
    bool found;
    std::uint32_t index = _prop_dict_lookup(dictionary, key, &found);
    return found ? dictionary->pc_entries[index].pe_value : nullptr;
}

static bool dictionary_insert(prop_dictionary *dictionary, std::uint32_t index, const char *key,
                              prop_object *value)
{
    prop_dictionary_keysym *keysym = _prop_dict_keysym_alloc(key);
    if (!keysym)
        return false;
    bool done = prop_container_insert(dictionary, index, {keysym, value});
    prop_object_release(keysym);
    return done;
}

bool prop_dictionary_set(prop_object *object, const char *key, prop_object *value)
{
    auto *dictionary = prop_as<prop_dictionary>(object);
    if (!dictionary || !key || !value)
        return false;
    prop_object *old;
    {
        rw_write_guard guard(dictionary->pc_lock);
        if (dictionary->pc_immutable)
            return false;
        bool found;
        std::uint32_t index = _prop_dict_lookup(dictionary, key, &found);
        if (!found)
            return dictionary_insert(dictionary, index, key, value);
        prop_object_retain(value);
        old = std::exchange(dictionary->pc_entries[index].pe_value, value);
    }
    prop_object_release(old);
    return true;
}

void prop_dictionary_remove(prop_object *object, const char *key)
{
    auto *dictionary = prop_as<prop_dictionary>(object);
    if (!dictionary || !key)
        return;
    prop_entry old;
    {
        rw_write_guard guard(dictionary->pc_lock);
        bool found;
        std::uint32_t index = _prop_dict_lookup(dictionary, key, &found);
        if (!found || dictionary->pc_immutable)
            return;
        old = prop_container_remove(dictionary, index);
    }
    prop_object_release(old.pe_key);
    prop_object_release(old.pe_value);
}

prop_object *prop_dictionary_get_keysym(prop_object *object, prop_object *keysym)
{
    return prop_dictionary_get(object, prop_dictionary_keysym_value(keysym));
}

bool prop_dictionary_set_keysym(prop_object *object, prop_object *keysym, prop_object *value)
{
    return prop_dictionary_set(object, prop_dictionary_keysym_value(keysym), value);
}

void prop_dictionary_remove_keysym(prop_object *object, prop_object *keysym)
{
    prop_dictionary_remove(object, prop_dictionary_keysym_value(keysym));
}

bool prop_dictionary_equals(prop_object *a, prop_object *b)
{
    return prop_equals_as<prop_dictionary>(a, b);
}
