/*
 * Reads the steps of a dialogue with the console and plays them in order. Printed characters go to
 * printed(), which steps over an expected text once it has appeared; take_due() then hands out the
 * steps up to the next expectation. Both advance the same position, so a step is passed once.
 */
#include "cli/script.h"

#include <charconv>
#include <fstream>
#include <stdexcept>

namespace board
{

static char hexadecimal(std::string_view digits)
{
    // Two hexadecimal digits are at most 255, so the value cannot overflow. With "4g" the parsing
    // stops before the end, which is refused.
    unsigned char value = 0;
    const char *end = digits.data() + digits.size();
    if (digits.size() != 2 || std::from_chars(digits.data(), end, value, 16).ptr != end)
        throw std::runtime_error("\\x needs two hexadecimal digits");
    return char(value);
}

std::string unescape(std::string_view text)
{
    // A letter and its meaning share a position: t is at 2, and so is the tab.
    static constexpr std::string_view letters = "nrte", meanings = "\n\r\t\033";

    std::string result;
    for (std::size_t i = 0; i < text.size(); i++) {
        // A backslash at the very end has nothing to escape and stays.
        if (text[i] != '\\' || i + 1 == text.size()) {
            result += text[i];
            continue;
        }
        const char c = text[++i];
        if (c == 'x') {
            // substr may start right at the end of the text; it is then empty, and hexadecimal
            // refuses it.
            result += hexadecimal(text.substr(i + 1, 2));
            i += 2;
        } else {
            const std::size_t letter = letters.find(c);
            // Other characters stand for themselves, so two backslashes give one.
            result += letter == letters.npos ? c : meanings[letter];
        }
    }
    return result;
}

std::vector<script_step> read_script(const std::string &path)
{
    std::ifstream file(path);
    if (!file)
        throw std::runtime_error(path + ": cannot be read");

    std::vector<script_step> steps;
    std::string line;
    // Comments and empty lines are counted too, so the number in a complaint fits the file.
    for (int number = 1; std::getline(file, line); number++) {
        if (line.empty() || line[0] == '#')
            continue;
        // "expect " has 7 characters; without more there is no text to wait for.
        if (line.starts_with("expect ") && line.size() > 7)
            steps.push_back({script_step::expect, unescape(line.substr(7))});
        else if (line.starts_with("send "))
            steps.push_back({script_step::send, unescape(line.substr(5))});
        else if (line.starts_with("usb "))
            steps.push_back({script_step::usb, line.substr(4)});
        else if (line.starts_with("pause ") && line.size() > 6 &&
                 line.find_first_not_of("0123456789", 6) == line.npos)
            steps.push_back({script_step::pause, line.substr(6)});
        else if (line == "break")
            steps.push_back({script_step::send_break, ""});
        else
            throw std::runtime_error(
                path + ", line " + std::to_string(number) +
                ": expected `expect TEXT`, `send TEXT`, `break`, `pause MILLISECONDS` or "
                "`usb ORDER`");
    }
    return steps;
}

std::string_view script::awaited() const
{
    if (finished() || steps_[next_].what != script_step::expect)
        return {};
    return steps_[next_].text;
}

bool script::printed(char c)
{
    const std::string_view wanted = awaited();
    // What is printed while no text is awaited is not kept, so it cannot fulfil a later
    // expectation.
    if (wanted.empty())
        return false;
    seen_ += c;
    if (!seen_.ends_with(wanted)) {
        // Cuts only now and then: for a text of 5 characters, when 11 are kept, down to the last
        // 5. A match that has begun is within those.
        if (seen_.size() > 2 * wanted.size())
            seen_.erase(0, seen_.size() - wanted.size());
        return false;
    }
    // The next expectation starts afresh and cannot use characters of this one.
    seen_.clear();
    next_++;
    return true;
}

std::vector<script_step> script::take_due()
{
    std::vector<script_step> due;
    while (!finished() && awaited().empty()) {
        due.push_back(steps_[next_++]);
        // A pause ends the batch; the steps behind it wait for another call.
        if (due.back().what == script_step::pause)
            break;
    }
    return due;
}

} // namespace board
