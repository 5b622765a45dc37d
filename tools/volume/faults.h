/* What a check found. */
#pragma once

#include <sstream>
#include <string>
#include <vector>

namespace volume
{

// Collects findings as lines of text: add() streams its parts into one line, and take() moves all
// of the lines out to the caller.
class fault_list
{
public:
    template <class... Parts>
    void add(const Parts &...parts)
    {
        std::ostringstream line;
        (line << ... << parts);
        lines_.push_back(line.str());
    }
    bool empty() const { return lines_.empty(); }
    std::vector<std::string> take() { return std::move(lines_); }

private:
    std::vector<std::string> lines_;
};

} // namespace volume
