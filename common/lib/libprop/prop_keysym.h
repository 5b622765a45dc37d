/* Key symbols: the keys of dictionaries. Equal keys of all dictionaries are one object. */
#pragma once

#include "libprop/prop_interned.h"
#include <cstddef>

struct prop_dictionary_keysym : prop_interned {
    static constexpr const prop_kind *kind = &_prop_object_type_dict_keysym;

    std::uint32_t pdk_size; /* of this record with the text, but without its NUL */
    char pdk_key[];
};

constexpr std::size_t keysym_size(std::size_t length)
{
    return sizeof(prop_dictionary_keysym) + length + 1;
}

inline constexpr std::size_t PDK_MAXKEY = 128;

/* With a reference for the caller. Null: the key is too long, or no memory. */
prop_dictionary_keysym *_prop_dict_keysym_alloc(const char *key);
