/*
 * What the kernel's own models share: each is a module with listeners on some scopes, and shows
 * itself and its settings in the sysctl tree below security.models.
 */
#pragma once

#include "kern/auth/kauth.h"
#include "kern/hook/module.h"
#include "kern/sysctl/sysctl.h"
#include "secmodel/secmodel.h"
#include <span>

struct secmodel_listener {
    const char *scope;
    kauth_scope_callback *callback;
    std::uint64_t actions = ~std::uint64_t{0}; /* see kauth_listen_for() */
    std::uint64_t may_deny = 0;                /* in the vnode scope; see kauth_denies_only() */
    kauth_listener *installed = nullptr;
};

struct secmodel_module {
    const char *command; /* the name of its module's function, for messages */
    const char *identifier;
    const char *name;
    secmodel_eval_t *eval = nullptr;
    std::span<secmodel_listener> listeners = {};
    secmodel *registered = nullptr;
};

extern "C" {
/* What their modules' functions do. The models' listeners are installed in any case. */
int secmodel_modcmd(secmodel_module *, modcmd_t);
}

/* security.models.NODE.name */
void secmodel_create_node(const char *node, const char *name);
/* security.models.NODE.SETTING, an int that may be written. */
void secmodel_create_setting(const char *node, const char *setting, int *, sysctl_handler *);

/* A set of the requests of an action, a bit each. Scopes have at most 46. */
using secmodel_requests = std::uint64_t;
inline constexpr secmodel_requests ANY_REQUEST = ~secmodel_requests{0};

constexpr secmodel_requests request_range(unsigned first, unsigned last)
{
    return (secmodel_requests{2} << last) - (secmodel_requests{1} << first);
}

/* The argument that has the request's number. */
inline bool has_request(secmodel_requests set, const void *argument)
{
    const auto request = reinterpret_cast<std::uintptr_t>(argument);
    return set == ANY_REQUEST || (request < 64 && (set >> request & 1));
}
