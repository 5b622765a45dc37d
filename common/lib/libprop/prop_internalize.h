/*
 * Reading the XML form of property lists. The texts come from programs: nothing about them is
 * taken for granted but the NUL at their end.
 */
#pragma once

#include <cstddef>
#include <cstdint>

struct prop_object;

/* A tag that is found, or wanted. */
enum prop_tag_type : std::uint32_t {
    PROP_TAG_START = 0,
    PROP_TAG_END = 1,
    PROP_TAG_EITHER = 2,
};

/* The tag found last, as parts of the text, and where to go on: behind it. */
struct prop_object_internalize_context {
    const char *poic_cursor;
    const char *poic_tagname;
    std::size_t poic_tagname_len;
    const char *poic_attr_name; /* null: no attribute; there is one at most */
    std::size_t poic_attr_name_len;
    const char *poic_attr_value;
    std::size_t poic_attr_value_len;
    bool poic_is_empty_element;
    prop_tag_type poic_tag_type;
};

constexpr bool prop_is_space(char c)
{
    return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}

/* Goes to the first tag: past the declarations and comments before it. */
bool _prop_object_internalize_prolog(prop_object_internalize_context *, const char *text);

/*
 * False unless the next thing but white space and comments is a tag of that sort and, if one is
 * given, of that name.
 */
bool _prop_object_internalize_find_tag(prop_object_internalize_context *, const char *name,
                                       prop_tag_type);

bool _prop_object_internalize_match(const char *text, std::size_t length, const char *name);

/*
 * Reads character data up to the next '<', and goes there when it has a target. Without one
 * it only counts. There is no NUL behind what it stores. False: a bad text, or no room.
 */
bool _prop_object_internalize_decode_string(prop_object_internalize_context *, char *target,
                                            std::size_t size, std::size_t *length);
