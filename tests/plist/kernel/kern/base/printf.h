/* The host's own. */
#pragma once

#include <cstdarg>
#include <cstddef>

extern "C" {
/* Both have C linkage, so calls resolve to the host's C library. */
int snprintf(char *buffer, std::size_t size, const char *format, ...) noexcept;
int vsnprintf(char *buffer, std::size_t size, const char *format, va_list) noexcept;
}
