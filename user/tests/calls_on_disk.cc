/* All of `file_calls` once more, on a disk's volume. */
#define main file_calls
#include "file_calls.cc"
#undef main

#include "on_disk.h"

int main()
{
    return run_on_disk(file_calls, MNT_ASYNC); /* without waiting for the disk */
}
