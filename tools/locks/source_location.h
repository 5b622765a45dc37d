/* clang 14 has no `std::source_location` with gcc's library. The check of lock rules needs one that
 * compiles, not one that knows anything. */
#pragma once

namespace std
{
struct source_location {
    static constexpr source_location current() { return {}; }
    constexpr const char *file_name() const { return ""; }
    constexpr const char *function_name() const { return ""; }
    constexpr unsigned line() const { return 0; }
};
} // namespace std
