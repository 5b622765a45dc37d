/*
 * One value of a plain type in a dictionary, without handling its object. Getters return
 * false, with nothing stored, when there is no such key or its value is not of that type;
 * setters when prop_dictionary_set() does.
 */
#pragma once

#include "libprop/prop_dictionary.h"
#include "libprop/prop_number.h"
#include <cstddef>

extern "C" {
#define DECLARE(name, type)                                                                        \
    bool prop_dictionary_get_##name(prop_object *dictionary, const char *key, type *value);        \
    bool prop_dictionary_set_##name(prop_object *dictionary, const char *key, type value);
DECLARE(bool, bool)
PROP_SIGNED_TYPES(DECLARE)
PROP_UNSIGNED_TYPES(DECLARE)
#undef DECLARE

/* These lend what belongs to the dictionary's value. */
bool prop_dictionary_get_dict(prop_object *dictionary, const char *key, prop_dictionary **value);
bool prop_dictionary_get_string(prop_object *dictionary, const char *key, const char **text);
bool prop_dictionary_get_cstring_nocopy(prop_object *dictionary, const char *key,
                                        const char **text);
/* False for no bytes, too. `size` may be null. */
bool prop_dictionary_get_data(prop_object *dictionary, const char *key, const void **bytes,
                              std::size_t *size);

/* A copy from kern_malloc(). */
bool prop_dictionary_get_cstring(prop_object *dictionary, const char *key, char **text);

bool prop_dictionary_set_string(prop_object *dictionary, const char *key, const char *text);
bool prop_dictionary_set_string_nocopy(prop_object *dictionary, const char *key, const char *text);
bool prop_dictionary_set_cstring(prop_object *dictionary, const char *key, const char *text);
bool prop_dictionary_set_cstring_nocopy(prop_object *dictionary, const char *key, const char *text);
bool prop_dictionary_set_data(prop_object *dictionary, const char *key, const void *bytes,
                              std::size_t size);
bool prop_dictionary_set_data_nocopy(prop_object *dictionary, const char *key, const void *bytes,
                                     std::size_t size);

/* The caller's reference is released in any case. */
bool prop_dictionary_set_and_rel(prop_object *dictionary, const char *key, prop_object *value);
}
