#include "cli/console_watch.h"

#include <gtest/gtest.h>

namespace board
{

TEST(console_watch, knows_a_panic_from_talk_about_one)
{
    const std::pair<std::string_view, bool> cases[] = {
        {"panic: lost", true},         {"\r\n[   1.0000030] panic: lost", true},
        {"no panic: all good", false}, {"[   1.0000030] after panic: ", false},
        {"] panic: ", false},          {"panic:\n ", false},
    };
    for (const auto &[text, panicked] : cases) {
        console_watch watch;
        for (const char c : text)
            watch.printed(c, 0);
        EXPECT_EQ(watch.panicked(), panicked) << text;
    }
}

} // namespace board
