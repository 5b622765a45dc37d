/*
 * File associations: what subsystems remember of single files, whether those are in memory or not.
 *
 * A subsystem registers a kind, and may then attach one datum of it to any file whose file system
 * has file handles. Each mount has a table of such files, made with the first one and gone with
 * the mount. A file stays in the table until it has lost its last name, also without a datum.
 *
 * One lock protects all tables. It is a leaf: under it nothing sleeps, allocates or calls anybody,
 * so all these functions may be called with vnodes locked, if the cleanup allows for it.
 *
 * Cleanups and the function of fileassoc_table_run() are called without that lock. A datum belongs
 * to its subsystem: a file may lose its last name while another thread still uses what
 * fileassoc_lookup() gave it, and the cleanup has to see to that. The calls that remove names
 * hold no lock by then; when a mount goes, nobody uses its files any more.
 */
#pragma once

struct fileassoc;
struct mount;
struct vnode;

using fileassoc_cleanup_t = void (*)(void *datum);
using fileassoc_cb_t = void (*)(void *datum, void *cookie);

extern "C" {
/* Files in all tables. While there are none, nothing has to be forgotten. */
extern unsigned fileassoc_files;

/* The name is not copied; the cleanup may be null. Returns 0. */
int fileassoc_register(const char *name, fileassoc_cleanup_t, fileassoc **);
int fileassoc_deregister(fileassoc *); /* no file has a datum of it any more. Returns 0 */

void *fileassoc_lookup(vnode *, const fileassoc *);   /* null: there is none */
int fileassoc_add(vnode *, fileassoc *, void *datum); /* EEXIST; ENOTDIR: it has no handle */
int fileassoc_clear(vnode *, const fileassoc *);      /* ENOENT: the file is in no table */
int fileassoc_file_delete(vnode *);                   /* with all its data. ENOENT */

/* All data of a kind in one mount. EEXIST: the mount has no table. */
int fileassoc_table_run(mount *, const fileassoc *, fileassoc_cb_t, void *cookie);
int fileassoc_table_clear(mount *, const fileassoc *);
int fileassoc_table_delete(mount *); /* of all kinds, while nobody else uses the table */
}
