/*
 * Tests loading and unloading with requirements, and the hooks that modules set. Three small
 * modules share a command function that writes down a letter for each start and stop, so the order
 * can be compared with a string; an observer counts loads against unloads. The hook test lets one
 * thread sleep inside a call while another takes the hook back.
 */
#include "abi/errno.h"
#include "abi/module.h"
#include "kern/hook/module.h"
#include "kern/module/module_impl.h"
#include "kern/sched/switch.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"

/* What was asked of the modules: a letter for each, small when it goes. */
static constinit char asked[16] = {};
// Goes on counting past the end of the array, whose index wraps; was_asked clears it.
static constinit unsigned nasked = 0;
static constinit int refusal = 0; /* of the next one that is to go or to come */

// A module is not told its own name in a command, so each gets an instance with its own letter.
template <char Letter>
static int command(modcmd_t what, void *)
{
    if (what != MODULE_CMD_INIT && what != MODULE_CMD_FINI)
        return ENOTTY;
    // Returned before anything is written down, so refused commands leave no letter.
    if (refusal)
        return refusal;
    asked[nasked++ % sizeof(asked)] = what == MODULE_CMD_INIT ? Letter : char(Letter + 'a' - 'A');
    return 0;
}

static bool was_asked(const char *letters)
{
    // Gathers the result instead of returning early, so that the count is always cleared for the
    // next check.
    bool good = true;
    unsigned i = 0;
    for (; letters[i]; i++)
        good &= i < nasked && asked[i] == letters[i];
    good &= i == nasked;
    nasked = 0;
    return good;
}

#define TEST_MODULE(name, letter, required)                                                        \
    static constexpr modinfo name = {MODULE_VERSION, MODULE_CLASS_MISC, command<letter>, #name,    \
                                     required}
TEST_MODULE(test_ground, 'G', nullptr);
TEST_MODULE(test_middle, 'M', "test_ground");
TEST_MODULE(test_top, 'T', "test_middle,test_ground");
// Those that require others come first, so the loops below can unload in this order.
static constexpr const modinfo *modules[] = {&test_top, &test_middle, &test_ground};

static constinit int told = 0;

KTEST(modules_bring_what_they_require)
{
    KCHECK_EQ(module_builtin_add(modules, 3, false), 0);
    KCHECK_EQ(module_builtin_add(&modules[1], 1, false), EEXIST);
    module_callbacks *observer =
        module_register_callbacks([](module *) { told++; }, [](module *) { told--; });
    // Modules loaded before the test were told on registration, so the count need not start at 0.
    const int before = told;

    /* Start-up goes on without those that fail, which may still come later. */
    refusal = EIO;
    module_init_class(MODULE_CLASS_MISC);
    KCHECK_EQ(module_load("test_top", 0, nullptr, MODULE_CLASS_ANY), EIO);
    refusal = 0;
    KCHECK(was_asked(""));
    KCHECK_EQ(module_load("test_top", 0, nullptr, MODULE_CLASS_ANY), 0);
    // The top one asks for the middle one, which asks for the ground; the ground is then found
    // loaded and not started twice.
    KCHECK(was_asked("GMT"));
    KCHECK_EQ(module_load("test_top", 0, nullptr, MODULE_CLASS_ANY), EEXIST);
    // Two modules count on the ground now, and one on the middle.
    KCHECK_EQ(module_unload("test_ground"), EBUSY);
    KCHECK_EQ(module_unload("test_middle"), EBUSY);

    /* One that refuses to go is not told gone. */
    const int loaded = told;
    KCHECK(loaded > before);
    refusal = EBUSY;
    KCHECK_EQ(module_unload("test_top"), EBUSY);
    refusal = 0;
    KCHECK_EQ(told, loaded);

    // Unloading the top frees the middle, and that in turn the ground.
    for (const modinfo *info : modules)
        KCHECK_EQ(module_unload(info->mi_name), 0);
    KCHECK(was_asked("tmg"));
    KCHECK_EQ(module_unload("test_top"), ENOENT);

    /* What was sent away comes back only when it is insisted on. */
    KCHECK_EQ(module_load("test_ground", 0, nullptr, MODULE_CLASS_ANY), EPERM);
    KCHECK_EQ(module_load("test_ground", MODCTL_LOAD_FORCE, nullptr, MODULE_CLASS_ANY), 0);
    // ENOSYS is the answer once module_load_vfs_init has run.
    KCHECK_EQ(module_load("absent", 0, nullptr, MODULE_CLASS_ANY), ENOSYS);
    for (const modinfo *info : modules) {
        // The result is ignored, because only the ground is loaded; the others answer ENOENT.
        module_unload(info->mi_name);
        KCHECK_EQ(module_builtin_remove(info, false), 0);
    }
    module_unregister_callbacks(observer);
    // Unregistering takes back the modules still loaded, so loads and unloads cancel out.
    KCHECK_EQ(told, 0);
}

KTEST(a_hook_goes_when_its_last_call_has_ended)
{
    static constinit module_hook<int(int)> hook = {};
    static constinit bool unset = false;

    // Nothing is set yet, so the first argument comes back.
    KCHECK_EQ(hook.call(-1, 3), -1);
    {
        kernconfig_guard guard;
        hook.set([](int ticks) {
            kpause("test", false, ticks, nullptr);
            return ticks;
        });
    }
    unset = false;
    test_threads threads;
    threads.start(
        [](void *) {
            KCHECK_EQ(hook.call(-1, 10), 10);
            KCHECK(!unset);
            kthread_exit(0);
        },
        nullptr);
    // Gives the first thread time to enter its call of 10 ticks before the hook is taken back.
    kpause("test", false, 2, nullptr);
    threads.start(
        [](void *) {
            {
                kernconfig_guard guard;
                hook.unset();
            }
            unset = true;
            kthread_exit(0);
        },
        nullptr);
    kpause("test", false, 3, nullptr);
    // About 5 ticks have passed, so the call is still under way and unset must be waiting.
    KCHECK(!unset);
    // New calls are turned away already while unset waits for the old one.
    KCHECK_EQ(hook.call(-1, 1), -1);
    threads.join();
    KCHECK(unset);
}
