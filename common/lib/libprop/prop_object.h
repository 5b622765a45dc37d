/*
 * What all kinds of property-list objects have in common: a kind and a count of references.
 *
 * However deep objects are nested, nothing that walks through them recurses.
 */
#pragma once

#include <cstdint>

struct kmutex;
struct pool;
struct prop_object;
struct prop_object_externalize_context;

/* Four letters each. */
enum prop_type_t : std::uint32_t {
    PROP_TYPE_UNKNOWN = 0,
    PROP_TYPE_BOOL = 0x626f6f6c,
    PROP_TYPE_NUMBER = 0x6e6d6272,
    PROP_TYPE_STRING = 0x73746e67,
    PROP_TYPE_DATA = 0x64617461,
    PROP_TYPE_ARRAY = 0x61726179,
    PROP_TYPE_DICTIONARY = 0x64696374,
    PROP_TYPE_DICT_KEYSYM = 0x646b6579,
};

/* Containers have no operations: what walks through them knows them. */
struct prop_kind {
    prop_type_t type_code;
    pool *objects; /* null: they come from elsewhere */
    kmutex *lock;  /* of objects that are found by their value; see prop_interned.h */
    void (*free)(prop_object *);
    void (*externalize)(prop_object_externalize_context *, prop_object *);
    bool (*equals)(prop_object *, prop_object *); /* asked for two different objects only */
};

struct prop_object {
    const prop_kind *po_type;
    volatile std::uint32_t po_refcount;
};

extern "C" {
extern const prop_kind _prop_object_type_bool;
extern const prop_kind _prop_object_type_number;
extern const prop_kind _prop_object_type_string;
extern const prop_kind _prop_object_type_data;
extern const prop_kind _prop_object_type_array;
extern const prop_kind _prop_object_type_dictionary;
extern const prop_kind _prop_object_type_dict_keysym;

void prop_kern_init(); /* comes first */

void prop_object_retain(prop_object *);
void prop_object_release(prop_object *);

prop_type_t prop_object_type(prop_object *);

/* Compares all that is nested, too. `*error` tells that there was no memory to do so. */
bool prop_object_equals(prop_object *, prop_object *);
bool prop_object_equals_with_error(prop_object *, prop_object *, bool *error);
}

void _prop_object_init(prop_object *, const prop_kind *);

/* From and to the pool of its kind: zeroes with one reference, or null. */
prop_object *prop_object_alloc(const prop_kind *);
void prop_object_free(prop_object *);

/* The object as one of this kind, or null. */
template <class T>
inline T *prop_as(prop_object *object)
{
    return object && object->po_type == T::kind ? static_cast<T *>(object) : nullptr;
}

template <class T>
T *prop_object_alloc(const prop_kind *kind = T::kind)
{
    return static_cast<T *>(prop_object_alloc(kind));
}

template <class T>
inline bool prop_equals_as(prop_object *a, prop_object *b)
{
    return prop_as<T>(a) && prop_as<T>(b) && prop_object_equals(a, b);
}
