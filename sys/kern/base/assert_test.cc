#include "kern/base/assert.h"
#include "kern/base/system.h"
#include "kern/test/ktest.h"

/* An assertion disturbs nothing around it when the kernel is already about to stop. */
KTEST_PANICS(failed_assertions_stop_the_kernel_once,
             "panic: kernel diagnostic assertion .sum is not what it is. failed: file "
             ".*/kern/base/assert_test.cc., line [0-9]+")
{
    int sum = 0;

    panicstr = "already";
    for (int i = 1; i <= 10; i++) {
        asm("" : "+r"(i)); /* not worked out by the compiler */
        KASSERT(i != 5);
        sum += i;
    }
    panicstr = nullptr;
    KASSERT_TEXT(sum != 55, "sum is not what it is");
}
