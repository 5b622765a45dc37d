/* Reads the value of an option that consists of parts: NAME or NAME=VALUE, with commas. */
#pragma once

#include <cstdint>
#include <limits>
#include <string_view>
#include <utility>

namespace board
{

struct option_field {
    std::string_view name;
    std::string_view value;
};

class option_fields
{
public:
    explicit option_fields(std::string_view text) : text_(text), rest_(text) {}

    bool done() const { return rest_.empty(); }
    option_field next();

    /* Decimal, or hexadecimal after 0x. */
    std::uint64_t number(const option_field &, std::uint64_t least = 0,
                         std::uint64_t most = std::numeric_limits<std::int64_t>::max()) const;
    /* The same with K, M or G behind it. */
    std::uint64_t size(const option_field &) const;
    /* One number, or two with a dash. */
    std::pair<std::uint64_t, std::uint64_t> range(const option_field &) const;

    /* Throws std::runtime_error with the part that was read last. */
    [[noreturn]] void refuse(std::string_view why) const;

private:
    std::string_view text_;
    std::string_view rest_;
    std::string_view part_;
};

} // namespace board
