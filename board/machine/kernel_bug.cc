/*
 * Formats the message, cut to 511 characters, and throws it as run_stopped, so control does not
 * return to the caller.
 */
#include "machine/kernel_bug.h"

#include "machine/device.h"

#include <cstdarg>
#include <cstdio>

namespace board
{

void kernel_bug(const char *format, ...)
{
    char text[512];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof(text), format, values);
    va_end(values);
    throw run_stopped(stop_reason::kernel_bug, text);
}

} // namespace board
