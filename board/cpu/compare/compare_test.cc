/* The processor against one that nobody here wrote: both run the same image. */
#include "cpu/compare/bare_board.h"

#include <gtest/gtest.h>

#include <sstream>
#include <vector>

namespace board
{

// A newline at the very end adds no empty line, and a last line without one is still kept.
static std::vector<std::string> lines(const std::string &text)
{
    std::vector<std::string> all;
    std::istringstream in(text);
    for (std::string line; std::getline(in, line);)
        all.push_back(line);
    return all;
}

struct pairing {
    const char *qemu_cpu;
    // Only a reference, so the identity must outlive the tests.
    const cpu_identity &identity;
    cpu_options options;
};

class compared : public testing::TestWithParam<pairing>
{
};

TEST_P(compared, every_instruction_group_gives_what_qemu_gives)
{
    std::string expected, printed;
    ASSERT_TRUE(
        run_qemu(BARE_IMAGES "/exercise.elf", GetParam().qemu_cpu, [&](char c) { expected += c; }));
    const bare_run run = run_bare(BARE_IMAGES "/exercise.bin", GetParam().identity,
                                  GetParam().options, [&](char c) { printed += c; });
    EXPECT_EQ(run.trouble, "");

    const std::vector<std::string> theirs = lines(expected), ours = lines(printed);
    // back() below needs at least one line.
    ASSERT_FALSE(theirs.empty());
    // The image prints this last, so it shows that qemu got through all groups.
    EXPECT_EQ(theirs.back(), "end");
    // A different length does not stop the test: the common lines are still compared, which shows
    // the first group that differs.
    EXPECT_EQ(theirs.size(), ours.size());
    for (std::size_t i = 0; i < std::min(theirs.size(), ours.size()); i++)
        EXPECT_EQ(ours[i], theirs[i]);
}

// The qemu name becomes part of the test's name, so it may hold only letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(boards, compared,
                         testing::Values(pairing{"24Kc", ar7161_cpu, {}},
                                         pairing{"74Kf", ar9344_cpu, {.seed = 5}}),
                         [](const auto &info) { return std::string(info.param.qemu_cpu); });

} // namespace board
