/*
 * What all calls have in common that change a directory of a server, or give a file other
 * attributes.
 */
#pragma once

#include "nfs/node/attributes.h"
#include "vfs/name/namei.h"

/* What a call should do with the attributes that are set. */
enum class nfs_setting {
    change,   /* all of them */
    creation, /* owner, group and size are the server's affair */
};

/*
 * As the version of the call's mount has them. Version 2 always has a word for the size: a new
 * file's may mean something else, so the caller gives it.
 */
void nfs_put_attributes(nfs_call &, const vattr &, vtype, nfs_setting, std::uint32_t size2);

/*
 * After a call that was to change the directory, whatever became of it: its attributes are the ones
 * in the reply, or not known.
 */
void nfs_directory_changed(vnode *directory, nfs_reply &, int error);

/* Is that the file's own handle? */
bool nfs_is_handle_of(const nfsnode *, const void *handle, int size);

/* The node of a file that the server has just told of, with `vp` locked: it must not stay VNON. */
int nfs_settle(vnode *vp, kauth_cred *);
