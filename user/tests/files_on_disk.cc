/* All of `files` once more, on a disk's volume. */
#define main files
#include "files.cc"
#undef main

#include "on_disk.h"

int main()
{
    return run_on_disk(files);
}
