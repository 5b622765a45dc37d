#include "kern/process/lwp.h"
#include "kern/sync/rwlock.h"
#include "kern/test/ktest.h"

/* One thread against a model of what it holds, with only the operations that never wait. */
KTEST(operations_that_do_not_wait_follow_the_model)
{
    krwlock lock;
    rw_init(&lock);
    unsigned readers = 0;
    bool writer = false;

    for (int i = 0; i < 2000; i++) {
        switch (ktest_random() % 5) {
        case 0: {
            bool taken = rw_tryenter(&lock, RW_READER);
            KCHECK_EQ(taken, !writer);
            readers += taken;
            break;
        }
        case 1: {
            bool taken = rw_tryenter(&lock, RW_WRITER);
            KCHECK_EQ(taken, !writer && readers == 0);
            writer |= taken;
            break;
        }
        case 2:
            if (readers || writer) {
                rw_exit(&lock);
                if (writer)
                    writer = false;
                else
                    readers--;
            }
            break;
        case 3:
            if (writer) {
                rw_downgrade(&lock);
                writer = false;
                readers = 1;
            }
            break;
        case 4:
            if (readers) {
                bool upgraded = rw_tryupgrade(&lock);
                KCHECK_EQ(upgraded, readers == 1);
                if (upgraded) {
                    writer = true;
                    readers = 0;
                }
            }
            break;
        }
        KCHECK_EQ(rw_read_held(&lock), readers > 0);
        KCHECK_EQ(rw_write_held(&lock), writer);
        KCHECK_EQ(rw_lock_held(&lock), readers > 0 || writer);
        if (readers || writer)
            KCHECK_EQ(rw_lock_op(&lock), writer ? RW_WRITER : RW_READER);
        KCHECK_EQ(rw_owner(&lock), writer ? curlwp : nullptr);
    }
    while (readers-- > 0)
        rw_exit(&lock);
    if (writer)
        rw_exit(&lock);
    rw_destroy(&lock);
    KCHECK(!rw_read_held(nullptr) && !rw_write_held(nullptr));
}
