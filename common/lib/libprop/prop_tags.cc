/* Tags and character data: the part of reading that knows no objects. */
#include "lib/libkern/string.h"
#include "libprop/prop_internalize.h"

using context_t = prop_object_internalize_context;

// The comparison ends at the text's terminator, so a text shorter than the prefix is a mismatch
// and nothing behind its end is read.
static bool starts_with(const char *text, const char *prefix)
{
    return strncmp(text, prefix, strlen(prefix)) == 0;
}

static const char *skip_space(const char *text)
{
    while (prop_is_space(*text))
        text++;
    return text;
}

/* Behind the next such mark, or null. */
static const char *skip_past(const char *text, const char *mark)
{
    const char *found = strstr(text, mark);
    return found ? found + strlen(mark) : nullptr;
}

static const char *skip_comment(const char *text)
{
    // The search begins behind the opening four characters, so that their dashes cannot also close
    // the comment. Null stands for an unclosed comment and for any other markup that begins with
    // an exclamation mark.
    return starts_with(text, "<!--") ? skip_past(text + 4, "-->") : nullptr;
}

bool _prop_object_internalize_prolog(context_t *context, const char *text)
{
    // The XML declaration, the document type and comments may come in any order, or not at all.
    // The loop ends at the first other tag.
    for (;;) {
        text = skip_space(text);
        if (*text != '<')
            return false;
        if (starts_with(text, "<?xml ") || starts_with(text, "<!DOCTYPE plist"))
            text = skip_past(text, ">");
        else if (starts_with(text, "<!--"))
            text = skip_comment(text);
        else
            break;
        if (!text)
            return false;
    }
    context->poic_cursor = text;
    return true;
}

bool _prop_object_internalize_match(const char *text, std::size_t length, const char *name)
{
    // Names in the context are pieces of the text without a terminator. Comparing the lengths
    // first keeps memcmp() within both and makes "versions" differ from "version".
    return length == strlen(name) && memcmp(text, name, length) == 0;
}

/* From behind the tag's name: ` name="value">`. Returns where the '>' should be. */
static const char *read_attribute(context_t *context, const char *at)
{
    at = skip_space(at);
    context->poic_attr_name = at;
    while (*at && *at != '=' && !prop_is_space(*at))
        at++;
    context->poic_attr_name_len = at - context->poic_attr_name;
    // The terminator is tested first, so that at[1] is still inside the text.
    if (!*at || at[1] != '"')
        return nullptr;
    at += 2;
    const char *end = strchr(at, '"');
    if (!end)
        return nullptr;
    context->poic_attr_value = at;
    context->poic_attr_value_len = end - at;
    return end + 1;
}

bool _prop_object_internalize_find_tag(context_t *context, const char *name, prop_tag_type wanted)
{
    const char *at = skip_space(context->poic_cursor);
    while (at[0] == '<' && at[1] == '!') {
        // Comments may stand before a start tag, but where only an end tag will do they are
        // refused.
        if (wanted == PROP_TAG_END || !(at = skip_comment(at)))
            return false;
        at = skip_space(at);
    }
    if (*at++ != '<')
        return false;

    context->poic_tag_type = *at == '/' ? PROP_TAG_END : PROP_TAG_START;
    if (wanted != PROP_TAG_EITHER && wanted != context->poic_tag_type)
        return false;
    if (context->poic_tag_type == PROP_TAG_END)
        at++;

    context->poic_tagname = at;
    while (*at && *at != '/' && *at != '>' && !prop_is_space(*at))
        at++;
    context->poic_tagname_len = at - context->poic_tagname;
    // Without a name any tag will do, and the caller looks at the name in the context.
    if (name &&
        !_prop_object_internalize_match(context->poic_tagname, context->poic_tagname_len, name))
        return false;

    // Cleared for each tag, so that an attribute of an earlier one is not taken for its own.
    context->poic_attr_name = nullptr;
    context->poic_is_empty_element = *at == '/';
    if (*at == '/') {
        if (context->poic_tag_type == PROP_TAG_END)
            return false;
        at++;
    } else if (prop_is_space(*at)) {
        at = read_attribute(context, at);
    }
    // Behind an attribute only '>' may follow, so a second attribute is refused here.
    if (!at || *at != '>')
        return false;
    // The cursor moves only on success, so after a failure another tag can be tried at the same
    // place, though the tag's fields may have changed.
    context->poic_cursor = at + 1;
    return true;
}

/* The character that an entity stands for, or 0. */
static char decode_entity(const char *text, std::size_t *length)
{
    struct entity {
        const char *text;
        char c;
    };
    static constexpr entity entities[] = {
        {"&amp;", '&'}, {"&apos;", '\''}, {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'},
    };
    for (const entity &entity : entities) {
        if (starts_with(text, entity.text)) {
            *length = strlen(entity.text);
            return entity.c;
        }
    }
    return 0;
}

// Without a target this only counts and leaves the cursor, so a caller can measure, allocate and
// decode in a second call. "a&lt;b" takes 6 bytes of text and counts 3. No terminator is written.
bool _prop_object_internalize_decode_string(context_t *context, char *target, std::size_t size,
                                            std::size_t *length)
{
    const char *at = context->poic_cursor;
    std::size_t count = 0;
    while (*at != '<') {
        std::size_t taken = 1;
        char c = *at == '&' ? decode_entity(at, &taken) : *at;
        // A zero is either the end of the text before any '<' or an unknown entity, and both fail.
        if (!c || (target && count == size))
            return false;
        if (target)
            target[count] = c;
        count++;
        at += taken;
    }
    *length = count;
    if (target)
        context->poic_cursor = at;
    return true;
}
