#include "libprop/prop_bool.h"

#include "libprop/prop_externalize.h"

static constinit prop_bool _prop_bool_true = {{&_prop_object_type_bool, 1}, true};
static constinit prop_bool _prop_bool_false = {{&_prop_object_type_bool, 1}, false};

static void _prop_bool_free(prop_object *) {}

static void _prop_bool_externalize(prop_object_externalize_context *context, prop_object *object)
{
    _prop_object_externalize_empty_tag(context, prop_bool_value(object) ? "true" : "false");
}

static bool _prop_bool_equals(prop_object *, prop_object *)
{
    return false;
}

constinit const prop_kind _prop_object_type_bool = {
    .type_code = PROP_TYPE_BOOL,
    .free = _prop_bool_free,
    .externalize = _prop_bool_externalize,
    .equals = _prop_bool_equals,
};

prop_bool *prop_bool_create(bool value)
{
    return prop_bool_copy(value ? &_prop_bool_true : &_prop_bool_false);
}

prop_bool *prop_bool_copy(prop_object *object)
{
    auto *boolean = prop_as<prop_bool>(object);
    if (boolean)
        prop_object_retain(boolean);
    return boolean;
}

bool prop_bool_value(prop_object *object)
{
    auto *boolean = prop_as<prop_bool>(object);
    return boolean && boolean->pb_value;
}

bool prop_bool_true(prop_object *boolean)
{
    return prop_bool_value(boolean);
}

bool prop_bool_equals(prop_object *a, prop_object *b)
{
    return prop_equals_as<prop_bool>(a, b);
}
