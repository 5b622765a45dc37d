/*
 * Dictionaries: values by name. They are kept sorted, so looking one up is a binary search
 * and texts list them in order.
 *
 * A key is a text of up to 128 bytes. Inside it is a key symbol, which iterators yield and
 * which the functions in `keysym` take in place of the text.
 */
#pragma once

#include "libprop/prop_container.h"

struct prop_array;

struct prop_dictionary : prop_container {
    static constexpr const prop_kind *kind = &_prop_object_type_dictionary;
};

extern "C" {
prop_dictionary *prop_dictionary_create();
prop_dictionary *prop_dictionary_create_with_capacity(unsigned capacity);
prop_dictionary *prop_dictionary_copy(prop_object *dictionary); /* with the same values */
prop_dictionary *prop_dictionary_copy_mutable(prop_object *dictionary);

void prop_dictionary_make_immutable(prop_object *dictionary);
unsigned prop_dictionary_count(prop_object *dictionary);
bool prop_dictionary_ensure_capacity(prop_object *dictionary, unsigned capacity);
prop_object_iterator *prop_dictionary_iterator(prop_object *dictionary);
prop_array *prop_dictionary_all_keys(prop_object *dictionary); /* the key symbols */

prop_object *prop_dictionary_get(prop_object *dictionary, const char *key);
prop_object *prop_dictionary_get_keysym(prop_object *dictionary, prop_object *keysym);
/*
 * False when the dictionary is immutable, the key too long, or there is no memory; then the
 * dictionary is unchanged.
 */
bool prop_dictionary_set(prop_object *dictionary, const char *key, prop_object *value);
bool prop_dictionary_set_keysym(prop_object *dictionary, prop_object *keysym, prop_object *value);
void prop_dictionary_remove(prop_object *dictionary, const char *key);
void prop_dictionary_remove_keysym(prop_object *dictionary, prop_object *keysym);

bool prop_dictionary_equals(prop_object *, prop_object *);

const char *prop_dictionary_keysym_value(prop_object *keysym);
const char *prop_dictionary_keysym_cstring_nocopy(prop_object *keysym);
bool prop_dictionary_keysym_equals(prop_object *, prop_object *);

/* An XML text from kern_malloc(), and back. Null: no memory, or not a dictionary's text. */
char *prop_dictionary_externalize(prop_object *dictionary);
prop_dictionary *prop_dictionary_internalize(const char *text);
}
