/* All of `crowd` on a disk's volume, with next to no cache for its blocks. */
#define main crowd
#include "crowd.cc"
#undef main

#include "on_disk.h"

static char **arguments;

/* Returns what it was before. */
static int exchange_setting(const char *name, int value)
{
    const int before = setting(name);
    set(name, value);
    return before;
}

int main(int, char **argv)
{
    arguments = argv;
    const int least = exchange_setting("vm.bufmem_lowater", 16 * 1024);
    const int most = exchange_setting("vm.bufmem_hiwater", 128 * 1024);
    const int status = run_on_disk([] { return crowd(2, arguments); });
    exchange_setting("vm.bufmem_hiwater", most);
    exchange_setting("vm.bufmem_lowater", least);
    return status || failed_checks;
}
