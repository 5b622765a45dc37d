/* Data: bytes that never change. */
#pragma once

#include "libprop/prop_object.h"
#include <cstddef>

enum : std::uint32_t {
    PD_F_NOCOPY = 0x1,  /* the bytes are the caller's */
    PD_F_MUTABLE = 0x2, /* a copy is an object of its own */
};

struct prop_data : prop_object {
    static constexpr const prop_kind *kind = &_prop_object_type_data;

    const void *pd_bytes; /* null when empty */
    std::uint32_t pd_size;
    std::uint32_t pd_flags;
};

extern "C" {
prop_data *prop_data_create_data(const void *bytes, std::size_t size); /* mutable */
prop_data *prop_data_create_copy(const void *bytes, std::size_t size);
/* The bytes must stay as they are while the object lives. */
prop_data *prop_data_create_nocopy(const void *bytes, std::size_t size);
prop_data *prop_data_create_data_nocopy(const void *bytes, std::size_t size);
prop_data *prop_data_copy(prop_object *data);

std::size_t prop_data_size(prop_object *data);
const void *prop_data_value(prop_object *data);
const void *prop_data_data_nocopy(prop_object *data);
void *prop_data_data(prop_object *data); /* a copy from kern_malloc() */
bool prop_data_copy_value(prop_object *data, void *buffer, std::size_t size);

bool prop_data_equals(prop_object *, prop_object *);
bool prop_data_equals_data(prop_object *data, const void *bytes, std::size_t size);
}

/* Immutable; the bytes, from kern_malloc(), become the object's or are freed. */
prop_data *_prop_data_instantiate(void *bytes, std::size_t size);
