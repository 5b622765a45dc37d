/* Reads along on the console: did the kernel panic or halt, and is it still talking? */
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
            judge(line_ += c);
    }
    void rebooted(cycles now)
    {
        line_.clear();
        panicked_ = halted_ = false;
        last_output_ = now;
    }

    bool panicked() const { return panicked_; }
    bool halted() const { return halted_; }
    cycles last_output() const { return last_output_; }
    /* Is there what may be a prompt? The kernel's own messages begin with a time stamp. */
    bool may_prompt() const { return !line_.empty() && line_.front() != '['; }

private:
    static constexpr std::size_t longest_start = 40;

    void judge(std::string_view line)
    {
        panicked_ |= begins_with(line, "panic: ");
        halted_ |= begins_with(line, "Please press any key");
    }

    /* At the start of the line, or behind the kernel's time stamp: "[   1.0000030] ". */
    static bool begins_with(std::string_view line, std::string_view words)
    {
        if (!line.ends_with(words))
            return false;
        line.remove_suffix(words.size());
        return line.empty() || (line.starts_with('[') && line.find("] ") == line.size() - 2);
    }

    std::string line_; /* its start */
    bool panicked_ = false, halted_ = false;
    cycles last_output_ = 0;
};

} // namespace board
