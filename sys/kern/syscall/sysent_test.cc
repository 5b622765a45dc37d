/*
 * Checks the table of system calls: its word counts and flags, the comparison of argument records
 * at compile time, and packages that are established, called and taken away. The tests that change
 * the table unload a module first, so that its slots are free, and hold kernconfig meanwhile. To
 * make a package busy, one thread sleeps inside a call until `may_leave` is set under
 * `inside_lock` and `inside_cv` is signalled.
 */
#include "abi/errno.h"
#include "abi/module.h"
#include "kern/hook/module.h"
#include "kern/sync/kernconfig.h"
#include "kern/syscall/record.h"
#include "kern/syscall/syscalls.h"
#include "kern/syscall/sysent.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"

/* What the entry code copies from the program's stack: wrong counts give wrong arguments. */
KTEST(argument_words)
{
    // In lseek two words come before the 64-bit offset, which has place 2 and takes two more; the
    // last argument makes five, rounded up to six because a record with a wide argument has an
    // even number of words.
    static constexpr struct {
        int code;
        unsigned words;
        std::uint32_t flags;
    } cases[] = {
        {SYS_fork, 0, 0},
        {SYS_write, 3, SYCALL_ARG_PTR},
        {SYS_lseek, 6, SYCALL_NARGS64 | SYCALL_ARG0_64 << 2 | SYCALL_RET_64},
        {SYS_mmap, 8, SYCALL_NARGS64 | SYCALL_ARG0_64 << 6 | SYCALL_ARG_PTR},
        {SYS_fsync_range, 6, 2 * SYCALL_NARGS64 | SYCALL_ARG0_64 << 2 | SYCALL_ARG0_64 << 3},
        {SYS_posix_fadvise, 8, 2 * SYCALL_NARGS64 | SYCALL_ARG0_64 << 2 | SYCALL_ARG0_64 << 3},
        {SYS___futex, 7, SYCALL_ARG_PTR},
        {SYS___syscall, 10, SYCALL_NARGS64 | SYCALL_ARG0_64 | SYCALL_INDIRECT},
    };

    for (auto [code, words, flags] : cases) {
        KCHECK_EQ(sysent[code].sy_narg, words);
        KCHECK_EQ(sysent[code].sy_argsize, words * 4);
        KCHECK_EQ(sysent[code].sy_flags, flags);
    }
}

static constexpr int ABSENT = 11; /* a number without a call */

/* Slots without a call, too, while the module is away that brings them. */
class module_away
{
public:
    explicit module_away(const char *name) : name_(name) { KCHECK_EQ(module_unload(name_), 0); }
    ~module_away()
    {
        KCHECK_EQ(module_load(name_, MODCTL_LOAD_FORCE, nullptr, MODULE_CLASS_ANY), 0);
    }

private:
    const char *const name_;
};

/* Where a thread stays inside a call until the test lets it go. */
static constinit kmutex inside_lock = {};
static constinit kcondvar inside_cv = {};
static constinit bool may_leave = false;

/* The build finds records of arguments that differ from the list of calls. */
namespace
{
struct address_first {
    user_ptr<const char> path;
    std::int32_t flags;
};
struct wide_last {
    std::int32_t fd, pad;
    std::int64_t offset;
};
} // namespace

// Only the type of the handler matters, so a null pointer will do.
static_assert(takes<call_arguments("*path, flags"), address_first>(nullptr));
static_assert(!takes<call_arguments("path, flags"), address_first>(nullptr));
static_assert(!takes<call_arguments("*path, *flags"), address_first>(nullptr));
static_assert(!takes<call_arguments("*path"), address_first>(nullptr));
static_assert(!takes<call_arguments("*path, flags, mode"), address_first>(nullptr));
// A handler without a record agrees only with an empty list.
static_assert(!takes<call_arguments("*path, flags"), void>(nullptr));
static_assert(takes<call_arguments("fd, pad, offset:64"), wide_last>(nullptr));
// Both sides have 16 bytes, so the size alone would pass; but four values do not fit into three
// members.
static_assert(!takes<call_arguments("fd, pad, high, low"), wide_last>(nullptr));

static int sleeping_call(lwp *, const void *, register_t *)
{
    mutex_guard guard(inside_lock);
    // The condition is tested again after every wakeup, and cv_wait() gives up the lock during the
    // sleep, so that the test can set `may_leave`.
    while (!may_leave)
        cv_wait(&inside_cv, &inside_lock);
    return 0;
}

// The detour through sys_syscall() is needed: it sets `l_sysent`, by which syscall_disestablish()
// notices the thread. A direct call of sleeping_call() would go unseen.
static void make_sleeping_call(void *)
{
    static constexpr sys_syscall_args arguments = {ABSENT, {}};
    register_t results[2];

    sys_syscall(curlwp, &arguments, results);
    kthread_exit(0);
}

static int adding_call(lwp *, const void *arguments, register_t *results)
{
    auto words = static_cast<const std::int32_t *>(arguments);
    results[0] = words[0] + words[1];
    return 0;
}

KTEST(packages_come_and_go)
{
    static constexpr syscall_patch package[] = {
        {SYS_aio_read, 0, adding_call}, {ABSENT, 0, sleeping_call}, {}};
    // The first entry is free and the second is not, so a function that stored while it checked
    // would leave the first one behind. `too_far` does the same with the first number past the
    // table.
    static constexpr syscall_patch taken[] = {
        {SYS_aio_write, 0, adding_call}, {SYS_reboot, 0, adding_call}, {}};
    static constexpr syscall_patch too_far[] = {
        {SYS_aio_write, 0, adding_call}, {SYS_NSYSENT, 0, adding_call}, {}};
    // Declared before the guard and so destroyed after it: the module is loaded again when the
    // package is gone and kernconfig is released.
    const module_away away("aio");
    kernconfig_guard guard;

    KCHECK_EQ(syscall_establish(nullptr, taken), EBUSY);
    KCHECK_EQ(syscall_establish(nullptr, too_far), EINVAL);
    KCHECK_EQ(sysent[SYS_aio_write].sy_call, sys_nomodule);

    KREQUIRE(syscall_establish(nullptr, package) == 0);
    KCHECK_EQ(syscall_establish(nullptr, package), EBUSY);

    mutex_init(&inside_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&inside_cv, "inside");
    may_leave = false;
    {
        test_threads threads;
        KCHECK(wait_until_asleep_on(threads.start(make_sleeping_call, nullptr), &inside_cv));
        // The refusal must also put back the handlers that had already been replaced, even that of
        // the call nobody is in.
        KCHECK_EQ(syscall_disestablish(nullptr, package), EBUSY);
        KCHECK_EQ(sysent[SYS_aio_read].sy_call, adding_call);

        // Declared after `threads` and so destroyed first: the sleeper can have the lock again by
        // the time `threads` goes.
        mutex_guard inside_guard(inside_lock);
        may_leave = true;
        cv_broadcast(&inside_cv);
    }
    KCHECK_EQ(syscall_disestablish(nullptr, package), 0);
    // The two numbers go back to different defaults, since only the first is a slot for modules.
    KCHECK_EQ(sysent[SYS_aio_read].sy_call, sys_nomodule);
    KCHECK_EQ(sysent[ABSENT].sy_call, sys_nosys);
}

KTEST(indirect_calls)
{
    static constexpr syscall_patch package[] = {{SYS_aio_read, 0, adding_call}, {}};
    // The number is one table length too high and must still reach the handler, which adds 30 and
    // 12.
    static constexpr sys_syscall_args narrow = {SYS_aio_read + SYS_NSYSENT, {30, 12}};
    static constexpr sys_syscall_args itself = {SYS_syscall, {}};
    static constexpr sys___syscall_args wide = {SYS_aio_read, {40, 2}}, other = {SYS_syscall, {}};
    register_t results[2] = {};
    const module_away away("aio");
    kernconfig_guard guard;

    KREQUIRE(syscall_establish(nullptr, package) == 0);
    KCHECK_EQ(sys_syscall(curlwp, &narrow, results), 0);
    KCHECK_EQ(results[0], 42);
    KCHECK_EQ(sys___syscall(curlwp, &wide, results), 0);
    KCHECK_EQ(results[0], 42);
    // Each indirect call must refuse SYS_syscall, whether that is itself or the other one.
    KCHECK_EQ(sys_syscall(curlwp, &itself, results), ENOSYS);
    KCHECK_EQ(sys___syscall(curlwp, &other, results), ENOSYS);
    KCHECK_EQ(syscall_disestablish(nullptr, package), 0);
}
