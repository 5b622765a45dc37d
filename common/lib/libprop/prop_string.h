/*
 * Strings. A mutable one belongs to whoever made it, and can be appended to while nobody else
 * reads it. Equal immutable ones are one object.
 */
#pragma once

#include "libprop/prop_interned.h"
#include <cstddef>

struct prop_string : prop_interned {
    static constexpr const prop_kind *kind = &_prop_object_type_string;

    char *ps_text; /* null: an empty mutable string */
    std::uint32_t ps_size;
    bool ps_mutable;
};

extern "C" {
/* Mutable. */
prop_string *prop_string_create();
prop_string *prop_string_create_cstring(const char *text);

/*
 * Immutable. All have a text of their own: one that was only borrowed from the first who asks for a
 * string could be gone while others still hold the string.
 */
prop_string *prop_string_create_copy(const char *text);
prop_string *prop_string_create_nocopy(const char *text);
prop_string *prop_string_create_cstring_nocopy(const char *text);
prop_string *prop_string_create_format(const char *format, ...)
    __attribute__((format(printf, 1, 2)));

prop_string *prop_string_copy(prop_object *string);
prop_string *prop_string_copy_mutable(prop_object *string);

std::size_t prop_string_size(prop_object *string);
bool prop_string_mutable(prop_object *string);
const char *prop_string_value(prop_object *string);
const char *prop_string_cstring_nocopy(prop_object *string);
char *prop_string_cstring(prop_object *string); /* a copy from kern_malloc() */
bool prop_string_copy_value(prop_object *string, void *buffer, std::size_t size);

bool prop_string_append(prop_object *string, prop_object *more);
bool prop_string_append_cstring(prop_object *string, const char *more);

bool prop_string_equals(prop_object *, prop_object *);
bool prop_string_equals_string(prop_object *string, const char *text);
bool prop_string_equals_cstring(prop_object *string, const char *text);

/* As strcmp(), but PROP_NO_STRING when there is something else to compare. */
int prop_string_compare(prop_object *, prop_object *);
int prop_string_compare_string(prop_object *string, const char *text);
}

inline constexpr int PROP_NO_STRING = -666;

/* The immutable string of a text from kern_malloc(), which becomes its own or is freed. */
prop_string *_prop_string_instantiate(char *text, std::size_t length);
