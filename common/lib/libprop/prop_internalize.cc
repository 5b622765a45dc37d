/*
 * Builds a property list from its XML text. After the prolog and the plist tag, the name of an
 * element picks its function from a table, and the members of containers are read in a loop. Open
 * containers are linked to their parents through `pc_next`, so nesting needs neither recursion nor
 * a separate stack. The context describes the tag found last, so whatever is needed of a tag must
 * be used before the next one is searched. A value belongs to its container as soon as it is made,
 * so releasing the root discards a tree that is half read.
 */
#include "libprop/prop_internalize.h"

#include "kern/alloc/kern_malloc.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"
#include "libprop/prop_base64.h"
#include "libprop/prop_keysym.h"

using context_t = prop_object_internalize_context;

/*
 * One function for each element. It is called behind the start tag, and leaves the cursor
 * behind the element; of a container it only reads the start. It returns a new object, or
 * null for a bad text.
 */

static prop_object *_prop_bool_internalize(context_t *context)
{
    // Only "true" and "false" lead here from the table, so the first letter decides. The form with
    // separate start and end tags is refused.
    return context->poic_is_empty_element ? prop_bool_create(context->poic_tagname[0] == 't')
                                          : nullptr;
}

static prop_object *_prop_number_internalize(context_t *context)
{
    const char *text = context->poic_cursor;
    if (context->poic_is_empty_element || context->poic_attr_name)
        return nullptr;
    // The prefix carries the sort of the number: "0x10" becomes an unsigned 16, "16" a signed one.
    // This matches what the writer produces.
    bool is_unsigned = text[0] == '0' && text[1] == 'x';
    char *end;
    std::uint64_t value = is_unsigned ? strtoull(text, &end, 0) : strtoll(text, &end, 0);
    context->poic_cursor = end;
    // No digits leave `end` at the start. Other characters behind the digits make the search for
    // the end tag fail.
    if (end == text || !_prop_object_internalize_find_tag(context, "integer", PROP_TAG_END))
        return nullptr;
    return is_unsigned ? prop_number_create_unsigned(value) : prop_number_create_signed(value);
}

static prop_object *_prop_string_internalize(context_t *context)
{
    std::size_t length;
    if (context->poic_is_empty_element)
        return prop_string_create();
    // The first pass has no target: it measures the text and leaves the cursor where it is, so
    // that the second pass can read the same characters into a buffer of the right size.
    if (context->poic_attr_name ||
        !_prop_object_internalize_decode_string(context, nullptr, 0, &length))
        return nullptr;
    auto *text = kern_malloc_array<char>(length + 1);
    if (!text)
        return nullptr;
    text[length] = '\0';
    if (!_prop_object_internalize_decode_string(context, text, length, &length) ||
        !_prop_object_internalize_find_tag(context, "string", PROP_TAG_END)) {
        kern_free(text);
        return nullptr;
    }
    // The buffer is handed on here; this function frees it only on the failures above.
    return _prop_string_instantiate(text, length);
}

/* The size that a data element may announce has to be the real one. */
static bool announces(const context_t *context, std::size_t size)
{
    if (!context->poic_attr_name)
        return true;
    char *end;
    // The number has to fill the whole attribute value, so "12x" is refused for 12 bytes. An empty
    // value would read as 0 and pass for empty data, hence the check of its length.
    return _prop_object_internalize_match(context->poic_attr_name, context->poic_attr_name_len,
                                          "size") &&
           strtoul(context->poic_attr_value, &end, 0) == size &&
           end == context->poic_attr_value + context->poic_attr_value_len &&
           context->poic_attr_value_len > 0;
}

static prop_object *_prop_data_internalize(context_t *context)
{
    if (context->poic_is_empty_element)
        return prop_data_create_copy(nullptr, 0);
    std::size_t size;
    const char *text = context->poic_cursor;
    const char *end = base64_decode(text, nullptr, &size);
    // The size is compared now, because finding the end tag replaces the attribute in the context.
    if (!end || !announces(context, size))
        return nullptr;
    context->poic_cursor = end;
    // The end tag is checked before memory is taken, so a bad text leaves nothing to free.
    if (!_prop_object_internalize_find_tag(context, "data", PROP_TAG_END))
        return nullptr;
    if (size == 0)
        return prop_data_create_copy(nullptr, 0);
    void *bytes = kern_malloc(size, 0);
    if (!bytes)
        return nullptr;
    base64_decode(text, bytes, &size);
    return _prop_data_instantiate(bytes, size);
}

static prop_object *_prop_array_internalize(context_t *context)
{
    return context->poic_attr_name ? nullptr : prop_array_create();
}

static prop_object *_prop_dictionary_internalize(context_t *context)
{
    return context->poic_attr_name ? nullptr : prop_dictionary_create();
}

struct internalizer {
    const char *tag;
    prop_object *(*internalize)(context_t *);
};

// These are the elements that may stand as a value. Another name, such as "key" in an array, finds
// no entry and fails the whole text.
static constexpr internalizer _prop_object_internalizer_table[] = {
    {"array", _prop_array_internalize},     {"true", _prop_bool_internalize},
    {"false", _prop_bool_internalize},      {"data", _prop_data_internalize},
    {"dict", _prop_dictionary_internalize}, {"integer", _prop_number_internalize},
    {"string", _prop_string_internalize},
};

static prop_object *_prop_object_internalize_by_tag(context_t *context)
{
    for (const internalizer &entry : _prop_object_internalizer_table)
        if (_prop_object_internalize_match(context->poic_tagname, context->poic_tagname_len,
                                           entry.tag))
            return entry.internalize(context);
    return nullptr;
}

/* From behind "<key>" to behind the value's start tag. */
static bool read_key(context_t *context, char (&key)[PDK_MAXKEY + 1])
{
    std::size_t length;
    // The decoder gets room for PDK_MAXKEY bytes and fails on more, so the NUL still fits into the
    // array of one byte more.
    if (context->poic_is_empty_element ||
        !_prop_object_internalize_match(context->poic_tagname, context->poic_tagname_len, "key") ||
        !_prop_object_internalize_decode_string(context, key, PDK_MAXKEY, &length))
        return false;
    key[length] = '\0';
    return _prop_object_internalize_find_tag(context, "key", PROP_TAG_END) &&
           _prop_object_internalize_find_tag(context, nullptr, PROP_TAG_START);
}

/*
 * One value of a container, whose first tag has been found. The container gets it at once, even
 * when it is a container that is still to be filled: so everything hangs on the root.
 */
static prop_object *read_member(context_t *context, prop_container *container)
{
    char key[PDK_MAXKEY + 1];
    bool in_dictionary = prop_as<prop_dictionary>(container);
    if (in_dictionary && !read_key(context, key))
        return nullptr;
    prop_object *value = _prop_object_internalize_by_tag(context);
    if (!value)
        return nullptr;
    bool kept = in_dictionary ? prop_dictionary_set(container, key, value)
                              : prop_array_add(container, value);
    // Drops the reference from creation. A value that was kept lives on through its container, so
    // the caller gets a pointer without a reference of its own; one that was refused goes away
    // here.
    prop_object_release(value);
    return kept ? value : nullptr;
}

/* What stands between a container's tags, and the end tag. */
static bool read_members(context_t *context, prop_container *container)
{
    // The root has no parent, and this null ends the loop. In an array that holds a dictionary,
    // "</dict>" leads back to the array and "</array>" to null.
    container->pc_next = nullptr;
    while (container) {
        if (!_prop_object_internalize_find_tag(context, nullptr, PROP_TAG_EITHER))
            return false;
        if (context->poic_tag_type == PROP_TAG_END) {
            if (!_prop_object_internalize_match(context->poic_tagname, context->poic_tagname_len,
                                                prop_as<prop_array>(container) ? "array" : "dict"))
                return false;
            container = container->pc_next;
            continue;
        }
        prop_object *value = read_member(context, container);
        if (!value)
            return false;
        // An empty element has no end tag to wait for. The flag still belongs to the container's
        // own tag, since its function reads no further.
        if (prop_is_container(value) && !context->poic_is_empty_element) {
            auto *inner = static_cast<prop_container *>(value);
            inner->pc_next = container;
            container = inner;
        }
    }
    return true;
}

static bool find_start(context_t *context, const char *root)
{
    // The one attribute allowed on the plist tag is "version"; its value is not looked at.
    return _prop_object_internalize_find_tag(context, "plist", PROP_TAG_START) &&
           !context->poic_is_empty_element &&
           (!context->poic_attr_name ||
            _prop_object_internalize_match(context->poic_attr_name, context->poic_attr_name_len,
                                           "version")) &&
           _prop_object_internalize_find_tag(context, root, PROP_TAG_START);
}

static prop_object *_prop_generic_internalize(const char *text, const char *root)
{
    context_t context;
    if (!_prop_object_internalize_prolog(&context, text) || !find_start(&context, root))
        return nullptr;
    // The root tag was matched as "dict" or "array" before, so the object is a container and the
    // cast holds.
    auto *container = static_cast<prop_container *>(_prop_object_internalize_by_tag(&context));
    if (!container)
        return nullptr;
    // An empty root such as "<dict/>" has no members to read, but the closing plist tag is still
    // required.
    if ((context.poic_is_empty_element || read_members(&context, container)) &&
        _prop_object_internalize_find_tag(&context, "plist", PROP_TAG_END))
        return container;
    prop_object_release(container);
    return nullptr;
}

prop_dictionary *prop_dictionary_internalize(const char *text)
{
    return prop_as<prop_dictionary>(_prop_generic_internalize(text, "dict"));
}

prop_array *prop_array_internalize(const char *text)
{
    return prop_as<prop_array>(_prop_generic_internalize(text, "array"));
}
