#include "crypto/selected.h"

#include "lib/libkern/string.h"

void crypto_create_selected(const char *cipher, sysctl_handler *handler)
{
    const sysctlnode *parent = nullptr;

    sysctl_createv(nullptr, 0, nullptr, &parent, CTLFLAG_PERMANENT, CTLTYPE_NODE, "crypto", nullptr,
                   nullptr, 0, nullptr, 0, CTL_KERN, CTL_CREATE, CTL_EOL);
    sysctl_createv(nullptr, 0, &parent, &parent, CTLFLAG_PERMANENT, CTLTYPE_NODE, cipher, nullptr,
                   nullptr, 0, nullptr, 0, CTL_CREATE, CTL_EOL);
    sysctl_createv(nullptr, 0, &parent, nullptr, CTLFLAG_PERMANENT | CTLFLAG_READONLY,
                   CTLTYPE_STRING, "selected", nullptr, handler, 0, nullptr, 0, CTL_CREATE,
                   CTL_EOL);
}

int crypto_report_selected(const sysctl_request *r, const sysctlnode *node, const char *name)
{
    sysctlnode answer = *node;
    answer.sysctl_data = const_cast<char *>(name);
    answer.sysctl_size = strlen(name) + 1;
    return sysctl_lookup(r, &answer);
}
