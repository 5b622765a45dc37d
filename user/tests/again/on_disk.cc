/*
 * All of another test once more, on a disk's volume. The build says which, and how it is mounted.
 */
#define main whole_test
#include TEST_SOURCE
#undef main

#include "on_disk.h"

int main()
{
    return run_on_disk(whole_test, MOUNT_FLAGS);
}
