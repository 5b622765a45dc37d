/*
 * Registers a model that has no listeners and so decides nothing itself. Its module requires three
 * others by name, which makes it a way to load them together. Its sysctl node shows just the name
 * from here.
 */
#include "secmodel/orq44/orq44.h"

#include "kern/sysctl/functions.h"
#include "secmodel/model.h"

static constexpr char NAME[] = "Traditional Quarix: 4.4ORQ";

static constinit secmodel_module orq44 = {
    .command = "secmodel_orq44_modcmd",
    .identifier = "org.quarix.secmodel.orq44",
    .name = NAME,
};

int secmodel_orq44_modcmd(modcmd_t command, void *)
{
    return secmodel_modcmd(&orq44, command);
}

constinit const modinfo secmodel_orq44_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_SECMODEL,
    .mi_modcmd = secmodel_orq44_modcmd,
    .mi_name = "secmodel_orq44",
    .mi_required = "suser,securelevel,extensions",
};

void sysctl_security_orq44_setup(sysctllog **)
{
    secmodel_create_node("orq44", NAME);
}
