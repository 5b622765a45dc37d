/* Whether, where and whose: the settings of core files. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/process/limits/limits.h"
#include "kern/signal/sigexit.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "lib/libkern/string.h"

static constexpr std::size_t NAME_SIZE = sizeof(defcorename);
static_assert(sizeof(security_setidcore_path) == NAME_SIZE);

static int may_set_setidcore()
{
    return kauth_authorize_system(cred_of(curlwp), KAUTH_SYSTEM_SETIDCORE) ? EPERM : 0;
}

static int sysctl_security_setidcore(const sysctl_request *r, const sysctlnode *node)
{
    int *setting = static_cast<int *>(node->sysctl_data.low);
    int wanted = *setting, error;

    if (!sysctl_new_int(r, node, &wanted, &error))
        return error;
    error = may_set_setidcore();
    if (!error)
        *setting = wanted;
    return error;
}

/* A name may not be empty. */
static int set_core_name(const sysctl_request *r, const sysctlnode *node, int (*may_set)())
{
    char *name = static_cast<char *>(node->sysctl_data.low);
    char *wanted = kmem_alloc_array<char>(NAME_SIZE);

    memcpy(wanted, name, NAME_SIZE);
    int error = sysctl_lookup_memory(r, node, wanted, NAME_SIZE);
    if (!error && r->newp && r->newlen > 0) {
        error = may_set ? may_set() : 0;
        if (!error && !wanted[0])
            error = EINVAL;
        if (!error)
            memcpy(name, wanted, NAME_SIZE);
    }
    kmem_free_array(wanted, NAME_SIZE);
    return error;
}

static int sysctl_kern_defcorename(const sysctl_request *r, const sysctlnode *node)
{
    return set_core_name(r, node, nullptr);
}

static int sysctl_security_setidcorename(const sysctl_request *r, const sysctlnode *node)
{
    return set_core_name(r, node, may_set_setidcore);
}

static constexpr sysctl_item setidcore_int(const char *name, int *setting)
{
    return {.number = CTL_CREATE,
            .name = name,
            .type = CTLTYPE_INT,
            .flags = CTLFLAG_READWRITE,
            .data = setting,
            .size = sizeof(*setting),
            .handler = sysctl_security_setidcore};
}

void sysctl_coredump_setup(sysctllog **)
{
    static constexpr sysctl_item items[] = {
        {.number = 45,
         .name = "defcorename",
         .type = CTLTYPE_STRING,
         .flags = CTLFLAG_READWRITE,
         .data = defcorename,
         .size = NAME_SIZE,
         .handler = sysctl_kern_defcorename},
        sysctl_switch(46, "logsigexit", &kern_logsigexit),
    };
    static constexpr sysctl_item items_of_setid[] = {
        setidcore_int("dump", &security_setidcore_dump),
        {.number = CTL_CREATE,
         .name = "path",
         .type = CTLTYPE_STRING,
         .flags = CTLFLAG_READWRITE,
         .data = security_setidcore_path,
         .size = NAME_SIZE,
         .handler = sysctl_security_setidcorename},
        setidcore_int("owner", &security_setidcore_owner),
        setidcore_int("group", &security_setidcore_group),
        setidcore_int("mode", &security_setidcore_mode),
    };
    const sysctlnode *coredump;

    sysctl_create_items(CTL_KERN, items);
    sysctl_create_group({.created = &coredump, .path = {CTL_KERN, CTL_CREATE}, .name = "coredump"});
    sysctl_create_group({.parent = &coredump,
                         .path = {CTL_CREATE},
                         .name = "setid",
                         .description = "core dumps of set-id processes"},
                        items_of_setid);
}
