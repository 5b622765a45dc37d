/*
 * Has vasprintf allocate as much as the text needs, so its length has no fixed limit; if that
 * fails, the bare format is returned.
 */
#include "machine/text.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>

namespace board
{

std::string text(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    char *formatted = nullptr;
    const int length = vasprintf(&formatted, format, arguments);
    va_end(arguments);
    if (length < 0)
        return format;
    std::string result(formatted, length);
    std::free(formatted);
    return result;
}

} // namespace board
