/* What `exec` does with files of its own, on a disk's volume. */
#define main exec
#include "exec.cc"
#undef main

#include "on_disk.h"

int main()
{
    return run_on_disk(try_everything, "/tmp");
}
