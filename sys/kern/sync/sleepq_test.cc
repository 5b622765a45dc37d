#include "kern/cpu/info.h"
#include "kern/sync/sleepq.h"
#include "kern/test/ktest.h"

/* Without a scheduler to switch with, a sleep must still leave lock and level as asked. */
KTEST(sleep_that_cannot_be_keeps_lock_and_level)
{
    static constexpr int levels[] = {IPL_NONE, IPL_SOFTNET, IPL_VM, IPL_HIGH};

    for (int outer : levels) {
        spl_guard guard(outer);
        for (int ipl : levels) {
            for (int release = 0; release < 2; release++) {
                kmutex mutex;
                mutex_init(&mutex, MUTEX_DEFAULT, ipl);
                mutex_enter(&mutex);
                KCHECK_EQ(sleepq_abort(&mutex, release), 0);
                KCHECK_EQ(mutex_owned(&mutex), !release);
                if (!release)
                    mutex_exit(&mutex);
                KCHECK_EQ(curcpu()->ci_cpl, outer);
            }
        }
    }
}
