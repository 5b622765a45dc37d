/* Find sysctl nodes by name: most have whatever number they were given. */
#pragma once

#include "kern/sysctl/sysctl.h"
#include "lib/libkern/string.h"

/* The number of a child of the node at a path of numbers; 0 if there is none of that name. */
inline int sysctl_child_number(const int *path, unsigned length, const char *child)
{
    static sysctlnode nodes[128];
    int query[CTL_MAXNAME];
    std::size_t size = sizeof(nodes);
    sysctlnode version = {};

    memcpy(query, path, length * sizeof(int));
    query[length] = CTL_QUERY;
    version.sysctl_flags = SYSCTL_VERSION;
    if (old_sysctl(query, length + 1, nodes, &size, &version, sizeof(version), nullptr) != 0)
        return 0;
    for (std::size_t i = 0; i < size / sizeof(sysctlnode); i++) {
        if (strcmp(nodes[i].sysctl_name, child) == 0)
            return nodes[i].sysctl_num;
    }
    return 0;
}
