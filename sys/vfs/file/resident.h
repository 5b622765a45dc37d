/*
 * The short way to a regular file's data: read(), write() and their like, while all of it is in
 * memory - the file's pages, the program's, and what the file system would have to know.
 *
 * That is what most calls find, and then they are served in one go, under the usual locks if the
 * vnode's is free, but without a request that goes from layer to layer. Where anything is missing
 * or out of the ordinary, the call begins anew and takes the way of all the others: what was copied
 * till then is copied once more.
 */
#pragma once

#include "abi/types.h"

struct file;
struct sys_read_args;
struct sys_write_args;
struct vnode;

/* In `vi_due`: it is noted already that the file was read. */
inline constexpr std::uint32_t VNODE_ACCESSED = 0x1;

/*
 * A file system that allows this for a vnode sets `vi_resident` and `vi_due`. The vnode is locked.
 */
struct vnode_resident_ops {
    void (*vro_accessed)(vnode *); /* unless that is noted */
    /*
     * A part of the file, which it has already, is written to. False: for that, more is to be done
     * than to note the time.
     */
    bool (*vro_overwrite)(vnode *, std::uint32_t from, std::uint32_t end);
    /* A snapshot relies on what the disk has of a part: only the file system may write to it. */
    bool (*vro_is_shown)(vnode *, off_t from, off_t length);
    /*
     * Before a write of that length by which the file gets another transfer, with the vnode
     * unlocked: others may wait for it.
     */
    void (*vro_wait_for_room)(vnode *, off_t from, std::size_t length);
};

extern "C" {
int vn_read_call(file *, const sys_read_args *, off_t *offset, register_t *moved);
int vn_write_call(file *, const sys_write_args *, off_t *offset, register_t *moved);
}
