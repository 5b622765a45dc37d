/* `mapped_files` on a disk's volume. */
#define main mapped_files
#include "mapped_files.cc"
#undef main

#include "on_disk.h"

int main()
{
    return run_on_disk(mapped_files);
}
