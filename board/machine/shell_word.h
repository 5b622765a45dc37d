/* Any text, such as the path of a file, as one word of a shell's command. */
#pragma once

#include <string>

namespace board
{

inline std::string shell_word(const std::string &text)
{
    std::string word = "'";
    for (const char c : text)
        word += c == '\'' ? "'\\''" : std::string{c};
    return word + "'";
}

} // namespace board
