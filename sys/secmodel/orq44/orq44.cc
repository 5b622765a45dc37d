#include "secmodel/orq44/orq44.h"

#include "abi/errno.h"
#include "kern/base/printf.h"
#include "kern/sysctl/functions.h"
#include "secmodel/secmodel.h"

static constexpr char NAME[] = "Traditional Quarix: 4.4ORQ";

static constinit secmodel *orq44_sm = nullptr;

int secmodel_orq44_modcmd(modcmd_t command, void *)
{
    int error;

    switch (command) {
    case MODULE_CMD_INIT:
        error = secmodel_register(&orq44_sm, "org.quarix.secmodel.orq44", NAME, nullptr, nullptr,
                                  nullptr);
        if (error)
            printf("secmodel_orq44_modcmd::init: secmodel_register returned %d\n", error);
        return error;
    case MODULE_CMD_FINI:
        error = secmodel_deregister(orq44_sm);
        if (error)
            printf("secmodel_orq44_modcmd::fini: secmodel_deregister returned %d\n", error);
        return error;
    default:
        return ENOTTY;
    }
}

constinit const modinfo secmodel_orq44_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_SECMODEL,
    .mi_modcmd = secmodel_orq44_modcmd,
    .mi_name = "secmodel_orq44",
    .mi_required = "suser",
};

void sysctl_security_orq44_setup(sysctllog **)
{
    secmodel_create_node("orq44", NAME);
}
