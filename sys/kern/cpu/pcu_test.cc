/* A unit with one register that several threads use in turn. */
#include "kern/cpu/pcu.h"
#include "kern/test/ktest.h"
#include "kern/test/threads.h"

// What the hooks below record for one thread. `loads` counts all calls of load(), `afresh` and
// `kept` two of its three cases; the third copies `saved` back.
struct user {
    unsigned saved;
    unsigned loads;
    unsigned afresh;
    unsigned kept; /* was still in the unit */
};

static unsigned unit_register;
static bool unit_on;

static user *state_of(lwp *l)
{
    // The hooks get nothing but the thread, so l_private must point to its record before the unit
    // is first used.
    return static_cast<user *>(l->l_private);
}

static void save(lwp *l)
{
    state_of(l)->saved = unit_register;
}

static void load(lwp *l, unsigned flags)
{
    user *u = state_of(l);

    u->loads++;
    unit_on = true;
    // Tested first, because pcu_load() passes PCU_VALID along with PCU_REENABLE, and `saved` may
    // be out of date then.
    if (flags & PCU_REENABLE)
        u->kept++;
    else if (flags & PCU_VALID)
        unit_register = u->saved;
    else
        u->afresh++, unit_register = 0;
}

static void release(lwp *)
{
    unit_on = false;
}

static constexpr pcu_ops unit = {0, save, load, release};

/* As the trap of a switched-off unit does. */
static unsigned &use_unit()
{
    // That the unit is on does not tell for whom: another thread may have left it so. l_pcu_cpu
    // tells whether the registers in it are this thread's.
    if (!unit_on || curlwp->l_pcu_cpu[0] == nullptr)
        pcu_load(&unit);
    return unit_register;
}

static void count_in_unit(void *state)
{
    unsigned before = kthread_fpu_enter();

    curlwp->l_private = state;
    for (unsigned i = 0; i < 50; i++) {
        // After a yield another thread may have taken the unit; the count must then come back from
        // `saved`.
        KCHECK_EQ(use_unit(), i);
        use_unit()++;
        if (ktest_random() % 2)
            yield();
    }
    pcu_save(&unit, curlwp);
    KCHECK_EQ(state_of(curlwp)->saved, 50);
    // pcu_save() also released the unit, so this use loads the 50 from memory.
    KCHECK_EQ(use_unit(), 50);
    // Drops the saved 50 too, so the next use starts at 0. That is the second `afresh` the test
    // counts.
    pcu_discard(&unit, curlwp, false);
    KCHECK_EQ(use_unit(), 0);
    pcu_discard(&unit, curlwp, false);
    kthread_fpu_exit(before);
    kthread_exit(0);
}

KTEST(each_thread_finds_its_own_registers)
{
    user users[3] = {};
    {
        test_threads threads;
        for (user &u : users)
            threads.start(count_in_unit, &u);
    }
    for (const user &u : users) {
        KCHECK_EQ(u.afresh, 2);
        // Three loads happen in any case: the first use, the one after pcu_save() and the one
        // after the discard. A fourth shows that the thread lost the unit in between.
        KCHECK(u.loads > 3);
    }
    KCHECK_EQ(curcpu()->ci_data.cpu_pcu_curlwp[0], nullptr);
}

KTEST(registers_of_a_lone_user_stay_in_the_unit)
{
    user u = {};
    void *before = curlwp->l_private;

    curlwp->l_private = &u;
    use_unit() = 7;
    // l_pcu_cpu stays set, so pcu_load() only switches the unit on again: `kept` becomes 1 and
    // nothing is saved.
    unit_on = false; /* as for a thread between */
    KCHECK_EQ(use_unit(), 7);
    KCHECK_EQ(u.kept, 1);
    KCHECK_EQ(u.saved, 0);
    // Gives up the unit while l_private still points to `u`, which ends with this test.
    pcu_discard(&unit, curlwp, false);
    curlwp->l_private = before;
}
