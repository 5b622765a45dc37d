/*
 * Checks parse_options on one long valid command line and on a list of wrong ones, each of which
 * has to fail with a message that names the culprit.
 */
#include "cli/options.h"

#include <gtest/gtest.h>

namespace board
{

TEST(options, are_understood)
{
    // Mixes both ways to give a value and puts the image between options. "root\\n" reaches the
    // parser as a backslash and an n, which become one line feed.
    const options o = parse_options({"--limit", "5000000000", "kernel", "--trace=calls", "--expect",
                                     "login:", "--send=root\\n", "--memory=64"});
    EXPECT_EQ(o.image, "kernel");
    // Does not fit in 32 bits, so a narrower limit would show here.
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
            // Records the failure without throwing, so the remaining cases still run.
            ADD_FAILURE() << "accepted, expected a complaint about " << part;
        } catch (const std::runtime_error &error) {
            EXPECT_NE(std::string(error.what()).find(part), std::string::npos) << error.what();
        }
    }
}

} // namespace board
