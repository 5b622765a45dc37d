/*
 * Keeps the keys of dictionaries as shared objects, one for each text, so that equal keys can be
 * recognized by their address. A request first searches the tree, and only if that fails takes a
 * record from the pool for its length and inserts it. The length stored in the record later
 * selects the pool it goes back to, so it must not change.
 */
#include "libprop/prop_keysym.h"

#include "kern/alloc/pool.h"
#include "lib/libkern/string.h"
#include "libprop/prop_dictionary.h"
#include "libprop/prop_externalize.h"
#include "libprop/prop_pools.h"

// The first form lets the tree be searched by a plain text, before there is a record.
struct by_key {
    using keysym = prop_dictionary_keysym;
    static int compare(const keysym &a, const char *key) { return strcmp(a.pdk_key, key); }
    static int compare(const keysym &a, const keysym &b) { return compare(a, b.pdk_key); }
};

static constinit interned_tree<prop_dictionary_keysym, by_key> _prop_dict_keysym_tree;

// The length is without the NUL: 16 still takes the smallest records, 17 the middle ones, 33 the
// largest.
static pool *pool_for(std::size_t length)
{
    return length <= 16   ? &_prop_dictionary_keysym16_pool
           : length <= 32 ? &_prop_dictionary_keysym32_pool
                          : &_prop_dictionary_keysym128_pool;
}

static void keysym_give_back(prop_dictionary_keysym *keysym)
{
    pool_put(pool_for(keysym->pdk_size - sizeof(*keysym)), keysym);
}

prop_dictionary_keysym *_prop_dict_keysym_alloc(const char *key)
{
    std::size_t length = strlen(key);
    if (length > PDK_MAXKEY)
        return nullptr;
    if (prop_dictionary_keysym *found = _prop_dict_keysym_tree.find(key))
        return found;

    auto *keysym = static_cast<prop_dictionary_keysym *>(pool_get(pool_for(length), PR_WAITOK));
    if (!keysym)
        return nullptr;
    _prop_object_init(keysym, prop_dictionary_keysym::kind);
    keysym->pdk_size = sizeof(*keysym) + length;
    memcpy(keysym->pdk_key, key, length + 1);
    prop_dictionary_keysym *found = _prop_dict_keysym_tree.insert(keysym);
    // Another thread inserted the same key first. This record never entered the tree, so it goes
    // straight to its pool and not through the `free` function, which would remove it from the
    // tree.
    if (found != keysym)
        keysym_give_back(keysym);
    return found;
}

static void _prop_dict_keysym_free(prop_object *object)
{
    auto *keysym = static_cast<prop_dictionary_keysym *>(object);
    // The tree still links to the record, so it has to leave before its memory is given back.
    _prop_dict_keysym_tree.remove(keysym);
    keysym_give_back(keysym);
}

static void _prop_dict_keysym_externalize(prop_object_externalize_context *context,
                                          prop_object *object)
{
    _prop_object_externalize_string(context, prop_dictionary_keysym_value(object));
}

// Two different symbols have different texts, and prop_object_equals() has already dealt with
// identical ones.
static bool _prop_dict_keysym_equals(prop_object *, prop_object *)
{
    return false;
}

constinit const prop_kind _prop_object_type_dict_keysym = {
    .type_code = PROP_TYPE_DICT_KEYSYM,
    .lock = &_prop_dict_keysym_tree.mutex,
    .free = _prop_dict_keysym_free,
    .externalize = _prop_dict_keysym_externalize,
    .equals = _prop_dict_keysym_equals,
};

const char *prop_dictionary_keysym_value(prop_object *object)
{
    auto *keysym = prop_as<prop_dictionary_keysym>(object);
    return keysym ? keysym->pdk_key : nullptr;
}

const char *prop_dictionary_keysym_cstring_nocopy(prop_object *keysym)
{
    return prop_dictionary_keysym_value(keysym);
}

bool prop_dictionary_keysym_equals(prop_object *a, prop_object *b)
{
    return prop_equals_as<prop_dictionary_keysym>(a, b);
}
