/* From a path to its vnode. */
#pragma once

struct vnode;

/* How namei_simple_*() treat a final symbolic link, and the root of an emulated system. */
enum namei_simple_flags : int {
    NSM_NOFOLLOW_NOEMULROOT,
    NSM_NOFOLLOW_TRYEMULROOT,
    NSM_FOLLOW_NOEMULROOT,
    NSM_FOLLOW_TRYEMULROOT,
};

extern "C" {
/* The vnode comes back referenced and unlocked. */
int namei_simple_kernel(const char *path, namei_simple_flags, vnode **);
}
