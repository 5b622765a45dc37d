/*
 * Writes a dictionary or an array as an XML property list into one growing buffer. A loop walks
 * the tree: entering a container locks it and writes its start tag, leaving it writes the end tag
 * and unlocks it, and the containers around it wait on a stack. The text goes through
 * _prop_object_externalize_append(), which does nothing once the buffer is null. After a failure
 * the walk therefore just unwinds, releasing the locks, and the result is null.
 */
#include "libprop/prop_externalize.h"

#include "kern/alloc/kern_malloc.h"
#include "lib/libkern/string.h"
#include "libprop/prop_array.h"
#include "libprop/prop_dictionary.h"
#include "libprop/prop_stack.h"

using context_t = prop_object_externalize_context;

static void give_up_text(context_t *context)
{
    if (context->poec_buf)
        kern_free(context->poec_buf);
    context->poec_buf = nullptr;
}

// Doubles the capacity until the addition fits. With 256 bytes of which 250 are used, 300 more
// need 1024, as 512 would leave only 262. The capacity must not be zero, or doubling would not
// end.
static bool externalize_grow(context_t *context, std::size_t length)
{
    std::size_t capacity = context->poec_capacity;
    while (capacity - context->poec_len < length)
        capacity *= 2;
    auto *larger = static_cast<char *>(kern_realloc(context->poec_buf, capacity, 0));
    if (!larger) {
        give_up_text(context);
        return false;
    }
    context->poec_buf = larger;
    context->poec_capacity = capacity;
    return true;
}

char *_prop_object_externalize_append(context_t *context, std::size_t length)
{
    if (!context->poec_buf)
        return nullptr;
    // The length stays within the capacity, so the subtraction cannot wrap, as a sum of the two
    // lengths could. Growing may move the buffer: a place returned earlier must not be used after
    // another append.
    if (context->poec_capacity - context->poec_len < length && !externalize_grow(context, length))
        return nullptr;
    char *place = context->poec_buf + context->poec_len;
    context->poec_len += length;
    return place;
}

static void externalize_append(context_t *context, const char *text, std::size_t length)
{
    if (char *place = _prop_object_externalize_append(context, length))
        memcpy(place, text, length);
}

void _prop_object_externalize_append_char(context_t *context, char c)
{
    externalize_append(context, &c, 1);
}

void _prop_object_externalize_append_cstring(context_t *context, const char *text)
{
    externalize_append(context, text, strlen(text));
}

// Copies the stretches between special characters whole and replaces each special one, so "a<b" is
// appended as "a", "&lt;" and "b".
void _prop_object_externalize_append_encoded_cstring(context_t *context, const char *text)
{
    for (;;) {
        std::size_t plain = strcspn(text, "<>&");
        externalize_append(context, text, plain);
        text += plain;
        if (!*text)
            return;
        _prop_object_externalize_append_cstring(context, *text == '<'   ? "&lt;"
                                                         : *text == '>' ? "&gt;"
                                                                        : "&amp;");
        text++;
    }
}

static void indent(context_t *context)
{
    if (char *place = _prop_object_externalize_append(context, context->poec_depth))
        memset(place, '\t', context->poec_depth);
}

static void append_tag(context_t *context, const char *opening, const char *name,
                       const char *closing)
{
    _prop_object_externalize_append_cstring(context, opening);
    _prop_object_externalize_append_cstring(context, name);
    _prop_object_externalize_append_cstring(context, closing);
}

// Ends no line, because the text of a simple element follows directly. For the same reason the end
// tag is not indented by its own function; a container's end does that itself.
void _prop_object_externalize_start_tag(context_t *context, const char *name)
{
    indent(context);
    append_tag(context, "<", name, ">");
}

void _prop_object_externalize_end_tag(context_t *context, const char *name)
{
    append_tag(context, "</", name, ">\n");
}

void _prop_object_externalize_empty_tag(context_t *context, const char *name)
{
    indent(context);
    append_tag(context, "<", name, "/>\n");
}

void _prop_object_externalize_string(context_t *context, const char *text)
{
    if (!*text) {
        _prop_object_externalize_empty_tag(context, "string");
        return;
    }
    _prop_object_externalize_start_tag(context, "string");
    _prop_object_externalize_append_encoded_cstring(context, text);
    _prop_object_externalize_end_tag(context, "string");
}

static const char *externalize_tag_of(const prop_container *container)
{
    return container->po_type == prop_dictionary::kind ? "dict" : "array";
}

/* The start of a container. Its lock is held until its end is written. */
static void externalize_enter(context_t *context, prop_container *container, prop_stack_elem *level,
                              prop_stack *outer) UNCHECKED_LOCKS
{
    rw_enter(&container->pc_lock, RW_READER);
    // The count is read under the lock. An empty container becomes a single tag and does not
    // become the current level, so its lock is released at once.
    if (container->pc_count == 0) {
        rw_exit(&container->pc_lock);
        _prop_object_externalize_empty_tag(context, externalize_tag_of(container));
        return;
    }
    // When the push fails, `level` is still the outer container with its lock held. Giving up the
    // text makes write_tree() leave it and those around it.
    if (level->object && !_prop_stack_push(outer, *level)) {
        rw_exit(&container->pc_lock);
        give_up_text(context);
        return;
    }
    *level = {container, nullptr, 0};
    _prop_object_externalize_start_tag(context, externalize_tag_of(container));
    _prop_object_externalize_append_char(context, '\n');
    context->poec_depth++;
}

static void externalize_leave(context_t *context, prop_stack_elem *level,
                              prop_stack *outer) UNCHECKED_LOCKS
{
    // The depth goes down before the end tag is indented, which puts it in the column of the start
    // tag.
    context->poec_depth--;
    indent(context);
    _prop_object_externalize_end_tag(context, externalize_tag_of(level->object));
    // The tag name was taken from the container above, while it was still locked. This runs after
    // a failure too, when nothing is written but the lock has to go.
    rw_exit(&level->object->pc_lock);
    if (!_prop_stack_pop(outer, level))
        level->object = nullptr;
}

static void write_tree(context_t *context, prop_object *object)
{
    prop_stack outer;
    _prop_stack_init(&outer);
    prop_stack_elem level = {}; /* the innermost container that is being written */

    do {
        if (prop_is_container(object))
            externalize_enter(context, static_cast<prop_container *>(object), &level, &outer);
        else
            object->po_type->externalize(context, object);

        // One finished container may also be the last value of the one around it, so several can
        // end here in a row.
        while (level.object && (level.index == level.object->pc_count || !context->poec_buf))
            externalize_leave(context, &level, &outer);
        if (level.object) {
            // The index moves on before the value is visited, so that coming back from an inner
            // container continues with the next entry. The entry stays valid because the container
            // is locked.
            const prop_entry &entry = level.object->pc_entries[level.index++];
            // Without a key symbol, as in an array, only the value is written.
            if (const char *key = prop_dictionary_keysym_value(entry.pe_key)) {
                _prop_object_externalize_start_tag(context, "key");
                _prop_object_externalize_append_encoded_cstring(context, key);
                _prop_object_externalize_end_tag(context, "key");
            }
            object = entry.pe_value;
        }
    } while (level.object);
}

static char *externalize(prop_container *container)
{
    static constexpr std::size_t INITIAL_CAPACITY = 256;
    static constexpr char header[] =
        "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
        "<!DOCTYPE plist PUBLIC \"-//Apple Computer//DTD PLIST 1.0//EN\" "
        "\"http://www.apple.com/DTDs/PropertyList-1.0.dtd\">\n"
        "<plist version=\"1.0\">\n";
    static constexpr char footer[] = "</plist>\n";

    if (!container)
        return nullptr;
    // If this allocation fails the buffer is null from the start, and the calls below fall through
    // to a null result.
    context_t context = {kern_malloc_array<char>(INITIAL_CAPACITY), INITIAL_CAPACITY, 0, 0};
    _prop_object_externalize_append_cstring(&context, header);
    write_tree(&context, container);
    // The pieces before are appended without a NUL, so this one ends the whole text: nine
    // characters and the NUL make ten bytes.
    externalize_append(&context, footer, sizeof(footer)); /* with its NUL */
    return context.poec_buf;
}

char *prop_dictionary_externalize(prop_object *dictionary)
{
    return externalize(prop_as<prop_dictionary>(dictionary));
}

char *prop_array_externalize(prop_object *array)
{
    return externalize(prop_as<prop_array>(array));
}
