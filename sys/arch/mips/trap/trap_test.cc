/* Ends in a panic. What it must print stands beside its name in CMake. */
#include "kern/test/ktest.h"

static int *volatile nowhere = reinterpret_cast<int *>(0x10);

KTEST(a_wild_store_is_reported)
{
    *nowhere = 1;
}
