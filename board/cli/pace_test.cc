#include "cli/pace.h"

#include <gtest/gtest.h>

namespace board
{

TEST(pace, a_board_waits_when_it_is_ahead_and_catches_up_but_for_long_stops)
{
    using std::chrono::seconds;
    /* When the board has the one time and this computer the other, the board waits so long. */
    constexpr struct {
        int board, here, wait;
    } moments[] = {{5, 100, 0},  {8, 101, 2},  {9, 108, 0}, {12, 108, 0},
                   {14, 108, 1}, {15, 500, 0}, {17, 501, 1}};
    pace measured;

    for (const auto &m : moments)
        EXPECT_EQ(measured.ahead(seconds(m.board), seconds(m.here)), seconds(m.wait)) << m.here;
}

} // namespace board
