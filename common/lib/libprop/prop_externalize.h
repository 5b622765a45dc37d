/*
 * Writing the XML form of property lists. Each element ends its line and is indented by its
 * depth. Once there is no memory for the text, nothing more is written, and the whole fails.
 */
#pragma once

#include <cstddef>
#include <cstdint>

struct prop_object;

struct prop_object_externalize_context {
    char *poec_buf; /* from kern_malloc(); null after a failure */
    std::size_t poec_capacity;
    std::size_t poec_len;
    std::uint32_t poec_depth;
};

/* Room for that many bytes at the end of the text, which the caller fills; or null. */
char *_prop_object_externalize_append(prop_object_externalize_context *, std::size_t length);

void _prop_object_externalize_append_char(prop_object_externalize_context *, char);
void _prop_object_externalize_append_cstring(prop_object_externalize_context *, const char *);
void _prop_object_externalize_append_encoded_cstring(prop_object_externalize_context *,
                                                     const char *);

void _prop_object_externalize_start_tag(prop_object_externalize_context *, const char *name);
void _prop_object_externalize_end_tag(prop_object_externalize_context *, const char *name);
void _prop_object_externalize_empty_tag(prop_object_externalize_context *, const char *name);

void _prop_object_externalize_string(prop_object_externalize_context *, const char *text);
