/* Arrays: values in an order, by index. */
#pragma once

#include "libprop/prop_container.h"

struct prop_array : prop_container {
    static constexpr const prop_kind *kind = &_prop_object_type_array;
};

extern "C" {
prop_array *prop_array_create();
prop_array *prop_array_create_with_capacity(unsigned capacity);
prop_array *prop_array_copy(prop_object *array); /* with the same values */
prop_array *prop_array_copy_mutable(prop_object *array);

void prop_array_make_immutable(prop_object *array);
bool prop_array_mutable(prop_object *array);
unsigned prop_array_capacity(prop_object *array);
unsigned prop_array_count(prop_object *array);
bool prop_array_ensure_capacity(prop_object *array, unsigned capacity);
prop_object_iterator *prop_array_iterator(prop_object *array);

prop_object *prop_array_get(prop_object *array, unsigned index);
/* False when the array is immutable or there is no memory; then it is unchanged. */
bool prop_array_add(prop_object *array, prop_object *value);
bool prop_array_set(prop_object *array, unsigned index, prop_object *value); /* one behind: adds */
void prop_array_remove(prop_object *array, unsigned index);

bool prop_array_equals(prop_object *, prop_object *);

/* An XML text from kern_malloc(), and back. Null: no memory, or not the text of an array. */
char *prop_array_externalize(prop_object *array);
prop_array *prop_array_internalize(const char *text);
}
