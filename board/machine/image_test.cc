/*
 * Checks kernel_image against a small real kernel and against damaged copies of it. The second
 * test writes each copy to a temporary file, loads it and accepts either success or a
 * std::runtime_error that names the file.
 */
#include "machine/image.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <random>

namespace board
{

TEST(kernel_image, knows_its_functions)
{
    const kernel_image image(TINY_KERNEL);
    EXPECT_EQ(image.describe(kernel_start), "start");
    EXPECT_EQ(image.describe(kernel_start + 8), "start+0x8");
    EXPECT_EQ(image.describe(0x80000180), "0x80000180");
    EXPECT_EQ(image.function_at(kernel_start - 4), nullptr);
}

/* Whatever a file contains, it is loaded or refused; nothing reads outside of it. */
TEST(kernel_image, survives_damaged_files)
{
    std::ifstream original(TINY_KERNEL, std::ios::binary);
    const std::string good{std::istreambuf_iterator<char>(original), {}};
    const std::string path = testing::TempDir() + "damaged_kernel";
    // A fixed seed gives the same damage in each run, so a failure can be repeated.
    std::mt19937 random(1);
    int refused = 0;

    for (int round = 0; round < 300; round++) {
        std::string bad = good;
        if (round % 3 == 0)
            bad.resize(random() % bad.size());
        /* The headers: at the start the program's, at the end the sections'. */
        for (int i = 0; i < 3 && !bad.empty(); i++) {
            // Odd rounds change bytes near the start and even rounds near the end, up to 700 bytes
            // deep.
            const std::size_t place = random() % std::min<std::size_t>(bad.size(), 700);
            bad[round % 2 ? place : bad.size() - 1 - place] = char(random());
        }
        // The temporary stream is closed at the end of this statement, so the file is complete
        // before it is loaded.
        std::ofstream(path, std::ios::binary) << bad;
        try {
            kernel_image image(path);
            // Loading does not touch the symbol table; this lookup makes it being read.
            image.describe(kernel_start);
        } catch (const std::runtime_error &error) {
            EXPECT_TRUE(std::string(error.what()).starts_with(path));
            refused++;
        }
    }
    std::remove(path.c_str());
    // Guards against damage that hardly ever matters, which would leave the error path untested.
    EXPECT_GT(refused, 100);
}

} // namespace board
