/* Booleans. There are only two objects, and they are never freed. */
#pragma once

#include "libprop/prop_object.h"

struct prop_bool : prop_object {
    static constexpr const prop_kind *kind = &_prop_object_type_bool;

    bool pb_value;
};

extern "C" {
prop_bool *prop_bool_create(bool value);
prop_bool *prop_bool_copy(prop_object *boolean);
bool prop_bool_value(prop_object *boolean);
bool prop_bool_true(prop_object *boolean);
bool prop_bool_equals(prop_object *, prop_object *);
}
