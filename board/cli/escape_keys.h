/* Ctrl-A and a letter on the user's keyboard are meant for the board, not for the kernel. */
#pragma once

#include <optional>

namespace board
{

struct key_press {
    enum kind { type, send_break, reset, quit, help } what;
    char key = 0; /* to type */
};

class escape_keys
{
public:
    static constexpr char escape = 1; /* Ctrl-A */

    /* What a key means; nothing while the letter after the escape key is missing. */
    std::optional<key_press> pressed(char key)
    {
        if (!escaped_ && key == escape) {
            escaped_ = true;
            return std::nullopt;
        }
        if (!escaped_)
            return key_press{key_press::type, key};

        escaped_ = false;
        switch (key) {
        case 'b':
            return key_press{key_press::send_break};
        case 'r':
            return key_press{key_press::reset};
        case 'x':
            return key_press{key_press::quit};
        case escape:
            return key_press{key_press::type, escape};
        default:
            return key_press{key_press::help};
        }
    }

private:
    bool escaped_ = false;
};

} // namespace board
