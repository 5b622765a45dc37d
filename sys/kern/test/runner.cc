#include "kern/test/runner.h"
#include "arch/mips/atheros/wire.h"
#include "dev/switch/cons.h"
#include "kern/base/assert.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/start/start.h"
#include "kern/test/ktest.h"
#include "kern/test/processes.h"
#include "kern/test/programs.h"
#include "kern/test/usage.h"
#include "kern/test/wait_watch.h"
#include "kern/thread/head.h"
#include "kern/thread/kthread.h"
#include "lib/libkern/string.h"
#include "machine/reset_remains.h"
#include "uvm/glue.h"
#include <initializer_list>
#include <span>

extern const ktest __start_ktests[], __stop_ktests[];

static constinit unsigned failed_checks = 0; /* of the running test */
static constinit std::uint32_t random_state = 0;

void ktest_check(bool good, const char *text, const char *file, int line)
{
    if (good)
        return;
    failed_checks++;
    printf("%s:%d: failed: %s\n", file, line, text);
}

void ktest_check_equal(std::uint64_t got, std::uint64_t wanted, const char *text, const char *file,
                       int line)
{
    if (got == wanted)
        return;
    failed_checks++;
    printf("%s:%d: failed: %s: got %#jx, wanted %#jx\n", file, line, text, std::uintmax_t(got),
           std::uintmax_t(wanted));
}

std::uint32_t ktest_random()
{
    std::uint32_t x = random_state;
    x ^= x << 13;
    x ^= x >> 17;
    x ^= x << 5;
    return random_state = x;
}

static std::span<const ktest> all_tests()
{
    return {__start_ktests, __stop_ktests};
}

static constexpr char file_end[] = "_test.cc";

/* A group is named after its file. */
static std::size_t group_length(const ktest &test)
{
    return strlen(test.kt_file) - (sizeof(file_end) - 1);
}

static bool in_group(const ktest &test, const char *group)
{
    std::size_t length = group_length(test);
    return strlen(group) == length && strncmp(test.kt_file, group, length) == 0;
}

/* Whoever asks for several tests wants to see the end of all. */
static bool is_asked_for(const ktest &test, const char *name)
{
    if (strcmp(test.kt_name, name) == 0)
        return true;
    return !test.kt_last_words && (in_group(test, name) || strcmp(name, "all") == 0);
}

/* The tests of a file stand side by side. */
static void list_groups()
{
    const char *last = "";
    for (const ktest &test : all_tests()) {
        if (strcmp(last, test.kt_file) != 0)
            printf("%.*s\n", int(group_length(test)), test.kt_file);
        last = test.kt_file;
    }
}

static bool run(const ktest &test)
{
    failed_checks = 0;
    random_state = cpu_reset_remains() | 1;
    if (test.kt_last_words)
        printf_nostamp("last words: %s\n", test.kt_last_words);
    test.kt_run();
    if (test.kt_last_words)
        failed_checks++; /* and nothing stopped the system */
    if (somebody_waited())
        failed_checks++;
    if (failed_checks > 0)
        printf("%s: %s failed\n", test.kt_file, test.kt_name);
    return failed_checks == 0;
}

/*
 * Run a user program twice. The first run fills caches and lets tables grow; after the second
 * one everything must be as it was before. Drivers with several transfers at a time may keep
 * memory for more of them: only what is lost again and again is lost.
 */
static bool run_as_test(const program *named)
{
    static constexpr const char *environment[] = {"TEST_WORD=value", nullptr};
    static constinit const program *to_run = nullptr;
    static constinit const char *round = nullptr;
    static constinit int status = 0;
    static constinit usage_count before, after;

    /* The tests have taken the place of process 0's loop, which watches over programs. */
    int error = kthread_create({.function = [](void *) { uvm_scheduler(); }}, nullptr, "uvm");
    KASSERT(error == 0);

    to_run = named;
    for (const char *number : {"1", "2", "3", "4", "5"}) {
        round = number;
        before.take();
        run_process([] {
            curproc()->p_flag |= PK_SYSTEM; /* a program may signal everybody */
            const char *const arguments[] = {to_run->name, round, "two words", "", nullptr};
            status |= run_program(to_run, arguments, environment);
            while (wait_for(P_ALL, 0).error == 0) {
            } /* what has lost its parent */
        });
        if (somebody_waited())
            status |= 1 << 16;
        printf_nostamp("round %s: status %#x\n", number, status);
        if (status)
            return false;
        after.take();
        if (number[0] > '1' && after.no_more_than(before))
            return true;
    }
    return false;
}

void ktest_main()
{
    db_onpanic = db_fromconsole = 0; /* nobody is there to ask what happened */
    char group[64];

    wire_init();
    start_wait_watch();
    printf_nostamp("test group: ");
    cngetsn(group, sizeof(group));
    if (strcmp(group, "list") == 0) {
        list_groups();
        kern_reboot(0, nullptr);
    }

    if (const program *named = find_program(group)) {
        bool good = run_as_test(named);
        printf("%u passed, %u failed\n", good, !good);
        if (!good)
            panic("program \"%s\" failed", group);
        kern_reboot(0, nullptr);
    }

    unsigned passed = 0, failed = 0;
    for (const ktest &test : all_tests())
        if (is_asked_for(test, group))
            ++(run(test) ? passed : failed);
    if (passed + failed == 0)
        panic("no tests of \"%s\"", group);
    printf("%u passed, %u failed\n", passed, failed);
    if (failed > 0)
        panic("tests of \"%s\" failed", group);
    kern_reboot(0, nullptr);
}
