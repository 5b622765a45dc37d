#include "uvm/pctparam.h"
#include "abi/errno.h"
#include "kern/sysctl/sysctl.h"

void uvm_pctparam_init(uvm_pctparam *param, int pct, int (*check)(uvm_pctparam *, int))
{
    param->check = check;
    uvm_pctparam_set(param, pct);
}

void uvm_pctparam_set(uvm_pctparam *param, int pct)
{
    param->pct = pct;
    param->scaled = pct * 256 / 100;
}

int uvm_pctparam_get(const uvm_pctparam *param)
{
    return param->pct;
}

int uvm_pctparam_check(uvm_pctparam *param, int pct)
{
    return param->check ? param->check(param, pct) : 0;
}

static int uvm_sysctlpctparam(const sysctl_request *request, const sysctlnode *node)
{
    auto *param = static_cast<uvm_pctparam *>(node->sysctl_data.low);
    int pct = param->pct, error;

    if (!sysctl_new_int(request, node, &pct, &error))
        return error;
    if (unsigned(pct) > 100)
        return EINVAL;
    if ((error = uvm_pctparam_check(param, pct)))
        return error;
    uvm_pctparam_set(param, pct);
    return 0;
}

int uvm_pctparam_createsysctlnode(uvm_pctparam *param, const char *name, const char *description)
{
    return sysctl_createv({.path = {CTL_VM, CTL_CREATE},
                           .name = name,
                           .description = description,
                           .type = CTLTYPE_INT,
                           .flags = CTLFLAG_PERMANENT | CTLFLAG_READWRITE,
                           .data = param,
                           .size = sizeof(param->pct),
                           .handler = uvm_sysctlpctparam});
}
