/*
 * Answers kauth's questions in four scopes from a handful of ints, which sysctl handlers write and
 * the listeners read at each request, so that a change takes effect at once. While its switch is
 * off, a policy answers DEFER, which leaves the decision to others. Rights are added with ALLOW;
 * they are taken with DENY, mostly by way of deny_to_users(), which spares the superuser. The
 * handlers in turn ask the securelevel model whether a change is still permitted. A switch may
 * have several names in the sysctl tree, with one int and one rule behind them.
 */
#include "secmodel/extensions/extensions.h"

#include "abi/errno.h"
#include "io/socket/socket.h"
#include "kern/process/proc.h"
#include "kern/sysctl/functions.h"
#include "secmodel/model.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/vnode_lock.h"

static constexpr char NAME[] = "Traditional Quarix: Extensions";

constinit int dovfsusermount = 0;
constinit int curtain = 0;
constinit int user_set_cpu_affinity = 0;
constinit int hardlink_check_uid = 0;
constinit int hardlink_check_gid = 0;

// A condition that fails is no refusal: another model may still allow the request.
static int allow_if(bool condition)
{
    return condition ? KAUTH_RESULT_ALLOW : KAUTH_RESULT_DEFER;
}

/* `unknown` is the answer when nobody knows who is the superuser. */
static int deny_to_users(kauth_cred *cred, int unknown)
{
    // Only set when secmodel_eval() returns 0, so the error has to be tested first.
    bool root;
    if (secmodel_eval("org.quarix.secmodel.suser", "is-root", cred, &root) != 0)
        return unknown;
    return root ? KAUTH_RESULT_DEFER : KAUTH_RESULT_DENY;
}

// May the user mount on this directory? He must own it, and the flags must suit the common policy
// for users' mounts. If the attributes cannot be had, the answer is no, which allow_if() turns
// into DEFER.
static bool may_cover(kauth_cred *cred, vnode *vp, unsigned long flags)
{
    vattr va;
    {
        // The lock is for the attributes only and is released before the policy is asked.
        vnode_lock_guard guard(vp, LK_SHARED);
        if (VOP_GETATTR(vp, &va, cred) != 0)
            return false;
    }
    return va.va_uid == kauth_cred_geteuid(cred) &&
           usermount_common_policy(vp->v_mount, flags) == 0;
}

static int secmodel_extensions_system_cb(kauth_cred *cred, std::uint64_t action, void *,
                                         void *request, void *what, void *arg2, void *)
{
    if (action != KAUTH_SYSTEM_MOUNT || !dovfsusermount)
        return KAUTH_RESULT_DEFER;
    // Called only for unmounts and updates, where `what` is a mount. For a new mount it is the
    // vnode to be covered, and this cast would be wrong.
    const auto is_owner = [=] {
        return static_cast<mount *>(what)->mnt_stat.f_owner == kauth_cred_geteuid(cred);
    };
    const auto flags = reinterpret_cast<std::uintptr_t>(arg2);
    switch (reinterpret_cast<std::uintptr_t>(request)) {
    case KAUTH_REQ_SYSTEM_MOUNT_NEW:
        return allow_if(may_cover(cred, static_cast<vnode *>(what), flags));
    case KAUTH_REQ_SYSTEM_MOUNT_UNMOUNT:
        return allow_if(is_owner());
    case KAUTH_REQ_SYSTEM_MOUNT_UPDATE:
        return allow_if(is_owner() &&
                        usermount_common_policy(static_cast<mount *>(what), flags) == 0);
    default:
        return KAUTH_RESULT_DEFER;
    }
}

static int secmodel_extensions_process_cb(kauth_cred *cred, std::uint64_t action, void *,
                                          void *target, void *request, void *, void *)
{
    // The curtain covers just these requests. Others about seeing a process are deferred, whoever
    // owns it.
    constexpr secmodel_requests hidden =
        kauth_numbers({KAUTH_REQ_PROCESS_SEE_ARGS, KAUTH_REQ_PROCESS_SEE_ENTRY,
                       KAUTH_REQ_PROCESS_SEE_OPENFILES, KAUTH_REQ_PROCESS_SEE_RECORD});
    const auto is_own = [=] {
        return kauth_cred_uidmatch(cred, static_cast<proc *>(target)->p_cred) != 0;
    };
    switch (action) {
    case KAUTH_PROCESS_SEE:
        // The cheap tests come first, and the suser model is asked only about a process of
        // somebody else. If it cannot answer, the curtain hides nothing.
        return curtain && has_request(hidden, request) && !is_own()
                   ? deny_to_users(cred, KAUTH_RESULT_DEFER)
                   : KAUTH_RESULT_DEFER;
    case KAUTH_PROCESS_SETAFFINITY:
        // Users may do this to their own processes only. For others it is deferred, so the
        // superuser's rights do not depend on the switch.
        return allow_if(user_set_cpu_affinity && is_own());
    default:
        return KAUTH_RESULT_DEFER;
    }
}

static int secmodel_extensions_network_cb(kauth_cred *cred, std::uint64_t action, void *,
                                          void *request, void *arg1, void *, void *)
{
    if (action != KAUTH_NETWORK_SOCKET || !curtain ||
        request != KAUTH_ARG(KAUTH_REQ_NETWORK_SOCKET_SEE))
        return KAUTH_RESULT_DEFER;
    const auto *so = static_cast<const socket *>(arg1);
    // With no owner to compare, the socket is hidden behind the curtain from everybody, the
    // superuser included.
    if (!so || !so->so_owncred)
        return KAUTH_RESULT_DENY;
    return kauth_cred_uidmatch(cred, so->so_owncred) ? int{KAUTH_RESULT_DEFER}
                                                     : deny_to_users(cred, KAUTH_RESULT_DEFER);
}

/* With the vnode locked. */
static bool may_link(kauth_cred *cred, vnode *vp)
{
    vattr va;
    // Without attributes nobody can tell whose file it is, so this counts as a failed check and
    // leads to a refusal for ordinary users.
    if (VOP_GETATTR(vp, &va, cred) != 0)
        return false;
    // Each switch is a condition of its own. With both on, the user must own the file and also be
    // in its group.
    if (hardlink_check_uid && va.va_uid != kauth_cred_geteuid(cred))
        return false;
    // kauth_cred_groupmember() returns 0 for a member.
    return !hardlink_check_gid || kauth_cred_groupmember(cred, va.va_gid) == 0;
}

static int secmodel_extensions_vnode_cb(kauth_cred *cred, std::uint64_t action, void *, void *vp,
                                        void *, void *, void *)
{
    // Actions in this scope are bits, and several may come at once, hence the mask. With both
    // switches off, the vnode's attributes are not even fetched.
    const bool asked = action & KAUTH_VNODE_ADD_LINK && (hardlink_check_uid || hardlink_check_gid);
    if (!asked || may_link(cred, static_cast<vnode *>(vp)))
        return KAUTH_RESULT_DEFER;
    // Unlike the curtain, this refuses when nobody knows who is the superuser.
    return deny_to_users(cred, KAUTH_RESULT_DENY);
}

// Keep these in step with the callbacks: a new case for processes needs its action in the set, and
// the vnode callback may deny only what `may_deny` names.
static constinit secmodel_listener listeners[] = {
    {"org.quarix.kauth.system", secmodel_extensions_system_cb},
    {"org.quarix.kauth.process", secmodel_extensions_process_cb,
     kauth_numbers({KAUTH_PROCESS_SEE, KAUTH_PROCESS_SETAFFINITY})},
    {"org.quarix.kauth.network", secmodel_extensions_network_cb},
    {.scope = "org.quarix.kauth.vnode",
     .callback = secmodel_extensions_vnode_cb,
     .may_deny = KAUTH_VNODE_ADD_LINK},
};

static constinit secmodel_module model = {
    .command = "extensions_modcmd",
    .identifier = "org.quarix.secmodel.extensions",
    .name = NAME,
    .listeners = listeners,
};

int extensions_modcmd(modcmd_t command, void *)
{
    // Done before the listeners are installed. The other three switches keep the values they have.
    if (command == MODULE_CMD_INIT)
        curtain = user_set_cpu_affinity = 0;
    return secmodel_modcmd(&model, command);
}

constinit const modinfo extensions_modinfo = {
    .mi_version = MODULE_VERSION,
    .mi_class = MODULE_CLASS_SECMODEL,
    .mi_modcmd = extensions_modcmd,
    .mi_name = "extensions",
};

// At securelevel 1 or higher. Where the securelevel model gives no answer, the system counts as
// not sealed, and `above` is not read.
static bool is_sealed()
{
    bool above;
    return secmodel_eval("org.quarix.secmodel.securelevel", "is-securelevel-above", KAUTH_ARG(0),
                         &above) == 0 &&
           above;
}

/* `fixed`: it may not get this value any more once the system is sealed. */
static int change_switch(const sysctl_request *r, const sysctlnode *asked, bool fixed)
{
    int *const setting = static_cast<int *>(asked->sysctl_data.low);
    int value = *setting, error;
    // False means that there is nothing to store, and `error` tells whether that is a failure.
    if (!sysctl_new_int(r, asked, &value, &error))
        return error;
    // Only a real change is refused, so writing the present value succeeds at any level. With
    // `fixed` true, a sealed system refuses 0 to 1 but takes 1 to 0; with `fixed` false it is the
    // other way round. Any value but 0 counts as on.
    if (value != *setting && (value != 0) == fixed && is_sealed())
        return EPERM;
    *setting = value;
    return 0;
}

/* Once the system is sealed, these are only switched off, those about links too. */
static int sysctl_extensions_user_handler(const sysctl_request *r, const sysctlnode *asked)
{
    return change_switch(r, asked, true);
}

/* And this one only on. */
static int sysctl_extensions_curtain_handler(const sysctl_request *r, const sysctlnode *asked)
{
    return change_switch(r, asked, false);
}

void sysctl_security_extensions_setup(sysctllog **)
{
    // This one goes below the node of the orq44 model, though the switch and its handler are here.
    secmodel_create_setting("orq44", "curtain", &curtain, sysctl_extensions_curtain_handler);
    secmodel_create_node("extensions", NAME);
    const struct {
        const char *name;
        int *setting;
        sysctl_handler *handler;
    } switches[] = {
        {"usermount", &dovfsusermount, sysctl_extensions_user_handler},
        {"curtain", &curtain, sysctl_extensions_curtain_handler},
        {"user_set_cpu_affinity", &user_set_cpu_affinity, sysctl_extensions_user_handler},
        {"hardlink_check_uid", &hardlink_check_uid, sysctl_extensions_user_handler},
        {"hardlink_check_gid", &hardlink_check_gid, sysctl_extensions_user_handler},
    };
    for (const auto &s : switches)
        secmodel_create_setting("extensions", s.name, s.setting, s.handler);

    // Fixed numbers, for programs that ask by number and not by name.
    constexpr int VFS_GENERIC = 0, VFS_USERMOUNT = 3;
    sysctl_create_item({CTL_VFS, VFS_GENERIC}, {.name = "generic", .type = CTLTYPE_NODE});
    // The same int and handler as extensions.usermount, so that this name is no way round the
    // securelevel.
    sysctl_create_item({CTL_VFS, VFS_GENERIC, VFS_USERMOUNT},
                       {.name = "usermount",
                        .type = CTLTYPE_INT,
                        .flags = CTLFLAG_READWRITE,
                        .data = &dovfsusermount,
                        .size = sizeof(int),
                        .handler = sysctl_extensions_user_handler});
    sysctl_create_item({CTL_SECURITY, CTL_CREATE}, {.name = "curtain",
                                                    .type = CTLTYPE_INT,
                                                    .flags = CTLFLAG_READWRITE,
                                                    .data = &curtain,
                                                    .size = sizeof(int),
                                                    .handler = sysctl_extensions_curtain_handler});
}
