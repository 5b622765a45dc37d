/* Access-control lists, for file systems that store them. */
#pragma once

#include "abi/acl.h"

extern "C" {
acl *acl_alloc(unsigned flags); /* KM_SLEEP, KM_NOSLEEP; empty */
void acl_free(acl *);

/* POSIX.1e lists. EINVAL: not one. Entries without an id get the undefined one. */
int acl_posix1e_check(acl *);
std::uint32_t acl_posix1e_mode_to_perm(std::uint32_t tag, mode_t);
acl_entry acl_posix1e_mode_to_entry(std::uint32_t tag, uid_t, gid_t, mode_t);
mode_t acl_posix1e_perms_to_mode(const acl_entry *owner, const acl_entry *group,
                                 const acl_entry *other);
mode_t acl_posix1e_acl_to_mode(const acl *); /* one that passed the check */
mode_t acl_posix1e_newfilemode(mode_t wanted, const acl *default_list);

/* NFSv4 lists. The trivial one says no more than the mode does. */
int acl_nfs4_check(const acl *, bool is_directory);
int acl_nfs4_sync_acl_from_mode(acl *, mode_t, uid_t unused);
/* What a new file inherits. ENOSPC: more entries than a list can have. */
int acl_nfs4_compute_inherited_acl(const acl *parent, acl *child, mode_t, uid_t unused,
                                   bool is_directory);
bool acl_nfs4_is_trivial(const acl *, uid_t unused);
}
