/* Ends the run for something that real hardware would let pass silently; printf's format. */
#pragma once

namespace board
{

[[noreturn]] void kernel_bug(const char *format, ...) __attribute__((format(printf, 1, 2)));

} // namespace board
