/*
 * Feeds console text to a watch character by character, always at time 0, and checks what it
 * concludes about panics, halts and prompts.
 */
#include "cli/console_watch.h"

#include <gtest/gtest.h>

namespace board
{

TEST(console_watch, knows_a_panic_from_talk_about_one)
{
    // The last two cases are near misses: "] panic: " has no opening bracket before it, and in
    // "panic:\n " the line end clears the text before the space arrives.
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

TEST(console_watch, knows_a_halted_kernel)
{
    console_watch watch;
    for (const char c : std::string_view("say: Please press any key\r\n"))
        watch.printed(c, 0);
    EXPECT_FALSE(watch.halted());
    // The same watch goes on here, so the halt has to be noticed after an ordinary line. It
    // outlasts the line end, which clears only the text; rebooted() takes it back.
    for (const char c : std::string_view("[  12.3400000] Please press any key to reboot.\r\n"))
        watch.printed(c, 0);
    EXPECT_TRUE(watch.halted());
    watch.rebooted(0);
    EXPECT_FALSE(watch.halted());
}

TEST(console_watch, takes_no_message_of_the_kernel_for_a_prompt)
{
    const std::pair<std::string_view, bool> cases[] = {
        {"[   1.0000000] com0 at arbus0\r\n# ", true},
        {"root device: ", true},
        {"[   1.0000000] com0 at arbus0 misc irq 3", false},
        {"# halt\r\n", false},
    };
    for (const auto &[text, prompts] : cases) {
        console_watch watch;
        for (const char c : text)
            watch.printed(c, 0);
        EXPECT_EQ(watch.may_prompt(), prompts) << text;
    }
}

} // namespace board
