#include "abi/errno.h"
#include "kern/hook/callback.h"
#include "kern/hook/simplehook.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"
#include "machine/ipl.h"
#include <initializer_list>

static constinit int ran = 0; /* the decimal digits tell who, in order */

static int note(int who)
{
    ran = ran * 10 + who;
    return who;
}

static bool ran_are(int wanted)
{
    bool same = ran == wanted;
    ran = 0;
    return same;
}

KTEST(next_run_goes_on_behind_the_last)
{
    callback_head head;
    callback_entry entries[3];
    int numbers[] = {1, 2, 3};
    auto stop_at_argument = [](callback_entry *, void *number, void *stop) {
        int who = note(*static_cast<int *>(number));
        return int(who == *static_cast<int *>(stop));
    };

    callback_head_init(&head, IPL_NONE);
    for (int i = 0; i < 3; i++)
        callback_register(&head, &entries[i], &numbers[i], stop_at_argument);

    int stop = 2, nobody = 0;
    KCHECK_EQ(callback_run_roundrobin(&head, &stop), 1);
    KCHECK(ran_are(12));
    KCHECK_EQ(callback_run_roundrobin(&head, &stop), 1);
    KCHECK(ran_are(312));

    /* Its turn passes on to the one behind it. */
    callback_unregister(&head, &entries[2]);
    KCHECK_EQ(callback_run_roundrobin(&head, &nobody), 0);
    KCHECK(ran_are(12));
    callback_unregister(&head, &entries[0]);
    callback_unregister(&head, &entries[1]);
    KCHECK_EQ(callback_run_roundrobin(&head, &nobody), 0);
    KCHECK(ran_are(0));
    callback_head_destroy(&head);
}

static constinit simplehook *hooks = nullptr;
static constinit simplehook_entry *first = nullptr, *second = nullptr;

KTEST(hooks_may_change_the_running_list)
{
    hooks = simplehook_create(IPL_NONE, "test");
    first = simplehook_establish(hooks, [](void *) { return note(1); }, nullptr);
    second = simplehook_establish(
        hooks,
        [](void *) {
            KCHECK_EQ(simplehook_dohooks(hooks), EBUSY);
            simplehook_disestablish(hooks, first, nullptr);
            simplehook_disestablish(hooks, second, nullptr);
            simplehook_establish(hooks, [](void *) { return note(3); }, nullptr);
            return note(2);
        },
        nullptr);

    KCHECK_EQ(simplehook_dohooks(hooks), 0);
    KCHECK(ran_are(2));
    KCHECK_EQ(simplehook_dohooks(hooks), 0);
    KCHECK(ran_are(3));
    KCHECK(simplehook_has_hooks(hooks));
    simplehook_destroy(hooks);
}

static constinit volatile bool may_end = false, is_gone = false;
static constinit kmutex own_lock = {};

static void run_hooks(void *)
{
    simplehook_dohooks(hooks);
    kthread_exit(0);
}

template <bool Locked>
static void take_hook_away(void *)
{
    if (Locked)
        mutex_enter(&own_lock);
    simplehook_disestablish(hooks, first, Locked ? &own_lock : nullptr);
    is_gone = true;
    if (Locked)
        mutex_exit(&own_lock);
    kthread_exit(0);
}

/* What a hook uses may go away as soon as the hook is taken off, so that waits for its end. */
KTEST(a_running_hook_is_not_taken_away)
{
    for (auto *take_away : {take_hook_away<false>, take_hook_away<true>}) {
        test_threads threads;
        may_end = false;
        is_gone = false;
        hooks = simplehook_create(IPL_NONE, "test");
        first = simplehook_establish(
            hooks,
            [](void *) {
                KCHECK(wait_until([] { return bool(may_end); }));
                KCHECK(!is_gone);
                return 0;
            },
            nullptr);

        threads.start(run_hooks, nullptr);
        KCHECK(wait_until([] { return hooks->hl_running == first; }));
        threads.start(take_away, nullptr);
        kpause("test", false, 3, nullptr);
        may_end = true;
        threads.join();
        KCHECK(is_gone);
        KCHECK(!simplehook_has_hooks(hooks));
        simplehook_destroy(hooks);
    }
}
