/* All of `descriptors` once more, while notifications write the results of select and poll. */
#define main descriptors
#include "descriptors.cc"
#undef main

#include "abi/sysctl.h"

extern "C" int __sysctl(const int *name, unsigned namelen, void *old, std::size_t *oldlen,
                        const void *fresh, std::size_t length);

// Finds the number that the kernel gave a setting below CTL_KERN, by asking for all of them and
// comparing names; -1 if there is none.
static int number_of(const char *name)
{
    static sysctlnode nodes[80];
    const int children[] = {CTL_KERN, CTL_QUERY};
    std::size_t size = sizeof(nodes);
    sysctlnode query = {};

    query.sysctl_flags = SYSCTL_VERSION;
    CHECK(__sysctl(children, 2, nodes, &size, &query, sizeof(query)) == 0);
    // The call has set size to the bytes that it filled in.
    for (unsigned i = 0; i < size / sizeof(sysctlnode); i++)
        if (strcmp(nodes[i].sysctl_name, name) == 0)
            return nodes[i].sysctl_num;
    return -1;
}

int main()
{
    const int name[] = {CTL_KERN, number_of("direct_select")}, on = 1, off = 0;

    CHECK(__sysctl(name, 2, nullptr, nullptr, &on, sizeof(on)) == 0);
    const int result = descriptors();
    // Switched off whatever the result was, so that it does not stay on for later programs.
    CHECK(__sysctl(name, 2, nullptr, nullptr, &off, sizeof(off)) == 0);
    // The checks made here after descriptors() has returned are not in its result.
    return result || failed_checks != 0;
}
