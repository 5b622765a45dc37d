/*
 * Between a mounted file system and the directory that it covers. Nobody need have either locked:
 * the file system stays while they are asked for.
 */
#pragma once

struct vnode;

/* The root that one sees on a directory, with a reference. Null: nothing is mounted there. */
int mounted_root(vnode *covered, vnode **root);

/* What the root covers, with a reference. Null: nothing, or the vnode is no root any more. */
vnode *covered_directory(vnode *root);
