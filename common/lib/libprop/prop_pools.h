/* Where objects come from, but for the two booleans. Their contents come from kern_malloc(). */
#pragma once

struct pool;

extern "C" {
extern pool _prop_string_pool;
extern pool _prop_number_pool;
extern pool _prop_data_pool;
extern pool _prop_dictionary_pool;
extern pool _prop_array_pool;

/* Key symbols with up to that many bytes of text. */
extern pool _prop_dictionary_keysym16_pool;
extern pool _prop_dictionary_keysym32_pool;
extern pool _prop_dictionary_keysym128_pool;
}
