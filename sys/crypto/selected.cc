#include "crypto/selected.h"

#include "lib/libkern/string.h"

void crypto_create_selected(const char *cipher, sysctl_handler *handler)
{
    const sysctlnode *parent = nullptr;

    sysctl_createv({.created = &parent,
                    .path = {CTL_KERN, CTL_CREATE},
                    .name = "crypto",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    sysctl_createv({.parent = &parent,
                    .created = &parent,
                    .path = {CTL_CREATE},
                    .name = cipher,
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    sysctl_createv({.parent = &parent,
                    .path = {CTL_CREATE},
                    .name = "selected",
                    .type = CTLTYPE_STRING,
                    .flags = CTLFLAG_PERMANENT | CTLFLAG_READONLY,
                    .handler = handler});
}

int crypto_report_selected(const sysctl_request *r, const sysctlnode *node, const char *name)
{
    sysctlnode answer = *node;
    answer.sysctl_data = const_cast<char *>(name);
    answer.sysctl_size = strlen(name) + 1;
    return sysctl_lookup(r, &answer);
}
