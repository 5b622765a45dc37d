/*
 * Allows what its tables list if the effective user id is 0, and otherwise defers, which leaves
 * the decision to other listeners. In most scopes the action is an index into a table of request
 * sets: each callback picks the argument that carries the request in its scope, and suser_decide
 * does the rest. Vnode actions are combinations of bits and have a rule of their own instead of a
 * table. The module description at the end ties the listeners and the evaluator to one identifier.
 */
#include "secmodel/suser/suser.h"

#include "abi/errno.h"
#include "kern/sysctl/functions.h"
#include "lib/libkern/string.h"
#include "secmodel/model.h"

static constexpr char NAME[] = "Traditional Quarix: Superuser";

/* For each action of a scope the requests that the superuser is allowed. */
using requests = secmodel_requests;
// With this the argument does not matter, so it also suits actions whose argument is no request
// number. System action 10 is allowed even with request 77.
static constexpr requests ANY = ANY_REQUEST;
static constexpr auto range = request_range;
static constexpr auto some = kauth_numbers;

// The position in these tables is the number of the action, and a set of 0 allows no request. So
// actions 0 and 1 are deferred here, even for the superuser, and action 2 is allowed.
static constexpr requests generic_requests[] = {0, 0, ANY};

// No row may be dropped or moved, since each later action would then get the set of its neighbour.
// Request numbers run on through the whole scope and do not start again with each action: action 8
// has 4 to 7 and also 37 and 38, action 9 goes on with 8 to 11. Both ends of a range belong to it,
// so action 14 takes 17 and 21, but neither 16 nor 22.
static constexpr requests system_requests[] = {
    0,                            /* 0 */
    ANY,                          /* accounting */
    ANY,                          /* chroot */
    ANY,                          /* 3 */
    some({3}),                    /* cpu */
    0,                            /* 5 */
    ANY,                          /* file handle */
    ANY,                          /* mknod */
    range(4, 7) | some({37, 38}), /* mount */
    range(8, 11),                 /* processor sets */
    ANY,                          /* reboot */
    ANY,                          /* set-id core */
    ANY,                          /* swap */
    range(12, 16),                /* sysctl */
    range(17, 21),                /* time */
    ANY,                          /* module */
    ANY,                          /* reserved space */
    range(22, 25),                /* 17 */
    ANY,                          /* semaphore */
    range(26, 29),                /* 19 */
    ANY,                          /* message queue */
    range(30, 31),                /* fingerprints */
    ANY,                          /* 22 */
    ANY,                          /* map page zero */
    range(32, 36),                /* 24 */
    ANY,                          /* extended attributes */
    ANY,                          /* 26 */
    some({39}),                   /* interrupt */
    ANY,                          /* kernel addresses */
};

// These sets are compared with argument 1. Action 9 takes 11 to 13; request 14 is not allowed
// there, although action 1 has it.
static constexpr requests process_requests[] = {
    0,                           /* 0 */
    range(1, 4) | range(14, 15), /* see */
    ANY,                         /* core name */
    ANY,                         /* fork */
    ANY,                         /* event filter */
    ANY,                         /* ktrace */
    ANY,                         /* nice */
    ANY,                         /* 7 */
    ANY,                         /* trace */
    range(11, 13),               /* resource limit */
    ANY,                         /* get affinity */
    ANY,                         /* set affinity */
    ANY,                         /* get scheduling */
    ANY,                         /* set scheduling */
    ANY,                         /* set id */
    ANY,                         /* signal */
    ANY,                         /* stop flag */
};

// The requests of an action need not be neighbours: bind has 13, 14 and 43. Action 11 allows
// nothing, and its place has to stay so that the rows behind it keep their numbers.
static constexpr requests network_requests[] = {
    0,                          /* 0 */
    range(1, 12),               /* 1 */
    some({13, 14, 43}),         /* bind */
    range(15, 16),              /* 3 */
    range(17, 20) | some({42}), /* interface */
    ANY,                        /* source routing */
    range(21, 22),              /* 6 */
    ANY,                        /* routing socket */
    range(23, 27),              /* socket */
    some({28}),                 /* 9 */
    some({29}),                 /* 10 */
    0,                          /* 11 */
    some({31}),                 /* 12 */
    range(33, 34),              /* 13 */
    some({35}),                 /* 14 */
    some({37}),                 /* 15 */
    some({32, 36}),             /* 16 */
    range(38, 41),              /* 17 */
    range(44, 45),              /* 18 */
};

// Actions 1 to 13 are allowed whatever the argument. A denial by the securelevel model still wins:
// at level 1 action 4 fails even for the superuser.
static constexpr requests machdep_requests[] = {0,   ANY, ANY, ANY, ANY, ANY, ANY,
                                                ANY, ANY, ANY, ANY, ANY, ANY, ANY};

// Where a row is 0 the superuser is deferred like anybody else, and another listener has to
// decide. Actions 11 and 12 look at their argument: 4 and 5 are allowed, 6 is not.
static constexpr requests device_requests[] = {
    0,           /* 0 */
    ANY,         /* terminal open */
    ANY,         /* terminal privileged set */
    ANY,         /* terminal input */
    0,           /* raw device: for the securelevel model and the device nodes */
    0,           /* pass-through */
    ANY,         /* 6 */
    ANY,         /* add entropy */
    ANY,         /* add entropy with credit */
    ANY,         /* entropy query */
    ANY,         /* entropy control */
    range(4, 5), /* 11 */
    range(4, 5), /* 12 */
    ANY,         /* 13 */
    ANY,         /* 14 */
    ANY,         /* 15 */
    ANY,         /* console redirect */
    ANY,         /* 17 */
    ANY,         /* 18 */
    ANY,         /* 19 */
};

template <std::size_t N>
static inline int suser_decide(const requests (&allowed)[N], const kauth_cred *cred,
                               std::uint64_t action, const void *argument)
{
    // The size of the table comes from its type, so the limit follows when a row is added. It is
    // tested before the table is read: the system table has 29 rows, so action 28 is looked up and
    // 29 is deferred.
    if (action >= N || kauth_cred_geteuid(cred) != 0)
        return KAUTH_RESULT_DEFER;

    return has_request(allowed[action], argument) ? KAUTH_RESULT_ALLOW : KAUTH_RESULT_DEFER;
}

static int secmodel_suser_generic_cb(kauth_cred *cred, std::uint64_t action, void *, void *arg0,
                                     void *, void *, void *)
{
    return suser_decide(generic_requests, cred, action, arg0);
}

static int secmodel_suser_system_cb(kauth_cred *cred, std::uint64_t action, void *, void *arg0,
                                    void *, void *, void *)
{
    return suser_decide(system_requests, cred, action, arg0);
}

// Unlike the other scopes, this one has the process in argument 0 and the request in argument 1.
static int secmodel_suser_process_cb(kauth_cred *cred, std::uint64_t action, void *, void *,
                                     void *arg1, void *, void *)
{
    return suser_decide(process_requests, cred, action, arg1);
}

static int secmodel_suser_network_cb(kauth_cred *cred, std::uint64_t action, void *, void *arg0,
                                     void *, void *, void *)
{
    return suser_decide(network_requests, cred, action, arg0);
}

static int secmodel_suser_machdep_cb(kauth_cred *cred, std::uint64_t action, void *, void *arg0,
                                     void *, void *, void *)
{
    return suser_decide(machdep_requests, cred, action, arg0);
}

static int secmodel_suser_device_cb(kauth_cred *cred, std::uint64_t action, void *, void *arg0,
                                    void *, void *, void *)
{
    return suser_decide(device_requests, cred, action, arg0);
}

/* A file that nobody may execute is not a program, not even for the superuser. */
static int secmodel_suser_vnode_cb(kauth_cred *cred, std::uint64_t action, void *, void *, void *,
                                   void *, void *)
{
    // Both bits are masked out and compared with the first alone. KAUTH_VNODE_EXECUTE by itself is
    // equal, so it is deferred; with KAUTH_VNODE_IS_EXEC beside it, it is not, and is allowed. A
    // request to write data leaves 0 and is allowed as well. If execution is one of several things
    // asked for at once, the whole request is deferred.
    if (kauth_cred_geteuid(cred) != 0 ||
        (action & (KAUTH_VNODE_EXECUTE | KAUTH_VNODE_IS_EXEC)) == KAUTH_VNODE_EXECUTE)
        return KAUTH_RESULT_DEFER;
    return KAUTH_RESULT_ALLOW;
}

// No entry sets may_deny, as the securelevel model's do, because no callback here returns a
// denial. One that did would have to be declared here too.
static constinit secmodel_listener listeners[] = {
    {"org.quarix.kauth.generic", secmodel_suser_generic_cb},
    {"org.quarix.kauth.system", secmodel_suser_system_cb},
    {"org.quarix.kauth.process", secmodel_suser_process_cb},
    {"org.quarix.kauth.network", secmodel_suser_network_cb},
    {"org.quarix.kauth.machdep", secmodel_suser_machdep_cb},
    {"org.quarix.kauth.device", secmodel_suser_device_cb},
    {"org.quarix.kauth.vnode", secmodel_suser_vnode_cb},
};

int suser_eval(const char *question, void *cred, void *result)
{
    // Only a known question writes the result; otherwise it keeps what the caller put there. The
    // answer depends on the effective user id alone, as the decisions above do.
    if (strcasecmp(question, "is-root") != 0)
        return ENOENT;
    *static_cast<bool *>(result) = kauth_cred_geteuid(static_cast<kauth_cred *>(cred)) == 0;
    return 0;
}

static constinit secmodel_module suser = {
    .command = "suser_modcmd",
    .identifier = "org.quarix.secmodel.suser",
    .name = NAME,
    .eval = suser_eval,
    .listeners = listeners,
};

// Unlike the securelevel model, this one has no state to reset, so each command is passed on as it
// is.
int suser_modcmd(modcmd_t command, void *)
{
    return secmodel_modcmd(&suser, command);
}

constinit const modinfo suser_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_SECMODEL,
    .mi_modcmd = suser_modcmd,
    .mi_name = "suser",
};

void sysctl_security_suser_setup(sysctllog **)
{
    secmodel_create_node("suser", NAME);
}
