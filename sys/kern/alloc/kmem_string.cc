/* Strings in memory of their own length, and buffers that may stand on the stack. */
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"

// The result goes to kmem_strfree(), which relies on a block of exactly the text's length and one
// byte.
char *kmem_asprintf(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    char *text;
    vasprintf(&text, format, arguments);
    va_end(arguments);
    return text;
}

// Takes exactly length + 1 bytes, the number kmem_strfree() will work out again. The source needs
// no end mark at that length.
static char *copy(const char *string, std::size_t length, unsigned flags)
{
    auto *text = kmem_alloc_array<char>(length + 1, flags);
    if (text) {
        memcpy(text, string, length);
        text[length] = '\0';
    }
    return text;
}

char *kmem_strdupsize(const char *string, std::size_t *size, unsigned flags)
{
    std::size_t length = strlen(string);
    // Set even if the allocation then fails.
    if (size)
        *size = length + 1;
    return copy(string, length, flags);
}

char *kmem_strndup(const char *string, std::size_t maximum, unsigned flags)
{
    KASSERT_TEXT(string, "str != NULL");
    KASSERT_TEXT(maximum != 0, "maxlen != 0");
    return copy(string, strnlen(string, maximum), flags);
}

// The text must be as long as when it was allocated: a '\0' written further forward gives a wrong
// size, and the check in kmem_free() panics.
void kmem_strfree(char *string)
{
    if (string)
        kmem_free(string, strlen(string) + 1);
}

void *kmem_tmpbuf_alloc(std::size_t size, void *stackbuf, std::size_t stackbufsize, unsigned flags)
{
    return size <= stackbufsize ? stackbuf : kmem_alloc(size, flags);
}

// The address alone tells whether there is anything to free.
void kmem_tmpbuf_free(void *buffer, std::size_t size, void *stackbuf)
{
    if (buffer != stackbuf)
        kmem_free(buffer, size);
}
