/*
 * The board's time beside this computer's, for a person who looks at both. A board that is ahead
 * has to wait. One that was too slow catches up while it is idle, but not what it was stopped for.
 */
#pragma once

#include <chrono>

namespace board
{

class pace
{
public:
    using duration = std::chrono::nanoseconds;

    /* How long the board is ahead; both times may count from anywhere. */
    duration ahead(duration board, duration here)
    {
        constexpr duration longest_delay = std::chrono::seconds(10);

        if (!began_ || (here - here_) - (board - board_) > longest_delay) {
            began_ = true;
            board_ = board;
            here_ = here;
        }
        return std::max(duration(0), (board - board_) - (here - here_));
    }

private:
    bool began_ = false;
    duration board_{}, here_{};
};

} // namespace board
