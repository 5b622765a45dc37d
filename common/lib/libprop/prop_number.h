/*
 * Numbers: 64 bits, signed or unsigned. Equal values of the same sort are one object; a
 * signed and an unsigned number are equal when they stand for the same value.
 */
#pragma once

#include "libprop/prop_interned.h"

struct prop_number_value {
    std::uint64_t pnv_value; /* the bits */
    bool pnv_is_unsigned;
};

struct prop_number : prop_interned {
    static constexpr const prop_kind *kind = &_prop_object_type_number;

    prop_number_value pn_value;
};

/*
 * For each name here there are prop_number_<name>_value(), prop_dictionary_get_<name>() and
 * prop_dictionary_set_<name>().
 */
/* clang-format off */
#define PROP_SIGNED_TYPES(each)         \
    each(schar, signed char)            \
    each(short, short)                  \
    each(int, int)                      \
    each(long, long)                    \
    each(longlong, long long)           \
    each(intptr, std::intptr_t)         \
    each(int8, std::int8_t)             \
    each(int16, std::int16_t)           \
    each(int32, std::int32_t)           \
    each(int64, std::int64_t)

#define PROP_UNSIGNED_TYPES(each)       \
    each(uchar, unsigned char)          \
    each(ushort, unsigned short)        \
    each(uint, unsigned)                \
    each(ulong, unsigned long)          \
    each(ulonglong, unsigned long long) \
    each(uintptr, std::uintptr_t)       \
    each(uint8, std::uint8_t)           \
    each(uint16, std::uint16_t)         \
    each(uint32, std::uint32_t)         \
    each(uint64, std::uint64_t)
/* clang-format on */

extern "C" {
prop_number *prop_number_create_signed(std::int64_t);
prop_number *prop_number_create_integer(std::int64_t);
prop_number *prop_number_create_unsigned(std::uint64_t);
prop_number *prop_number_create_unsigned_integer(std::uint64_t);
prop_number *prop_number_copy(prop_object *number);

bool prop_number_unsigned(prop_object *number);
int prop_number_size(prop_object *number); /* bits it needs: 8, 16, 32 or 64 */

/* The bits, read one way or the other. */
std::int64_t prop_number_signed_value(prop_object *number);
std::int64_t prop_number_integer_value(prop_object *number);
std::uint64_t prop_number_unsigned_value(prop_object *number);
std::uint64_t prop_number_unsigned_integer_value(prop_object *number);

/* False, with nothing stored, when the value does not fit the type. */
#define DECLARE(name, type) bool prop_number_##name##_value(prop_object *number, type *value);
PROP_SIGNED_TYPES(DECLARE)
PROP_UNSIGNED_TYPES(DECLARE)
#undef DECLARE

bool prop_number_equals(prop_object *, prop_object *);
bool prop_number_equals_signed(prop_object *number, std::int64_t);
bool prop_number_equals_integer(prop_object *number, std::int64_t);
bool prop_number_equals_unsigned(prop_object *number, std::uint64_t);
bool prop_number_equals_unsigned_integer(prop_object *number, std::uint64_t);
}
