/*
 * Kernel tests. They stand beside the code they test, in `<subject>_test.cc`, and are
 * linked only into the test image: the real kernel, booted on the simulated board.
 * All tests of a file are one group, named after the file; the runner starts the image
 * once a group, types the group's name at the prompt and reads the result. The name of a test
 * runs that test alone.
 *
 *     KTEST(removed_element_is_marked)
 *     {
 *         KCHECK(head.empty());
 *         KCHECK_EQ(element.link.next, nullptr);
 *     }
 *
 * A failed check is reported and the test goes on; KREQUIRE leaves the test.
 *
 * A test that stops the system says what the console must show by then, as an extended regular
 * expression. It only runs when it is asked for by name.
 *
 *     KTEST_PANICS(taking_a_held_mutex, "panic: lock error: Mutex: .*: locking against myself")
 */
#pragma once

#include <cstdint>
#include <type_traits>

struct ktest {
    const char *kt_file; /* base name of the source */
    const char *kt_name;
    void (*kt_run)();
    const char *kt_last_words; /* null: the test returns */
};

void ktest_check(bool good, const char *text, const char *file, int line);
void ktest_check_equal(std::uint64_t got, std::uint64_t wanted, const char *text, const char *file,
                       int line);

/* A repeatable source of test data: a test gets the same each time the board's seed is the same. */
std::uint32_t ktest_random();

#define KTEST(name) KTEST_PANICS(name, nullptr)
#define KTEST_PANICS(name, last_words)                                                             \
    static void ktest_##name();                                                                    \
    [[gnu::used, gnu::section("ktests")]] static const ktest ktest_record_##name{                  \
        __FILE_NAME__, #name, ktest_##name, last_words};                                           \
    static void ktest_##name()

#define KCHECK(condition) ktest_check(!!(condition), #condition, __FILE_NAME__, __LINE__)
#define KCHECK_EQ(got, wanted)                                                                     \
    ktest_check_equal(ktest_number(got), ktest_number(wanted), #got " == " #wanted, __FILE_NAME__, \
                      __LINE__)
#define KREQUIRE(condition)                                                                        \
    do {                                                                                           \
        bool ktest_good = !!(condition);                                                           \
        ktest_check(ktest_good, #condition, __FILE_NAME__, __LINE__);                              \
        if (!ktest_good)                                                                           \
            return;                                                                                \
    } while (0)

template <class T>
constexpr std::uint64_t ktest_number(T value)
{
    if constexpr (std::is_pointer_v<T>)
        return reinterpret_cast<std::uintptr_t>(value);
    else if constexpr (std::is_null_pointer_v<T>)
        return 0;
    else
        return std::uint64_t(value);
}
