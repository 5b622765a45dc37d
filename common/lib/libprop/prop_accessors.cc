#include "libprop/prop_accessors.h"

#include "libprop/prop_bool.h"
#include "libprop/prop_data.h"
#include "libprop/prop_string.h"

bool prop_dictionary_set_and_rel(prop_object *dictionary, const char *key, prop_object *value)
{
    if (!value)
        return false;
    bool done = prop_dictionary_set(dictionary, key, value);
    prop_object_release(value);
    return done;
}

bool prop_dictionary_get_bool(prop_object *dictionary, const char *key, bool *value)
{
    auto *boolean = prop_as<prop_bool>(prop_dictionary_get(dictionary, key));
    if (!boolean)
        return false;
    *value = prop_bool_true(boolean);
    return true;
}

bool prop_dictionary_set_bool(prop_object *dictionary, const char *key, bool value)
{
    return prop_dictionary_set_and_rel(dictionary, key, prop_bool_create(value));
}

#define DEFINE(name, type, create)                                                                 \
    bool prop_dictionary_get_##name(prop_object *dictionary, const char *key, type *value)         \
    {                                                                                              \
        return prop_number_##name##_value(prop_dictionary_get(dictionary, key), value);            \
    }                                                                                              \
    bool prop_dictionary_set_##name(prop_object *dictionary, const char *key, type value)          \
    {                                                                                              \
        return prop_dictionary_set_and_rel(dictionary, key, create(value));                        \
    }
#define DEFINE_SIGNED(name, type)   DEFINE(name, type, prop_number_create_signed)
#define DEFINE_UNSIGNED(name, type) DEFINE(name, type, prop_number_create_unsigned)
PROP_SIGNED_TYPES(DEFINE_SIGNED)
PROP_UNSIGNED_TYPES(DEFINE_UNSIGNED)

bool prop_dictionary_get_dict(prop_object *dictionary, const char *key, prop_dictionary **value)
{
    auto *inner = prop_as<prop_dictionary>(prop_dictionary_get(dictionary, key));
    if (!inner)
        return false;
    *value = inner;
    return true;
}

bool prop_dictionary_get_string(prop_object *dictionary, const char *key, const char **text)
{
    const char *value = prop_string_value(prop_dictionary_get(dictionary, key));
    if (!value)
        return false;
    *text = value;
    return true;
}

bool prop_dictionary_get_cstring_nocopy(prop_object *dictionary, const char *key, const char **text)
{
    return prop_dictionary_get_string(dictionary, key, text);
}

bool prop_dictionary_get_cstring(prop_object *dictionary, const char *key, char **text)
{
    char *copy = prop_string_cstring(prop_dictionary_get(dictionary, key));
    if (!copy)
        return false;
    *text = copy;
    return true;
}

bool prop_dictionary_get_data(prop_object *dictionary, const char *key, const void **bytes,
                              std::size_t *size)
{
    prop_object *data = prop_dictionary_get(dictionary, key);
    const void *value = prop_data_value(data);
    if (!value)
        return false;
    *bytes = value;
    if (size)
        *size = prop_data_size(data);
    return true;
}

bool prop_dictionary_set_string(prop_object *dictionary, const char *key, const char *text)
{
    return prop_dictionary_set_and_rel(dictionary, key, prop_string_create_copy(text));
}

bool prop_dictionary_set_string_nocopy(prop_object *dictionary, const char *key, const char *text)
{
    return prop_dictionary_set_and_rel(dictionary, key, prop_string_create_nocopy(text));
}

bool prop_dictionary_set_cstring(prop_object *dictionary, const char *key, const char *text)
{
    return prop_dictionary_set_string(dictionary, key, text);
}

bool prop_dictionary_set_cstring_nocopy(prop_object *dictionary, const char *key, const char *text)
{
    return prop_dictionary_set_string_nocopy(dictionary, key, text);
}

bool prop_dictionary_set_data(prop_object *dictionary, const char *key, const void *bytes,
                              std::size_t size)
{
    return prop_dictionary_set_and_rel(dictionary, key, prop_data_create_copy(bytes, size));
}

bool prop_dictionary_set_data_nocopy(prop_object *dictionary, const char *key, const void *bytes,
                                     std::size_t size)
{
    return prop_dictionary_set_and_rel(dictionary, key, prop_data_create_nocopy(bytes, size));
}
