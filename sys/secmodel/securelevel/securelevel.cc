/*
 * Answers each authorisation request with a denial or with no opinion, by walking a constant
 * table. There is one callback for each scope, made from a template; it takes the stretch of the
 * table that belongs to its scope, cut out at compile time, and packs the request into a question.
 * The first row that fits in level, action, request and condition denies. The level is a single
 * global integer: loading the module sets it to 0, and a sysctl handler guards later changes.
 */
#include "secmodel/securelevel/securelevel.h"

#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/process/proc.h"
#include "kern/sysctl/functions.h"
#include "kern/thread/head.h"
#include "kern/time/clock/settime.h"
#include "lib/libkern/string.h"
#include "secmodel/model.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/spec.h"
#include <span>

static constexpr char NAME[] = "Traditional Quarix: Securelevel";

constinit int securelevel = 0;

namespace
{

enum scope { SYSTEM, PROCESS, NETWORK, MACHDEP, DEVICE, VNODE };

struct question {
    std::uint64_t action; /* in the vnode scope all of these bits */
    void *arguments[4];
};

/* From a level on nobody may do something, if the condition holds or there is none. */
struct restriction {
    scope asked_in;
    std::uint64_t action;
    secmodel_requests requests; /* in argument 0 */
    int level;
    bool (*condition)(void *const (&arguments)[4]) = nullptr;
};

} // namespace

/* Any update but one that leaves everything as it is and makes the mount read-only. */
static bool does_more_than_protect(void *const (&arguments)[4])
{
    const auto *mp = static_cast<const mount *>(arguments[1]);
    const auto flags = reinterpret_cast<std::uintptr_t>(arguments[2]);
    // The flags must be exactly these. A request without MNT_FORCE or MNT_RELOAD differs as much
    // as one that adds a flag, unless the mount itself already has the missing bit.
    return flags != (mp->mnt_flag | MNT_RDONLY | MNT_RELOAD | MNT_FORCE | MNT_UPDATE);
}

static bool sets_clock_back(void *const (&arguments)[4])
{
    return time_wraps(static_cast<const timespec *>(arguments[1]),
                      static_cast<const timespec *>(arguments[2]));
}

static bool is_first_process(void *const (&arguments)[4])
{
    return arguments[0] == initproc;
}

static bool writes_to_first_process(void *const (&arguments)[4])
{
    // In this scope argument 0 is the process and the request comes in argument 2. The table's
    // request sets look at argument 0, so the row for action 7 has ANY and the number is tested
    // here.
    const auto request = reinterpret_cast<std::uintptr_t>(arguments[2]);
    return (request == 9 || request == 10) && is_first_process(arguments);
}

static vnode *device_of(void *const (&arguments)[4])
{
    auto *vp = static_cast<vnode *>(arguments[1]);
    KASSERT(vp != NULL);
    return vp;
}

static bool is_memory(void *const (&arguments)[4])
{
    return iskmemvp(device_of(arguments));
}

// EBUSY is not EINVAL either, so a mounted disk passes this test too. Writes to it are already
// refused at level 1 by the row with is_mounted_disk, those to other disks from level 2 on.
static bool is_disk(void *const (&arguments)[4])
{
    return rawdev_mounted(device_of(arguments)) != EINVAL;
}

static bool is_mounted_disk(void *const (&arguments)[4])
{
    return rawdev_mounted(device_of(arguments)) == EBUSY;
}

static bool does_more_than_read(void *const (&arguments)[4])
{
    // Argument 0 is a set of bits here and not a request number, which is why the row has ANY. If
    // only bits for reads are set, nothing remains and the request passes.
    const auto bits = reinterpret_cast<std::uintptr_t>(arguments[0]);
    KASSERT(bits != 0);
    KASSERT((bits & ~KAUTH_REQ_DEVICE_RAWIO_PASSTHRU_ALL) == 0);
    return bits & ~std::uintptr_t{KAUTH_REQ_DEVICE_RAWIO_PASSTHRU_READS};
}

static constexpr secmodel_requests ANY = ANY_REQUEST;
// The two requests that write. Any other request for a raw device matches none of the three rows
// that use this set.
static constexpr secmodel_requests RAW_WRITES =
    kauth_numbers({KAUTH_REQ_DEVICE_RAWIO_SPEC_WRITE, KAUTH_REQ_DEVICE_RAWIO_SPEC_RW});

/*
 * What each level forbids, scope by scope. Actions that this kernel does not ask about have numbers
 * only.
 */
/* clang-format off */
static constexpr restriction restrictions[] = {
    {SYSTEM, 3, ANY, 1},
    {SYSTEM, KAUTH_SYSTEM_MOUNT, kauth_numbers({KAUTH_REQ_SYSTEM_MOUNT_NEW}), 2},
    {SYSTEM, KAUTH_SYSTEM_MOUNT, kauth_numbers({KAUTH_REQ_SYSTEM_MOUNT_UPDATE}), 2, does_more_than_protect},
    {SYSTEM, KAUTH_SYSTEM_SETIDCORE, ANY, 1},
    {SYSTEM, KAUTH_SYSTEM_SYSCTL, kauth_numbers({KAUTH_REQ_SYSTEM_SYSCTL_ADD, KAUTH_REQ_SYSTEM_SYSCTL_DELETE, KAUTH_REQ_SYSTEM_SYSCTL_DESC}), 1},
    {SYSTEM, KAUTH_SYSTEM_TIME, kauth_numbers({KAUTH_REQ_SYSTEM_TIME_RTCOFFSET}), 1},
    {SYSTEM, KAUTH_SYSTEM_TIME, kauth_numbers({KAUTH_REQ_SYSTEM_TIME_SYSTEM}), 2, sets_clock_back},
    {SYSTEM, KAUTH_SYSTEM_MODULE, ANY, 1},
    {SYSTEM, KAUTH_SYSTEM_MAP_VA_ZERO, ANY, 1},

    {PROCESS, KAUTH_PROCESS_CORENAME, ANY, 2},
    {PROCESS, 7, ANY, 0, writes_to_first_process},
    {PROCESS, KAUTH_PROCESS_TRACE, ANY, 0, is_first_process},

    {NETWORK, 3, kauth_numbers({15, 16}), 2},
    {NETWORK, KAUTH_NETWORK_FORWSRCRT, ANY, 1},

    {MACHDEP, 2, ANY, 2},
    {MACHDEP, 4, ANY, 1},
    {MACHDEP, 5, ANY, 1},
    {MACHDEP, KAUTH_MACHDEP_DEVMEM, ANY, 1},
    {MACHDEP, 13, ANY, 1},

    {DEVICE, KAUTH_DEVICE_RAWIO_SPEC, RAW_WRITES, 1, is_memory},
    {DEVICE, KAUTH_DEVICE_RAWIO_SPEC, RAW_WRITES, 1, is_mounted_disk},
    {DEVICE, KAUTH_DEVICE_RAWIO_SPEC, RAW_WRITES, 2, is_disk},
    {DEVICE, KAUTH_DEVICE_RAWIO_PASSTHRU, ANY, 1, does_more_than_read},
    {DEVICE, KAUTH_DEVICE_ENTROPY_ADD_CREDIT, ANY, 2},
    {DEVICE, 13, ANY, 1},

    {VNODE, KAUTH_VNODE_WRITE_SYSFLAGS | KAUTH_VNODE_HAS_SYSFLAGS, ANY, 1},
};
/* clang-format on */

template <scope Scope>
static constexpr std::span<const restriction> restrictions_in()
{
    constexpr std::span all = restrictions;
    std::size_t first = 0;
    // There is no test for the end: a scope without a row would run past the table, and as the
    // result is needed as a constant, that stops the compilation.
    while (all[first].asked_in != Scope)
        first++;
    // The rows of a scope have to stand together. One that came after the rows of another scope
    // would be left out of the span, and so would never deny anything.
    std::size_t end = first;
    while (end < all.size() && all[end].asked_in == Scope)
        end++;
    return all.subspan(first, end - first);
}

// The set of actions that a listener may refuse, collected from the same rows that decide, so that
// a new row needs no second entry elsewhere. The vnode listener does not use it, since its actions
// are bits already and not numbers.
template <scope Scope>
static constexpr std::uint64_t actions_in()
{
    std::uint64_t actions = 0;
    for (const restriction &r : restrictions_in<Scope>())
        actions |= kauth_numbers({unsigned(r.action)});
    return actions;
}

static bool is_about(const restriction &r, const question &q)
{
    // A vnode action can combine several bits, and the row fits if all of its own are among them:
    // writing system flags is refused only together with KAUTH_VNODE_HAS_SYSFLAGS. In the other
    // scopes the numbers must be equal, and argument 0 is read as a request only if the row names
    // some.
    if (r.asked_in == VNODE)
        return (q.action & r.action) == r.action;
    return q.action == r.action && (r.requests == ANY || has_request(r.requests, q.arguments[0]));
}

static int securelevel_decide(std::span<const restriction> asked, const question &q)
{
    // The condition comes last because it casts the arguments to what its own action passes; for
    // another action they may be something else. For example, KAUTH_REQ_SYSTEM_TIME_SYSTEM fits no
    // row at level 1, and at level 2 it is denied only if sets_clock_back says so.
    for (const restriction &r : asked)
        if (securelevel >= r.level && is_about(r, q) && (!r.condition || r.condition(q.arguments)))
            return KAUTH_RESULT_DENY;
    return KAUTH_RESULT_DEFER;
}

template <scope Scope>
static int secmodel_securelevel_cb(kauth_cred *, std::uint64_t action, void *, void *arg0,
                                   void *arg1, void *arg2, void *arg3)
{
    static constexpr std::span asked = restrictions_in<Scope>();
    return securelevel_decide(asked, {action, {arg0, arg1, arg2, arg3}});
}

static constinit secmodel_listener listeners[] = {
    {"org.quarix.kauth.system", secmodel_securelevel_cb<SYSTEM>, actions_in<SYSTEM>()},
    {"org.quarix.kauth.process", secmodel_securelevel_cb<PROCESS>, actions_in<PROCESS>()},
    {"org.quarix.kauth.network", secmodel_securelevel_cb<NETWORK>, actions_in<NETWORK>()},
    {"org.quarix.kauth.machdep", secmodel_securelevel_cb<MACHDEP>, actions_in<MACHDEP>()},
    {"org.quarix.kauth.device", secmodel_securelevel_cb<DEVICE>, actions_in<DEVICE>()},
    {.scope = "org.quarix.kauth.vnode",
     .callback = secmodel_securelevel_cb<VNODE>,
     .may_deny = KAUTH_VNODE_WRITE_SYSFLAGS},
};

int securelevel_eval(const char *question, void *level, void *result)
{
    // The level to compare with is a number carried in the pointer itself. With securelevel at 1,
    // a question about 0 gives true and one about 1 gives false. An unknown question leaves the
    // result untouched.
    if (strcasecmp(question, "is-securelevel-above") != 0)
        return ENOENT;
    *static_cast<bool *>(result) = securelevel > int(reinterpret_cast<std::intptr_t>(level));
    return 0;
}

static constinit secmodel_module model = {
    .command = "securelevel_modcmd",
    .identifier = "org.quarix.secmodel.securelevel",
    .name = NAME,
    .eval = securelevel_eval,
    .listeners = listeners,
};

int securelevel_modcmd(modcmd_t command, void *)
{
    // This comes before the command is passed on, so a model that is loaded again does not start
    // with the level of its last time.
    if (command == MODULE_CMD_INIT)
        securelevel = 0;
    return secmodel_modcmd(&model, command);
}

constinit const modinfo securelevel_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_SECMODEL,
    .mi_modcmd = securelevel_modcmd,
    .mi_name = "securelevel",
};

static int secmodel_securelevel_sysctl(const sysctl_request *r, const sysctlnode *asked)
{
    // The new value goes into a copy first, so that a refused one never reaches securelevel.
    int level = securelevel, error;
    if (!sysctl_new_int(r, asked, &level, &error))
        return error;
    // At level 1 a write of 1 or 2 passes here, but 0 gives EPERM unless it comes from process 1.
    // A request whose l is null cannot lower the level either.
    if (level < securelevel && (!r->l || proc_of(r->l) != initproc))
        return EPERM;
    securelevel = level;
    return 0;
}

void sysctl_security_securelevel_setup(sysctllog **)
{
    // All three entries show the same integer and use the same handler, so none of them is a way
    // around the rule about lowering.
    secmodel_create_setting("orq44", "securelevel", &securelevel, secmodel_securelevel_sysctl);
    secmodel_create_node("securelevel", NAME);
    secmodel_create_setting("securelevel", "securelevel", &securelevel,
                            secmodel_securelevel_sysctl);
    constexpr int KERN_SECURELVL = 9;
    sysctl_create_item({CTL_KERN, KERN_SECURELVL}, {.name = "securelevel",
                                                    .type = CTLTYPE_INT,
                                                    .flags = CTLFLAG_READWRITE,
                                                    .data = &securelevel,
                                                    .size = sizeof(securelevel),
                                                    .handler = secmodel_securelevel_sysctl});
}
