/* All of `file_data` once more, on a disk's volume. */
#define main file_data
#include "file_data.cc"
#undef main

#include "on_disk.h"

int main()
{
    return run_on_disk(file_data);
}
