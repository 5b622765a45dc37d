/*
 * What all vnodes of one device share. `specfs_lock` guards it, and the table of vnodes.
 *
 * Threads inside the driver are counted in `sd_iocnt`: the last close and revoking wait until
 * nobody is. Lock order: a vnode's lock, `specfs_lock`, the vnode's interlock.
 */
#pragma once

#include "kern/sync/condvar.h"
#include "vfs/vnode/spec.h"

extern "C" {
extern kmutex specfs_lock;
extern kcondvar specfs_iocv;

/* Around every call of the driver but open, close and discard. ENXIO: revoked; EBUSY. */
int spec_io_enter(vnode *, specnode **, dev_t *);
void spec_io_exit(vnode *, specnode *);
void spec_io_drain(specdev *);
}

/* Inside the driver, for a scope. */
class spec_io_guard
{
public:
    explicit spec_io_guard(vnode *vp) : vp_(vp), error_(spec_io_enter(vp, &sn_, &dev_)) {}
    ~spec_io_guard()
    {
        if (error_ == 0)
            spec_io_exit(vp_, sn_);
    }
    spec_io_guard(const spec_io_guard &) = delete;
    spec_io_guard &operator=(const spec_io_guard &) = delete;

    int error() const { return error_; }
    dev_t dev() const { return dev_; }

private:
    vnode *vp_;
    specnode *sn_ = nullptr;
    dev_t dev_ = NODEV;
    int error_;
};
