/*
 * What a file's owner, mode and access-control list allow: 0, EACCES, or EPERM for what only owners
 * may do. Privileges do not count here; callers hand the answer on to kauth_authorize_vnode().
 */
#pragma once

#include "abi/types.h"

struct acl;
struct kauth_cred;
struct vnode;

extern "C" {
int genfs_can_access(vnode *, kauth_cred *, uid_t, gid_t, mode_t, acl *unused, int accmode);
int genfs_can_access_acl_posix1e(vnode *, kauth_cred *, uid_t, gid_t, mode_t unused, acl *,
                                 int accmode);
int genfs_can_access_acl_nfs4(vnode *, kauth_cred *, uid_t, gid_t, mode_t unused, acl *,
                              int accmode);

int genfs_can_chmod(vnode *, kauth_cred *, uid_t current, gid_t current_group, mode_t wanted);
int genfs_can_chown(vnode *, kauth_cred *, uid_t current, gid_t current_group, uid_t wanted,
                    gid_t wanted_group);
int genfs_can_chtimes(vnode *, kauth_cred *, uid_t owner, std::uint32_t vaflags);
int genfs_can_chflags(vnode *, kauth_cred *, uid_t owner, bool system_flags);
int genfs_can_sticky(vnode *, kauth_cred *, uid_t directory_owner, uid_t owner);
int genfs_can_extattr(vnode *, kauth_cred *, int accmode, int attrnamespace);

/* The permission bits that an NFSv4 list amounts to; the mode's other bits stay. */
void __acl_nfs4_sync_mode_from_acl(mode_t *, const acl *);
}
