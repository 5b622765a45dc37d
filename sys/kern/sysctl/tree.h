/* What the parts of the sysctl tree share. Everything here wants the tree locked. */
#pragma once

#include "kern/sysctl/sysctl.h"
#include <span>

/* None for a node that is not an inner one. */
inline std::span<sysctlnode> sysctl_children(const sysctlnode *node)
{
    if (SYSCTL_TYPE(node->sysctl_flags) != CTLTYPE_NODE || !node->sysctl_child)
        return {};
    return {node->sysctl_child.low, node->sysctl_clen};
}

inline const sysctlnode *sysctl_root_of(const sysctlnode *node)
{
    while (const sysctlnode *parent = node->sysctl_parent)
        node = parent;
    return node;
}

/* 0, or EINVAL with a complaint in that function's name when the record is damaged. */
int sysctl_check_version(const sysctlnode *, const char *function);

/* May the caller do this? The kernel itself always may. */
int sysctl_authorize(lwp *, int request);

/* Read the node record that comes with a request; give one back if there is room for it. */
int sysctl_read_record(const sysctl_request *, sysctlnode *);
int sysctl_return_record(const sysctl_request *, const sysctlnode *);

/* The stamps of a request and a node agree, or the request has none. */
inline bool sysctl_stamp_fits(std::uint32_t stamp, const sysctlnode *node)
{
    return stamp == 0 || stamp == node->sysctl_ver || stamp == sysctl_root_of(node)->sysctl_ver;
}

/* Zeroed room for a value whose size a program may have chosen; null when it is too large. */
void *sysctl_alloc_value(std::size_t size);

/* Attach a description, as it is or as a copy. A copy that there is no memory for is left off. */
void sysctl_set_description(sysctlnode *, const char *, bool copy);
void sysctl_free_text(const char *);

/* The parts of a node that are its own. */
void sysctl_free_owned(sysctlnode *);
void sysctl_free_children(sysctlnode *);
