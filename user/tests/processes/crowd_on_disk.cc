/* All of `crowd` on a disk's volume, with next to no cache for its blocks. */
#define main crowd
#include "crowd.cc"
#undef main

#include "on_disk.h"
#include <sys/sysctl.h>

static char **arguments;

/* Returns what it was before. */
static unsigned change_setting(const char *name, unsigned value)
{
    int path[CTL_MAXNAME];
    sysctlnode node;
    unsigned before = 0;
    std::size_t size = sizeof(before);
    const int length = find_setting(name, path, &node);
    CHECK(length > 0 && sysctl(path, length, &before, &size, &value, sizeof(value)) == 0);
    return before;
}

int main(int, char **argv)
{
    arguments = argv;
    const unsigned least = change_setting("vm.bufmem_lowater", 16 * 1024);
    const unsigned most = change_setting("vm.bufmem_hiwater", 128 * 1024);
    const int status = run_on_disk([] { return crowd(2, arguments); });
    change_setting("vm.bufmem_hiwater", most);
    change_setting("vm.bufmem_lowater", least);
    return status || failed_checks;
}
