#include "kern/base/assert.h"
#include "kern/base/system.h"
#include "kern/hook/hooks.h"
#include "kern/print/kprintf.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"

static constinit console_putc *console = nullptr;

/* A message that strikes while another holds the output lock. */
static void panic_in_message(int)
{
    v_putc = console;
    panic("first %d", 5);
}

KTEST_PANICS(a_panic_reports_its_cause_from_anywhere,
             "panic: first 5.*Skipping crash dump on recursive panic.*panic: second.*cause: first "
             "5.*resetting board")
{
    shutdownhook_establish(
        [](void *) {
            KASSERT_TEXT(false, "not tested any more");
            printf("cause: %s\n", panicstr);
        },
        nullptr);
    shutdownhook_establish([](void *) { panic("second"); }, nullptr);

    console = v_putc;
    v_putc = panic_in_message;
    printf("x");
}

/* The thread that was about to reboot never runs again. */
KTEST_PANICS(a_panic_takes_over_from_an_orderly_reboot, "panic: meanwhile.*resetting board")
{
    static constinit volatile bool rebooting = false;
    test_threads threads;

    shutdownhook_establish(
        [](void *) {
            rebooting = true;
            while (!panicstr)
                kpause("reboot", false, 1, nullptr);
        },
        nullptr);
    threads.start([](void *) { kern_reboot(0, nullptr); }, nullptr);
    KCHECK(wait_until([] { return bool(rebooting); }));
    panic("meanwhile");
}

/* Whatever it does on its way: where it would wait for others, the system is reset all the same. */
KTEST_PANICS(a_panic_that_sleeps_ends, "panic: tired.*panic: nobody will wake.*resetting board")
{
    shutdownhook_establish(
        [](void *) {
            static constinit kmutex mutex = {};
            static constinit kcondvar never = {};
            mutex_init(&mutex, MUTEX_DEFAULT, IPL_NONE);
            cv_init(&never, "never");
            mutex_guard guard(mutex);
            cv_wait(&never, &mutex);
        },
        nullptr);
    panic("tired");
}
