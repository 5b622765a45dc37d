/*
 * Loading, deleting and describing fingerprints, for whoever administers them. Each mount with any
 * has a table, which shows itself in the sysctl tree below kern.veriexec.count.
 */
#pragma once

struct lwp;
struct mount;
struct prop_array;
struct prop_dictionary;
struct vnode;

extern "C" {
void veriexec_tables_init();

/* The keys of dictionaries are those of abi/veriexec.h. */
int veriexec_file_add(lwp *, vnode *, const char *file, prop_dictionary *);
int veriexec_convert(vnode *, prop_dictionary *); /* ENOENT: the file has no fingerprint */
int veriexec_dump(prop_array *);

int veriexec_file_delete(vnode *);  /* ENOENT */
int veriexec_table_delete(mount *); /* ENOENT */
int veriexec_flush();

/* What was found out of the mount's files is no use any more. False: it has no fingerprints. */
bool veriexec_reset_mount(mount *);
}
