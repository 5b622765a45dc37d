/* Room for what is told of a file system, for a scope: the record is large for a kernel stack. */
#pragma once

#include "abi/statvfs.h"
#include "kern/alloc/kmem.h"

class statvfs_buffer
{
public:
    statvfs_buffer() : sb_(kmem_new<statvfs>()) {}
    ~statvfs_buffer() { kmem_delete(sb_); }
    statvfs_buffer(const statvfs_buffer &) = delete;
    statvfs_buffer &operator=(const statvfs_buffer &) = delete;

    operator statvfs *() const { return sb_; }
    statvfs *operator->() const { return sb_; }

private:
    statvfs *sb_;
};
