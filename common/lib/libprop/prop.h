/*
 * Property lists: dictionaries, arrays, strings, data, numbers and booleans that the kernel
 * keeps for devices and exchanges with programs. Every object counts its references; a
 * container holds one of each value.
 */
#pragma once

#include <cstdint>

struct prop_dictionary;
struct prop_number;

extern "C" {
prop_number *prop_number_create_unsigned(std::uint64_t);
bool prop_dictionary_get_bool(prop_dictionary *, const char *key, bool *value); /* false: none */
bool prop_dictionary_set(prop_dictionary *, const char *key, void *value);
void prop_object_release(void *);
}
