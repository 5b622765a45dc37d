/*
 * Holds numbers as shared objects, one for each value and sort, where the sort is signed or
 * unsigned. Creating one searches the tree first and inserts a new object only if none is there. A
 * value is stored as 64 bits with a flag for the sort, and comparing, writing and converting must
 * look at the flag before reading the bits. A signed and an unsigned number of the same value are
 * two objects but still count as equal.
 */
#include "libprop/prop_number.h"

#include "kern/base/printf.h"
#include "libprop/prop_externalize.h"
#include "libprop/prop_pools.h"
#include <utility>

/* All signed values come before all unsigned ones. */
struct by_value {
    static int compare(const prop_number &a, const prop_number_value &b)
    {
        const prop_number_value &value = a.pn_value;
        // A signed 5 thus stands before an unsigned 3. Within the signed ones the cast matters: -1
        // is stored with all bits set and would otherwise come after every positive value.
        if (value.pnv_is_unsigned != b.pnv_is_unsigned)
            return value.pnv_is_unsigned ? 1 : -1;
        return value.pnv_is_unsigned
                   ? rb_order(value.pnv_value, b.pnv_value)
                   : rb_order(std::int64_t(value.pnv_value), std::int64_t(b.pnv_value));
    }
    static int compare(const prop_number &a, const prop_number &b)
    {
        return compare(a, b.pn_value);
    }
};

static constinit interned_tree<prop_number, by_value> _prop_number_tree;

static prop_number *_prop_number_alloc(prop_number_value value)
{
    if (prop_number *found = _prop_number_tree.find(value))
        return found;
    auto *number = prop_object_alloc<prop_number>();
    if (!number)
        return nullptr;
    // The value must be set before the insertion, because the tree places the object by it.
    number->pn_value = value;
    prop_number *found = _prop_number_tree.insert(number);
    // Another thread was faster, and its object is used. The own one was never in the tree, so
    // only its memory is released.
    if (found != number)
        prop_object_free(number);
    return found;
}

static void _prop_number_free(prop_object *object)
{
    _prop_number_tree.remove(static_cast<prop_number *>(object));
    prop_object_free(object);
}

static void _prop_number_externalize(prop_object_externalize_context *context, prop_object *object)
{
    const prop_number_value &value = static_cast<prop_number *>(object)->pn_value;
    char text[32];
    // The notation keeps the sort: an unsigned 16 is written as 0x10, a signed one as 16, and the
    // reader tells them apart by the prefix. The longest text, the smallest signed value, has 20
    // characters.
    if (value.pnv_is_unsigned)
        snprintf(text, sizeof(text), "0x%llx", static_cast<unsigned long long>(value.pnv_value));
    else
        snprintf(text, sizeof(text), "%lli", static_cast<long long>(value.pnv_value));
    _prop_object_externalize_start_tag(context, "integer");
    _prop_object_externalize_append_cstring(context, text);
    _prop_object_externalize_end_tag(context, "integer");
}

/* Different objects are equal only across the two sorts. */
static bool _prop_number_equals(prop_object *a, prop_object *b)
{
    const prop_number_value &left = static_cast<prop_number *>(a)->pn_value;
    const prop_number_value &right = static_cast<prop_number *>(b)->pn_value;
    // Two objects of one sort differ in value, or they would be one object. Across the sorts, 5
    // equals 0x5, but a signed -1 and the largest unsigned value share their bits without being
    // equal; the sign check excludes that.
    return left.pnv_is_unsigned != right.pnv_is_unsigned && left.pnv_value == right.pnv_value &&
           std::int64_t(left.pnv_value) >= 0;
}

constinit const prop_kind _prop_object_type_number = {
    .type_code = PROP_TYPE_NUMBER,
    .objects = &_prop_number_pool,
    .lock = &_prop_number_tree.mutex,
    .free = _prop_number_free,
    .externalize = _prop_number_externalize,
    .equals = _prop_number_equals,
};

prop_number *prop_number_create_signed(std::int64_t value)
{
    return _prop_number_alloc({std::uint64_t(value), false});
}

prop_number *prop_number_create_integer(std::int64_t value)
{
    return prop_number_create_signed(value);
}

prop_number *prop_number_create_unsigned(std::uint64_t value)
{
    return _prop_number_alloc({value, true});
}

prop_number *prop_number_create_unsigned_integer(std::uint64_t value)
{
    return prop_number_create_unsigned(value);
}

prop_number *prop_number_copy(prop_object *object)
{
    auto *number = prop_as<prop_number>(object);
    // A value exists once, so its copy is the same object with one more reference.
    if (number)
        prop_object_retain(number);
    return number;
}

bool prop_number_unsigned(prop_object *object)
{
    auto *number = prop_as<prop_number>(object);
    return number && number->pn_value.pnv_is_unsigned;
}

std::uint64_t prop_number_unsigned_value(prop_object *object)
{
    auto *number = prop_as<prop_number>(object);
    // These are the bare 64 bits, without a range check: a signed -1 gives the largest unsigned
    // value. Zero may also mean that the object is no number; the getters that return bool tell
    // the difference.
    return number ? number->pn_value.pnv_value : 0;
}

std::uint64_t prop_number_unsigned_integer_value(prop_object *object)
{
    return prop_number_unsigned_value(object);
}

std::int64_t prop_number_signed_value(prop_object *object)
{
    // An unsigned value of 2^63 or more comes out negative.
    return std::int64_t(prop_number_unsigned_value(object));
}

std::int64_t prop_number_integer_value(prop_object *object)
{
    return prop_number_signed_value(object);
}

// Compares by mathematical value, whatever the sort: an unsigned 200 fits std::uint8_t and
// std::int16_t but not std::int8_t, and a signed -1 fits no unsigned type.
template <class T>
static bool fits(const prop_number_value &value)
{
    return value.pnv_is_unsigned ? std::in_range<T>(value.pnv_value)
                                 : std::in_range<T>(std::int64_t(value.pnv_value));
}

template <class Signed, class Unsigned>
static bool fits_either(const prop_number_value &value)
{
    return value.pnv_is_unsigned ? fits<Unsigned>(value) : fits<Signed>(value);
}

// The smallest width that holds the value in its own sort, or 0 for something else than a number.
// An unsigned 200 needs 8 bits, a signed 200 needs 16.
int prop_number_size(prop_object *object)
{
    auto *number = prop_as<prop_number>(object);
    if (!number)
        return 0;
    const prop_number_value &value = number->pn_value;
    return fits_either<std::int8_t, std::uint8_t>(value)     ? 8
           : fits_either<std::int16_t, std::uint16_t>(value) ? 16
           : fits_either<std::int32_t, std::uint32_t>(value) ? 32
                                                             : 64;
}

template <class T>
static bool number_get(prop_object *object, T *result)
{
    auto *number = prop_as<prop_number>(object);
    // On failure the caller's variable is left as it was.
    if (!number || !fits<T>(number->pn_value))
        return false;
    *result = T(number->pn_value.pnv_value);
    return true;
}

// Defines one checked getter for each type in the two lists; the type of the pointer selects the
// range that is checked.
#define DEFINE(name, type)                                                                         \
    bool prop_number_##name##_value(prop_object *number, type *value)                              \
    {                                                                                              \
        return number_get(number, value);                                                          \
    }
PROP_SIGNED_TYPES(DEFINE)
PROP_UNSIGNED_TYPES(DEFINE)

bool prop_number_equals(prop_object *a, prop_object *b)
{
    return prop_equals_as<prop_number>(a, b);
}

bool prop_number_equals_signed(prop_object *number, std::int64_t value)
{
    std::int64_t own;
    // The conversion makes this a comparison by value across the sorts: an unsigned 5 equals 5,
    // while an unsigned 2^63 does not fit and equals no signed value.
    return number_get(number, &own) && own == value;
}

bool prop_number_equals_integer(prop_object *number, std::int64_t value)
{
    return prop_number_equals_signed(number, value);
}

bool prop_number_equals_unsigned(prop_object *number, std::uint64_t value)
{
    std::uint64_t own;
    // A negative number does not fit, so -1 is not taken for the largest unsigned value.
    return number_get(number, &own) && own == value;
}

bool prop_number_equals_unsigned_integer(prop_object *number, std::uint64_t value)
{
    return prop_number_equals_unsigned(number, value);
}
