/* Nodes that only older programs read. They exist whatever modules there are. */
#include "abi/errno.h"
#include "compat/common/records.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/string.h"
#include "vfs/calls/syscalls.h"
#include "vfs/mount/mount.h"

enum : int {
    KERN_OBOOTTIME = 21,
    VFS_GENERIC = 0,
    VFS_MAXTYPENUM = 1,
    VFS_CONF = 2,
};

/* The clock may be set, and with it this time, long after the node is there. */
static int sysctl_kern_oboottime(const sysctl_request *request, const sysctlnode *node)
{
    timeval then;
    getmicroboottime(&then);

    timeval50 boottime50 = to_old<timeval50>(then);
    return sysctl_lookup_in(request, node, boottime50);
}

void compat_sysctl_time(sysctllog **)
{
    sysctl_createv({.path = {CTL_KERN, KERN_OBOOTTIME},
                    .name = "oboottime",
                    .type = CTLTYPE_STRUCT,
                    .flags = CTLFLAG_PERMANENT,
                    .size = sizeof(timeval50),
                    .handler = sysctl_kern_oboottime});
}

/* A type of file systems, which once had a number. */
struct vfsconf43 {
    const vfsops *operations;
    char name[16]; /* not always terminated */
    std::int32_t number;
    std::int32_t references;
    std::int32_t flags;
    int (*mountroot)();
    std::uint32_t next;
};
// The sum holds only with pointers of 4 bytes: 4 + 16 + 4 + 4 + 4 + 4 + 4 = 40.
static_assert(sizeof(vfsconf43) == 40);

static int sysctl_vfs_generic_conf(const sysctl_request *request, const sysctlnode *node)
{
    // The type's number is the last part of the name. For {CTL_VFS, 0, 2, 1} one part is left
    // here, name[0] is 1, and mountcompatnames[1] is looked up.
    if (request->namelen != 1)
        return ENOTDIR;
    // Being unsigned, a negative number lies beyond the table. It ends in EOPNOTSUPP, as do a gap
    // in the table and a type that vfs_getopsbyname does not find.
    const unsigned number = request->name[0];
    const char *name = number < mountcompatnames.size() ? mountcompatnames[number] : nullptr;
    vfsops *vfs = name ? vfs_getopsbyname(name) : nullptr;
    if (!vfs)
        return EOPNOTSUPP;

    // The fields are read while the reference from vfs_getopsbyname is held; it is given back only
    // after the name has been copied.
    vfsconf43 type = {.operations = vfs,
                      .number = std::int32_t(number),
                      .references = read_unlocked(vfs->vfs_refcount),
                      .mountroot = vfs->vfs_mountroot};
    // Shorter names are padded with zeros; one of 16 characters fills the array and leaves no
    // terminator.
    strncpy(type.name, vfs->vfs_name, sizeof(type.name));
    vfs_delref(vfs);

    // The number has been used up, so it is taken off a copy of the request. sysctl_lookup_in
    // would otherwise see a name that leads below this node.
    sysctl_request rest = *request;
    rest.name++;
    rest.namelen--;
    return sysctl_lookup_in(&rest, node, type);
}

void compat_sysctl_vfs(sysctllog **)
{
    // The parent node has to be there before the two whose paths lead through it.
    sysctl_createv({.path = {CTL_VFS, VFS_GENERIC},
                    .name = "generic",
                    .type = CTLTYPE_NODE,
                    .flags = CTLFLAG_PERMANENT});
    // Types are numbered from 0, so this is one more than the highest number that conf can look
    // up.
    sysctl_createv({.path = {CTL_VFS, VFS_GENERIC, VFS_MAXTYPENUM},
                    .name = "maxtypenum",
                    .type = CTLTYPE_INT,
                    .flags = CTLFLAG_PERMANENT | CTLFLAG_IMMEDIATE,
                    .value = mountcompatnames.size()});
    sysctl_createv({.path = {CTL_VFS, VFS_GENERIC, VFS_CONF},
                    .name = "conf",
                    .type = CTLTYPE_STRUCT,
                    .flags = CTLFLAG_PERMANENT,
                    .size = sizeof(vfsconf43),
                    .handler = sysctl_vfs_generic_conf});
}
