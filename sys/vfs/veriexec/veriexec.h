/*
 * Fingerprints of files: whether a file is still what it was when its fingerprint was entered, and
 * what may be done with it if not.
 */
#pragma once

struct lwp;
struct vnode;

enum : int {
    VERIEXEC_DIRECT = 1,   /* how a file is run: as a program, */
    VERIEXEC_INDIRECT = 2, /* by an interpreter or mapped */
};

extern "C" {
/* 0 or EPERM. `found`: whether there is a fingerprint; may be null. */
int veriexec_verify(lwp *, vnode *, const char *name, int access, bool *found);
int veriexec_openchk(lwp *, vnode *, const char *path, int openflags); /* the vnode may be null */
int veriexec_removechk(lwp *, vnode *, const char *path);
/* The target may be null. */
int veriexec_renamechk(lwp *, vnode *, const char *from, vnode *target, const char *to);
}
