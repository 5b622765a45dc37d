/* Reads along on the console: did the kernel panic, and is it still talking? */
#pragma once

#include "machine/clock.h"

#include <string>

namespace board
{

class console_watch
{
public:
    void printed(char c, cycles now)
    {
        last_output_ = now;
        if (c == '\n' || c == '\r')
            line_.clear();
        else if (line_.size() < longest_start)
            panicked_ |= is_panic(line_ += c);
    }
    void rebooted(cycles now)
    {
        line_.clear();
        panicked_ = false;
        last_output_ = now;
    }

    bool panicked() const { return panicked_; }
    cycles last_output() const { return last_output_; }
    /* Is there what may be a prompt? The kernel's own messages begin with a time stamp. */
    bool may_prompt() const { return !line_.empty() && line_.front() != '['; }

private:
    static constexpr std::size_t longest_start = 40;

    /* At the start of the line, or behind the kernel's time stamp: "[   1.0000030] ". */
    static bool is_panic(std::string_view line)
    {
        static constexpr std::string_view words = "panic: ";
        if (!line.ends_with(words))
            return false;
        line.remove_suffix(words.size());
        return line.empty() || (line.starts_with('[') && line.find("] ") == line.size() - 2);
    }

    std::string line_; /* its start */
    bool panicked_ = false;
    cycles last_output_ = 0;
};

} // namespace board
