/* What fingerprints forbid beside the use of files, and the settings. */
#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "vfs/mount/mount.h"
#include "vfs/veriexec/fingerprint.h"
#include "vfs/veriexec/settings.h"
#include "vfs/veriexec/tables.h"
#include "vfs/veriexec/veriexec.h"
#include "vfs/vnode/spec.h"

constinit int veriexec_strict = 0;
constinit int veriexec_verbose = 0;
// watch_file() clears this before it hangs the first entry on a file. Deleting or flushing entries
// does not set it again.
constinit bool veriexec_bypass = true;
constinit int veriexec_node = 0;
constinit int veriexec_count_node = 0;

static int veriexec_listener_cb(kauth_cred *, std::uint64_t action, void *, void *request, void *,
                                void *, void *)
{
    // Each level above 0 closes the tables, so fingerprints have to be loaded before the level is
    // raised. Whatever else is asked is left to other listeners.
    if (action != KAUTH_SYSTEM_VERIEXEC || request != KAUTH_ARG(KAUTH_REQ_SYSTEM_VERIEXEC_MODIFY) ||
        veriexec_strict == 0)
        return KAUTH_RESULT_DEFER;
    log(LOG_WARNING, "Veriexec: Strict mode, modifying tables not permitted.\n");
    return KAUTH_RESULT_DENY;
}

/* Who writes to a disk goes past the files on it. */
static bool may_write_raw(vnode *vp)
{
    KASSERT(vp != NULL);
    // Kernel memory belongs to no mount that could be reset, so the level alone decides.
    if (iskmemvp(vp))
        return veriexec_strict < VERIEXEC_IPS;
    bool has_fingerprints = false;
    const auto reset = [](mount *mp, void *found) {
        *static_cast<bool *>(found) |= veriexec_reset_mount(mp);
    };
    // The callback collects with `|=` and goes on after a hit, since each mount on the device has
    // to be reset. With two mounts of which one has a table, both are reset and the result is
    // true.
    rawdev_mounted(vp, reset, &has_fingerprints);
    // At level 1 the write goes ahead, and the resets make the files be read again when they are
    // next used.
    return !has_fingerprints || veriexec_strict < VERIEXEC_IPS;
}

static int veriexec_raw_cb(kauth_cred *, std::uint64_t action, void *, void *access, void *vp,
                           void *, void *)
{
    bool allowed = true;
    // Opening a disk for reading only is not restricted here and resets nothing.
    if (action == KAUTH_DEVICE_RAWIO_SPEC && access != KAUTH_ARG(KAUTH_REQ_DEVICE_RAWIO_SPEC_READ))
        allowed = may_write_raw(static_cast<vnode *>(vp));
    else if (action == KAUTH_DEVICE_RAWIO_PASSTHRU)
        allowed = veriexec_strict < VERIEXEC_IPS;
    // Deferring instead of allowing leaves other listeners free to refuse.
    return allowed ? KAUTH_RESULT_DEFER : KAUTH_RESULT_DENY;
}

void veriexec_init()
{
    // Comes first, because a listener may be called as soon as it is registered, and
    // veriexec_reset_mount() needs the lock and the key of the mounts.
    veriexec_tables_init();
    if (!kauth_listen_scope("org.quarix.kauth.device", veriexec_raw_cb, nullptr))
        panic("Veriexec: Can't listen on device scope");
    if (!kauth_listen_scope("org.quarix.kauth.system", veriexec_listener_cb, nullptr))
        panic("Veriexec: Can't listen on system scope");
}

static int sysctl_kern_veriexec_strict(const sysctl_request *r, const sysctlnode *asked)
{
    int level = veriexec_strict, error;
    if (!sysctl_new_int(r, asked, &level, &error))
        return error;
    // At level 2, writing 3 or 2 succeeds and writing 1 gives EPERM.
    if (level < veriexec_strict)
        return EPERM;
    veriexec_strict = level;
    return 0;
}

void sysctl_kern_veriexec_setup(sysctllog **)
{
    static const sysctl_item items[] = {
        sysctl_number<INT32_MIN>(CTL_CREATE, "verbose", &veriexec_verbose),
        sysctl_setting(CTL_CREATE, "strict", &veriexec_strict, sysctl_kern_veriexec_strict),
        {.number = CTL_CREATE,
         .name = "algorithms",
         .type = CTLTYPE_STRING,
         .data = const_cast<char *>(veriexec_fp_names)},
    };
    const sysctlnode *node, *count;

    sysctl_create_group({.created = &node, .path = {CTL_KERN, CTL_CREATE}, .name = "veriexec"},
                        items);
    sysctl_create_group(
        {.parent = &node, .created = &count, .path = {CTL_CREATE}, .name = "count"});
    // The numbers are given out when the nodes are created; show_table() needs them to put the
    // node of a mount below these.
    veriexec_node = node->sysctl_num;
    veriexec_count_node = count->sysctl_num;
}
