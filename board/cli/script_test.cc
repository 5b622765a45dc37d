#include "cli/script.h"

#include <gtest/gtest.h>

namespace board
{

static std::string sends_after(script &s, std::string_view output)
{
    std::string sent;
    for (const char c : output) {
        if (!s.printed(c))
            continue;
        for (const script_step &step : s.take_due())
            sent += "<" + step.text + ">";
    }
    return sent;
}

TEST(script, types_only_after_its_prompt)
{
    script s({{script_step::expect, "aab"},
              {script_step::send, "1"},
              {script_step::send, "2"},
              {script_step::expect, "b"},
              {script_step::send, "3"}});
    EXPECT_TRUE(s.take_due().empty());
    EXPECT_EQ(sends_after(s, "ab aaa"), "");
    EXPECT_EQ(sends_after(s, "b"), "<1><2>");
    EXPECT_EQ(s.awaited(), "b");
    EXPECT_EQ(sends_after(s, std::string(1000, 'a') + "b"), "<3>");
    EXPECT_TRUE(s.finished());
}

TEST(script, a_pause_divides_what_is_due)
{
    script s({{script_step::send, "1"}, {script_step::pause, "20"}, {script_step::send, "2"}});
    EXPECT_EQ(s.take_due().size(), 2u);
    EXPECT_FALSE(s.finished());
    EXPECT_EQ(s.take_due().size(), 1u);
    EXPECT_TRUE(s.finished());
}

TEST(script, escapes)
{
    EXPECT_EQ(unescape("a\\n\\x41\\\\\\e\\q\\"), "a\nA\\\033q\\");
    EXPECT_THROW(unescape("\\x4"), std::runtime_error);
    EXPECT_THROW(unescape("\\xg0"), std::runtime_error);
}

} // namespace board
