/*
 * Puts a model into the kernel and takes it out again, and creates its sysctl nodes. INIT
 * registers the model and installs its listeners; FINI undoes this in the opposite order. What
 * both calls return is kept in the model's own structures, which therefore must be writable and
 * stay in place until FINI.
 */
#include "secmodel/model.h"

#include "abi/errno.h"
#include "kern/base/printf.h"

static void install_listeners(std::span<secmodel_listener> listeners)
{
    for (secmodel_listener &l : listeners) {
        l.installed = kauth_listen_for(l.scope, l.callback, l.actions);
        // Needs the listener that the line above has just stored.
        kauth_denies_only(l.installed, l.may_deny);
    }
}

static void remove_listeners(std::span<secmodel_listener> listeners)
{
    for (secmodel_listener &l : listeners) {
        kauth_unlisten_scope(l.installed);
        l.installed = nullptr;
    }
}

int secmodel_modcmd(secmodel_module *model, modcmd_t command)
{
    int error;

    switch (command) {
    case MODULE_CMD_INIT:
        error = secmodel_register(&model->registered, model->identifier, model->name, nullptr,
                                  model->eval, nullptr);
        if (error)
            printf("%s::init: secmodel_register returned %d\n", model->command, error);
        install_listeners(model->listeners);
        return error;
    case MODULE_CMD_FINI:
        remove_listeners(model->listeners);
        error = secmodel_deregister(model->registered);
        if (error)
            printf("%s::fini: secmodel_deregister returned %d\n", model->command, error);
        return error;
    case MODULE_CMD_AUTOUNLOAD:
        // A model with listeners must not vanish just because it seems unused, as its policy would
        // go with it.
        return model->listeners.empty() ? ENOTTY : EPERM;
    default:
        return ENOTTY;
    }
}

static void create_in_model(const char *node, const sysctl_item &item)
{
    const sysctlnode *models;

    // Both callers come through here, so the order in which models set up their nodes does not
    // matter. `models` is filled in by this call and is the parent in the next.
    sysctl_create_group({.created = &models, .path = {CTL_SECURITY, CTL_CREATE}, .name = "models"});
    sysctl_create_group({.parent = &models, .path = {CTL_CREATE}, .name = node}, {&item, 1});
}

void secmodel_create_node(const char *node, const char *name)
{
    create_in_model(node, {.number = CTL_CREATE,
                           .name = "name",
                           .type = CTLTYPE_STRING,
                           .data = const_cast<char *>(name)});
}

void secmodel_create_setting(const char *node, const char *setting, int *value,
                             sysctl_handler *handler)
{
    create_in_model(node, sysctl_setting(CTL_CREATE, setting, value, handler));
}
