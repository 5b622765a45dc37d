/* The board's watchdog, by way of the device that programs use. */
#include "abi/wdog.h"
#include "dev/switch/cons.h"
#include "dev/sysmon/sysmon.h"
#include "dev/sysmon/wdog.h"
#include "io/descriptor/open_flags.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/hook/hooks.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/test/processes.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/string.h"
#include "machine/copy.h"
#include "machine/ipl.h"
#include "machine/machdep.h"
#include "uvm/mman/mmap.h"
#include <initializer_list>
#include <utility>

static const dev_t watchdogs = makedev(74, SYSMON_MINOR_WDOG);

// Calls the device switch directly from the test's own thread, so data is a kernel pointer. The
// flags stand for how the device was opened: with FREAD alone even a tickle is refused, hence both
// by default.
static int request(std::uint32_t command, void *data, int flags = FREAD | FWRITE)
{
    return cdev_ioctl(watchdogs, command, data, flags, curlwp);
}

static wdog_mode mode(int how, unsigned period, const char *name = "wdog0")
{
    wdog_mode wm = {.wm_mode = how, .wm_period = period};
    strlcpy(wm.wm_name, name, sizeof(wm.wm_name));
    return wm;
}

// The request needs an address and callers pass temporaries, so the structure is taken by value.
static int set_mode(wdog_mode wm)
{
    return request(WDOGIOC_SMODE, &wm);
}

// Sleeps, so interrupts and other threads go on meanwhile, among them the kernel's own tickling.
static void pass(int seconds)
{
    kpause("test", false, seconds * hz, nullptr);
}

KTEST_PANICS(a_forgotten_watchdog_resets_the_board, "the watchdog reset the board")
{
    // The device is held open as a program would, but no WDOGIOC_TICKLE follows. With a period of
    // one second the reset must come before the two seconds are over.
    KCHECK_EQ(cdev_open(watchdogs, FREAD | FWRITE, 0, curlwp), 0);
    KCHECK_EQ(set_mode(mode(WDOG_MODE_UTICKLE, 1)), 0);
    pass(2);
}

/* Nobody gives the kernel time to tickle it. */
KTEST_PANICS(a_kernel_that_hangs_is_reset, "the watchdog reset the board")
{
    KCHECK_EQ(set_mode(mode(WDOG_MODE_KTICKLE, 1)), 0);
    // With interrupts blocked and this loop never giving up the processor, nothing can tickle in
    // time. A sleep here would let the kernel go on and the watchdog would stay quiet.
    splhigh();
    for (;;) {
    }
}

KTEST(the_kernel_tickles_in_time)
{
    KCHECK_EQ(set_mode(mode(WDOG_MODE_KTICKLE, 1)), 0);
    // Three periods pass without a reset, so the kernel has tickled. After disarming, two more
    // seconds show that the hardware has really stopped counting.
    pass(3);
    KCHECK_EQ(set_mode(mode(WDOG_MODE_DISARMED, 1)), 0);
    pass(2);
}

/* While disks are written, and in a crash dump. */
KTEST(on_the_way_down_nobody_waits_for_a_program_to_tickle)
{
    KCHECK_EQ(set_mode(mode(WDOG_MODE_UTICKLE, 1)), 0);
    // From here the kernel must tickle although the mode names a program and none does: three
    // seconds against a period of one.
    shutting_down = 1;
    pass(3);
    {
        // At IPL_HIGH no clock interrupt helps, so tickling rests on the polled hooks. Six rounds
        // of half a second make three seconds, with a poll twice in each period.
        const spl_guard closed(IPL_HIGH);
        for (int i = 0; i < 6; i++) {
            delay(500'000);
            docritpollhooks();
        }
    }
    // Must be cleared before the next test, which would otherwise run as if the system were going
    // down.
    shutting_down = 0;
    KCHECK_EQ(set_mode(mode(WDOG_MODE_DISARMED, 1)), 0);
}

/* The program may have been about to. */
KTEST_PANICS(the_way_down_begins_with_a_tickle, "tickled by the kernel")
{
    static sysmon_wdog watchdog = {
        .smw_name = "last",
        .smw_setmode = [](sysmon_wdog *) { return 0; },
        .smw_tickle =
            [](sysmon_wdog *) {
                printf("tickled by the kernel");
                return 0;
            },
    };
    // With a period of 100 seconds no regular tickle is due soon, so the expected text can only
    // come from the start of the reboot.
    KCHECK_EQ(sysmon_wdog_register(&watchdog), 0);
    KCHECK_EQ(set_mode(mode(WDOG_MODE_UTICKLE, 100, "last")), 0);
    kern_reboot(HOWTO_NOSYNC, nullptr);
}

/* Whoever types thinks for two seconds before each line. */
static int slow_key(dev_t)
{
    // Four blanks are two seconds, twice the period the test sets. The position is kept between
    // calls: x and y go to the two cngetc calls, the two lines to the debugger.
    static const char *next = "x    y    s\n    c\n"; /* a blank: no key for half a second */
    if (*next != ' ')
        return *next++;
    next++;
    delay(500'000);
    return -1;
}

KTEST(who_has_stopped_the_system_at_the_console_has_time_to_read)
{
    // A copy of the present console with only its input replaced, so output still appears. It
    // lives on the stack, so cn_tab has to be put back before the test returns.
    consdev person = *cn_tab;
    person.cn_getc = slow_key;
    KCHECK_EQ(set_mode(mode(WDOG_MODE_UTICKLE, 1)), 0);
    consdev *console = std::exchange(cn_tab, &person);
    cnpollc(1);
    cngetc();
    cngetc();
    cnpollc(0);
    cpu_Debugger(); /* a step, and on */
    cn_tab = console;
    KCHECK_EQ(set_mode(mode(WDOG_MODE_DISARMED, 1)), 0);
}

KTEST_PANICS(a_panic_that_nobody_looks_into_ends_with_a_reset, "the watchdog reset the board")
{
    // This console never has a key, so the debugger that the panic enters waits in vain. Waiting
    // must not count as somebody reading, or the board would hang for good. Nothing is put back,
    // as the test does not return.
    consdev nobody = *cn_tab;
    nobody.cn_getc = [](dev_t) { return -1; };
    KCHECK_EQ(set_mode(mode(WDOG_MODE_UTICKLE, 1)), 0);
    cn_tab = &nobody;
    db_onpanic = 1;
    panic("left alone");
}

KTEST(a_program_tickles_until_it_closes_the_device)
{
    pid_t tickler;
    // Nothing is armed yet, so there is nothing to tickle.
    KCHECK_EQ(request(WDOGIOC_TICKLE, nullptr), ESRCH);
    KCHECK_EQ(cdev_open(watchdogs, FREAD | FWRITE, 0, curlwp), 0);
    KCHECK_EQ(set_mode(mode(WDOG_MODE_UTICKLE, 1)), 0);
    // Four tickles half a second apart last two seconds, twice the period.
    for (int i = 0; i < 4; i++) {
        kpause("test", false, hz / 2, nullptr);
        KCHECK_EQ(request(WDOGIOC_TICKLE, nullptr), 0);
    }
    KCHECK_EQ(request(WDOGIOC_TICKLE, nullptr, FREAD), EPERM);
    KCHECK_EQ(request(WDOGIOC_GTICKLER, &tickler), 0);
    KCHECK_EQ(tickler, curlwp->l_proc->p_pid);
    // Closing disarms the watchdog: two seconds without a tickle do no harm, and afterwards there
    // is no tickler to name.
    KCHECK_EQ(cdev_close(watchdogs, FREAD | FWRITE, 0, curlwp), 0);
    pass(2);
    KCHECK_EQ(request(WDOGIOC_GTICKLER, &tickler), ESRCH);
}

/* A second one, which only counts. */
static int told = 0;
static sysmon_wdog other = {
    .smw_name = "other",
    .smw_setmode = [](sysmon_wdog *) { return told++, 0; },
    .smw_tickle = [](sysmon_wdog *) { return told++, 0; },
    .smw_period = 7,
};

KTEST(requests_are_checked)
{
    KCHECK_EQ(sysmon_wdog_register(&other), 0);
    KCHECK_EQ(sysmon_wdog_register(&other), EEXIST);

    static constexpr struct {
        const char *name;
        int mode;
        unsigned period;
        int error;
    } cases[] = {
        {"nobody", WDOG_MODE_KTICKLE, 5, ESRCH},
        {"wdog0", 4, 5, EINVAL},
        {"wdog0", WDOG_MODE_DISARMED, 5, EINVAL}, /* it is not armed */
        {"wdog0", WDOG_MODE_KTICKLE, 0, EOPNOTSUPP},
        {"wdog0", WDOG_MODE_KTICKLE, 1000, EOPNOTSUPP},
        {"wdog0", WDOG_MODE_ETICKLE | WDOG_FEATURE_ALARM, WDOG_PERIOD_DEFAULT, 0},
        {"wdog0", WDOG_MODE_ETICKLE, 5, EBUSY},
        {"other", WDOG_MODE_ETICKLE, 5, EBUSY}, /* one at a time */
        {"wdog0", WDOG_MODE_DISARMED, 5, 0},
        {"other", WDOG_MODE_ETICKLE, 5, 0},
        {"other", WDOG_MODE_DISARMED, 5, 0},
    };
    // The cases build on one another and must keep their order: disarming wdog0 fails with EINVAL
    // before it is armed and succeeds later.
    for (const auto &c : cases) {
        KCHECK_EQ(set_mode(mode(c.mode, c.period, c.name)), c.error);
        wdog_mode now = {};
        // Succeeds only while one is armed. A request refused with EBUSY must leave that one as it
        // was. The 5 is also what WDOG_PERIOD_DEFAULT gives on wdog0, and for the other one it
        // replaces the 7 it was registered with.
        if (request(WDOGIOC_WHICH, &now) == 0) {
            KCHECK_EQ(now.wm_period, 5u);
            KCHECK_EQ(now.wm_mode & WDOG_MODE_MASK, WDOG_MODE_ETICKLE);
        }
    }
    // One call to arm and one to disarm: refused requests do not reach the driver.
    KCHECK_EQ(told, 2);

    // Without an array the request only tells how many there are.
    wdog_conf list = {};
    KCHECK_EQ(request(WDOGIOC_GWDOGS, &list), 0);
    KCHECK_EQ(list.wc_count, 2);
    KCHECK_EQ(sysmon_wdog_unregister(&other), 0);
}

KTEST(names_fit_into_the_array_of_the_caller)
{
    KCHECK_EQ(sysmon_wdog_register(&other), 0);
    // The names are copied out to user addresses, which takes a process with memory of its own.
    run_process([] {
        vaddr_t names = 0;
        char copy[2 * WDOG_NAMESIZE];
        memset(copy, '#', sizeof(copy));
        KCHECK_EQ(uvm_mmap_anon(curproc(), &names, sizeof(copy)), 0);
        KCHECK_EQ(copyout(copy, user_ptr<void>(names), sizeof(copy)), 0);

        // The room must not shrink from one round to the next, because the memory is not filled
        // with # again: what room 1 writes is still there for room 5. The one registered last
        // comes first, so o stands before w.
        for (int room : {-1, 0, 1, 5}) {
            wdog_conf list = {std::uint32_t(names), room};
            KCHECK_EQ(request(WDOGIOC_GWDOGS, &list), 0);
            KCHECK_EQ(list.wc_count, room < 0 ? 0 : room > 2 ? 2 : room);
            KCHECK_EQ(copyin(user_ptr<const void>(names), copy, sizeof(copy)), 0);
            KCHECK_EQ(copy[0], room > 0 ? 'o' : '#');
            KCHECK_EQ(copy[WDOG_NAMESIZE], room > 1 ? 'w' : '#');
        }
        wdog_conf nowhere = {0x80001000, 2};
        KCHECK_EQ(request(WDOGIOC_GWDOGS, &nowhere), EFAULT);
    });
    KCHECK_EQ(sysmon_wdog_unregister(&other), 0);
}
