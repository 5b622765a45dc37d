#include "cli/options.h"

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

TEST(script, escapes)
{
    EXPECT_EQ(unescape("a\\n\\x41\\\\\\e\\q\\"), "a\nA\\\033q\\");
    EXPECT_THROW(unescape("\\x4"), std::runtime_error);
    EXPECT_THROW(unescape("\\xg0"), std::runtime_error);
}

TEST(options, are_understood)
{
    const options o = parse_options({"--limit", "5000000000", "kernel", "--trace=calls", "--expect",
                                     "login:", "--send=root\\n", "--memory=64"});
    EXPECT_EQ(o.image, "kernel");
    EXPECT_EQ(o.limit, 5'000'000'000u);
    EXPECT_EQ(o.trace, "calls");
    EXPECT_EQ(o.memory_mib, 64u);
    ASSERT_EQ(o.steps.size(), 2u);
    EXPECT_EQ(o.steps[1].text, "root\n");
}

TEST(options, mistakes_are_named)
{
    const std::pair<std::vector<std::string>, const char *> cases[] = {
        {{}, "no kernel image"},
        {{"a", "b"}, "b"},
        {{"a", "--lim", "5"}, "--lim"},
        {{"a", "--limit"}, "--limit"},
        {{"a", "--limit", "-5"}, "-5"},
        {{"a", "--limit", "5x"}, "5x"},
        {{"a", "--limit", "99999999999999999999"}, "99999999999999999999"},
        {{"a", "--memory", "32"}, "64 or 128"},
        {{"a", "--board", "pc"}, "pc"},
        {{"a", "--profile=yes"}, "--profile"},
        {{"a", "--gdb", "70000"}, "70000"},
        {{"a", "--script", "/nowhere"}, "/nowhere"},
    };
    for (const auto &[arguments, part] : cases) {
        try {
            parse_options(arguments);
            ADD_FAILURE() << "accepted, expected a complaint about " << part;
        } catch (const std::runtime_error &error) {
            EXPECT_NE(std::string(error.what()).find(part), std::string::npos) << error.what();
        }
    }
}

} // namespace board
