/*
 * Splits an option's text at commas into fields and converts their values. next() moves through
 * the text and remembers the current part, which refuse() quotes, so a field should be checked
 * before the next one is fetched. The fields are views, so the text must outlive them.
 */
#include "machine/option_fields.h"

#include <charconv>
#include <stdexcept>
#include <string>

namespace board
{

option_field option_fields::next()
{
    std::size_t end = rest_.find(',');
    part_ = rest_.substr(0, end);
    // "a=1,b" gives a with value 1, then b with an empty value, and then done() is true.
    rest_ = end == rest_.npos ? std::string_view() : rest_.substr(end + 1);
    std::size_t equals = part_.find('=');
    if (equals == part_.npos)
        return {part_, {}};
    return {part_.substr(0, equals), part_.substr(equals + 1)};
}

void option_fields::refuse(std::string_view why) const
{
    throw std::runtime_error(std::string(text_) + ": " + std::string(why) + ": \"" +
                             std::string(part_) + "\"");
}

std::uint64_t option_fields::number(const option_field &f, std::uint64_t least,
                                    std::uint64_t most) const
{
    std::string_view digits = f.value;
    int base = digits.starts_with("0x") ? 16 : 10;
    if (base == 16)
        digits.remove_prefix(2);
    std::uint64_t value = 0;
    const char *end = digits.data() + digits.size();
    auto [at, error] = std::from_chars(digits.data(), end, value, base);
    // from_chars stops at the first foreign character, so "12x" fails on the end, while an empty
    // value or a bare "0x" is an error.
    if (error != std::errc() || at != end || value < least || value > most)
        refuse("not a number that fits");
    return value;
}

std::uint64_t option_fields::size(const option_field &f) const
{
    unsigned shift = 0;
    option_field digits = f;
    if (!f.value.empty()) {
        char unit = f.value.back();
        shift = unit == 'K' ? 10 : unit == 'M' ? 20 : unit == 'G' ? 30 : 0;
        if (shift)
            digits.value.remove_suffix(1);
    }
    // The limit is shifted down first so that shifting the result up cannot overflow: "4K" is read
    // as 4 and gives 4096. Zero is refused.
    return number(digits, 1, std::uint64_t(std::numeric_limits<std::int64_t>::max()) >> shift)
           << shift;
}

std::pair<std::uint64_t, std::uint64_t> option_fields::range(const option_field &f) const
{
    std::size_t dash = f.value.find('-');
    std::uint64_t first = number({f.name, f.value.substr(0, dash)});
    // "5" gives 5 to 5; "5-" has an empty second half and is refused.
    std::uint64_t last = dash == f.value.npos ? first : number({f.name, f.value.substr(dash + 1)});
    if (last < first)
        refuse("ends before it begins");
    return {first, last};
}

} // namespace board
