/* A string from a printf format. */
#pragma once

#include <string>

namespace board
{

[[gnu::format(printf, 1, 2)]] std::string text(const char *format, ...);

} // namespace board
