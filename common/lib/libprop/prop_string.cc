/*
 * Makes strings of two sorts. Immutable ones live in a tree ordered by text, so that asking for
 * the same text again yields the same object with one more reference; mutable ones stay outside
 * the tree and own a text that grows by appending. Creation searches the tree first and builds an
 * object only when nothing is found, and the last release takes an immutable string out again.
 */
#include "libprop/prop_string.h"

#include "kern/alloc/kern_malloc.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "libprop/prop_externalize.h"
#include "libprop/prop_pools.h"
#include <cstdarg>
#include <utility>

// Reads ps_text directly, so a string in the tree must have a text. The only strings without one
// are mutable and never get there.
struct by_text {
    static int compare(const prop_string &a, const char *text) { return strcmp(a.ps_text, text); }
    static int compare(const prop_string &a, const prop_string &b) { return compare(a, b.ps_text); }
};

/* The immutable ones. */
static constinit interned_tree<prop_string, by_text> _prop_string_tree;

/* The two texts in memory of their own. */
static char *string_join(const char *first, std::size_t first_size, const char *second,
                         std::size_t second_size)
{
    auto *text = kern_malloc_array<char>(first_size + second_size + 1);
    if (!text)
        return nullptr;
    memcpy(text, first, first_size);
    memcpy(text + first_size, second, second_size);
    text[first_size + second_size] = '\0';
    return text;
}

// Leaves the tree alone, so it also serves for a string that was never put in.
static void free_string(prop_string *string)
{
    if (string->ps_text)
        kern_free(string->ps_text);
    prop_object_free(string);
}

/* Takes the text over, even when there is no memory for the object. */
static prop_string *string_alloc(char *text, std::size_t length, bool is_mutable)
{
    auto *string = prop_object_alloc<prop_string>();
    if (!string) {
        if (text)
            kern_free(text);
        return nullptr;
    }
    string->ps_text = text;
    string->ps_size = length;
    string->ps_mutable = is_mutable;
    return string;
}

// Called by object_drop() with the mutex of the tree held, which is what makes removal from the
// tree possible here.
static void _prop_string_free(prop_object *object)
{
    auto *string = static_cast<prop_string *>(object);
    if (!string->ps_mutable)
        _prop_string_tree.remove(string);
    free_string(string);
}

static void _prop_string_externalize(prop_object_externalize_context *context, prop_object *object)
{
    _prop_object_externalize_string(context, prop_string_value(object));
}

static bool _prop_string_equals(prop_object *a, prop_object *b)
{
    return prop_string_compare(a, b) == 0;
}

constinit const prop_kind _prop_object_type_string = {
    .type_code = PROP_TYPE_STRING,
    .objects = &_prop_string_pool,
    .lock = &_prop_string_tree.mutex,
    .free = _prop_string_free,
    .externalize = _prop_string_externalize,
    .equals = _prop_string_equals,
};

/* For a text that nobody had a string of a moment ago. */
static prop_string *string_insert(char *text, std::size_t length)
{
    prop_string *string = string_alloc(text, length, false);
    if (!string)
        return nullptr;
    // Another thread may have added the same text since the search. The tree then returns that
    // string, and ours, which never got in, is thrown away together with its text.
    prop_string *found = _prop_string_tree.insert(string);
    if (found != string)
        free_string(string);
    return found;
}

// Takes over a terminated text from kern_malloc(), with its length not counting the terminator.
// The text ends up in the new string or is freed, also when memory runs out.
prop_string *_prop_string_instantiate(char *text, std::size_t length)
{
    prop_string *found = _prop_string_tree.find(text);
    if (!found)
        return string_insert(text, length);
    kern_free(text);
    return found;
}

prop_string *prop_string_create()
{
    // No text is allocated until something is appended; prop_string_value() gives "" in the
    // meantime.
    return string_alloc(nullptr, 0, true);
}

prop_string *prop_string_create_cstring(const char *text)
{
    KASSERT_TEXT(text, "str != ((void *)0)");
    std::size_t length = strlen(text);
    char *copy = string_join(text, length, "", 0);
    return copy ? string_alloc(copy, length, true) : nullptr;
}

prop_string *prop_string_create_copy(const char *text)
{
    KASSERT_TEXT(text, "str != ((void *)0)");
    // The search already counts a reference for the caller, so a text that is known costs no
    // memory.
    if (prop_string *found = _prop_string_tree.find(text))
        return found;
    std::size_t length = strlen(text);
    char *copy = string_join(text, length, "", 0);
    return copy ? string_insert(copy, length) : nullptr;
}

prop_string *prop_string_create_nocopy(const char *text)
{
    // Copies all the same, so the caller may change or free the text afterwards.
    return prop_string_create_copy(text);
}

prop_string *prop_string_create_cstring_nocopy(const char *text)
{
    return prop_string_create_copy(text);
}

prop_string *prop_string_create_format(const char *format, ...)
{
    KASSERT_TEXT(format, "fmt != ((void *)0)");
    va_list args;
    va_start(args, format);
    // A first pass only measures: "%d" with 42 gives 2, and 3 bytes are allocated.
    int length = vsnprintf(nullptr, 0, format, args);
    va_end(args);
    if (length < 0)
        return nullptr;
    auto *text = kern_malloc_array<char>(std::size_t(length) + 1);
    if (!text)
        return nullptr;
    // Started anew, because the first pass has used up the arguments.
    va_start(args, format);
    vsnprintf(text, std::size_t(length) + 1, format, args);
    va_end(args);
    return _prop_string_instantiate(text, length);
}

prop_string *prop_string_copy(prop_object *object)
{
    auto *string = prop_as<prop_string>(object);
    // Something that is not a string is null by now and comes back as null from the mutable copy.
    // A mutable string needs a duplicate, as sharing it would let one holder change the text of
    // the other.
    if (!string || string->ps_mutable)
        return prop_string_copy_mutable(string);
    prop_object_retain(string);
    return string;
}

prop_string *prop_string_copy_mutable(prop_object *string)
{
    const char *text = prop_string_value(string);
    return text ? prop_string_create_cstring(text) : nullptr;
}

std::size_t prop_string_size(prop_object *object)
{
    auto *string = prop_as<prop_string>(object);
    return string ? string->ps_size : 0;
}

bool prop_string_mutable(prop_object *object)
{
    auto *string = prop_as<prop_string>(object);
    return string && string->ps_mutable;
}

// The text still belongs to the string. Appending to a mutable string frees it, so the pointer
// must not be kept across that or past the last reference.
const char *prop_string_value(prop_object *object)
{
    auto *string = prop_as<prop_string>(object);
    if (!string)
        return nullptr;
    return string->ps_text ? string->ps_text : "";
}

const char *prop_string_cstring_nocopy(prop_object *string)
{
    return prop_string_value(string);
}

// The caller owns the result and gives it back with kern_free().
char *prop_string_cstring(prop_object *string)
{
    const char *text = prop_string_value(string);
    return text ? string_join(text, prop_string_size(string), "", 0) : nullptr;
}

bool prop_string_copy_value(prop_object *object, void *buffer, std::size_t size)
{
    auto *string = prop_as<prop_string>(object);
    // The terminator is copied too, so "abc" needs a size of at least 4. When this fails, the
    // buffer is untouched.
    if (!string || !buffer || size <= string->ps_size)
        return false;
    memcpy(buffer, prop_string_value(string), string->ps_size + 1);
    return true;
}

bool prop_string_append(prop_object *string, prop_object *more)
{
    const char *text = prop_string_value(more);
    return text && prop_string_append_cstring(string, text);
}

bool prop_string_append_cstring(prop_object *object, const char *more)
{
    KASSERT_TEXT(more, "src != ((void *)0)");
    auto *string = prop_as<prop_string>(object);
    if (!string || !string->ps_mutable)
        return false;
    std::size_t length = strlen(more);
    // Joined in new memory before the old text is freed, so a string can be appended to itself,
    // and a failure leaves it unchanged.
    char *text = string_join(prop_string_value(string), string->ps_size, more, length);
    if (!text)
        return false;
    if (char *old = std::exchange(string->ps_text, text))
        kern_free(old);
    string->ps_size += length;
    return true;
}

bool prop_string_equals(prop_object *a, prop_object *b)
{
    return prop_equals_as<prop_string>(a, b);
}

bool prop_string_equals_string(prop_object *string, const char *text)
{
    return prop_string_compare_string(string, text) == 0;
}

bool prop_string_equals_cstring(prop_object *string, const char *text)
{
    return prop_string_equals_string(string, text);
}

int prop_string_compare(prop_object *a, prop_object *b)
{
    const char *text = prop_string_value(b);
    return text ? prop_string_compare_string(a, text) : PROP_NO_STRING;
}

// The text must not be null, as it goes straight to strcmp(); only the object is checked for its
// kind.
int prop_string_compare_string(prop_object *string, const char *text)
{
    const char *own = prop_string_value(string);
    return own ? strcmp(own, text) : PROP_NO_STRING;
}
