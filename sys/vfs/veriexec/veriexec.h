/*
 * Fingerprints of files: whether a file is still what it was when its fingerprint was entered, and
 * what may be done with it if not.
 */
#pragma once

#include "abi/veriexec.h"

struct lwp;
struct vnode;

extern "C" {
void veriexec_init();

/* Does the file have a fingerprint that is going to be looked at? */
bool veriexec_lookup(vnode *);

/*
 * May the file be used? 0, EPERM, or an error of reading it. Names are for messages, and may be
 * null. `access`: VERIEXEC_DIRECT or VERIEXEC_INDIRECT. `found`: whether the file has a
 * fingerprint; may be null.
 */
int veriexec_verify(lwp *, vnode *, const char *name, int access, bool *found);

/* These have the vnode locked. */
int veriexec_openchk(lwp *, vnode *, const char *path, int openflags); /* null: to be created */
void veriexec_purge(vnode *); /* after that check: the file is going to be another one */
int veriexec_removechk(lwp *, vnode *, const char *path);
/* The target may be null. */
int veriexec_renamechk(lwp *, vnode *, const char *from, vnode *target, const char *to);
}
