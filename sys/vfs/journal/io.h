/* Transfers of a block device, past the buffer cache. */
#pragma once

#include "vfs/vnode/vnode.h"

struct buf;

extern "C" {
/* One transfer, and the wait for it. */
int wapbl_read(void *data, std::size_t length, vnode *device, daddr_t);
int wapbl_write(void *data, std::size_t length, vnode *device, daddr_t);

/* The same in two steps. `flags`: B_READ, or 0 with B_MEDIA_FUA and B_MEDIA_DPO. */
buf *wapbl_start_io(void *data, std::size_t length, vnode *device, daddr_t, unsigned flags);
int wapbl_finish_io(buf *);

/*
 * A disk writes what is in its own cache in any order, and power may fail meanwhile: after this,
 * all that was written before is on the medium. A disk without a cache refuses, which is as good.
 */
int wapbl_cache_sync(vnode *device);

/* The same without haste: a disk that was given nothing since the last time is not asked. */
int wapbl_cache_sync_late(vnode *device);
}
