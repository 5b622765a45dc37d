/*
 * Reading and writing regular files while all of it is in memory: the file's pages, the program's,
 * and what the file system would have to know.
 *
 * That is what most calls find, and then they are served in one go, under the usual locks but
 * without a request that goes from layer to layer. Where anything is missing or out of the
 * ordinary, the call begins anew and takes the way of all the others: what was copied till then is
 * copied once more.
 *
 * A read of one page does not even take the locks, if it matters to nobody. `vi_reads_matter` says
 * whether it may: a read that was served under the locks clears it, when its time is noted already,
 * nobody waits for NOTE_READ and the file is shorter than 4 GiB. Whoever changes one of these sets
 * it.
 */
#pragma once

#include "abi/types.h"

struct file;
struct sys_read_args;
struct sys_write_args;
struct vnode;

/* In `vi_due`: it is noted already that the file was read. */
inline constexpr std::uint32_t VNODE_ACCESSED = 0x1;

/* A file system that allows this for a vnode sets `vi_resident` and `vi_due`. The vnode is locked.
 */
struct vnode_resident_ops {
    void (*vro_accessed)(vnode *); /* unless that is noted */
    /*
     * A part of the file, which it has already, is written to. False: for that, more is to be done
     * than to note the time.
     */
    bool (*vro_overwrite)(vnode *, std::uint32_t from, std::uint32_t end);
};

extern "C" {
int vn_read_own(file *, const sys_read_args *, register_t *result);
int vn_write_own(file *, const sys_write_args *, register_t *result);
}
