/* Reads along on the console: did the kernel panic, and is it still talking? */
#pragma once

#include "machine/clock.h"

#include <string_view>

namespace board
{

class console_watch
{
public:
    void printed(char c, cycles now)
    {
        static constexpr std::string_view words = "panic: ";
        last_output_ = now;
        if (c == '\n' || c == '\r')
            matched_ = 0;
        else if (matched_ < words.size())
            matched_ = c == words[matched_] ? matched_ + 1 : words.size() + 1;
        panicked_ |= matched_ == words.size();
    }
    void rebooted(cycles now)
    {
        matched_ = 0;
        panicked_ = false;
        last_output_ = now;
    }

    bool panicked() const { return panicked_; }
    cycles last_output() const { return last_output_; }

private:
    std::size_t matched_ = 0; /* of the words, from the start of the line; beyond: another line */
    bool panicked_ = false;
    cycles last_output_ = 0;
};

} // namespace board
