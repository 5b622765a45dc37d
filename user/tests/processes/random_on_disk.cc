/* All of `random_calls` on a disk's volume, mostly calls for its files. */
#define main random_calls
#include "random_calls.cc"
#undef main

#include "on_disk.h"

static char **arguments;

int main(int count, char **argv)
{
    arguments = argv;
    has_files = true;
    (void)count;
    return run_on_disk([] { return random_calls(2, arguments); }, MNT_ASYNC);
}
