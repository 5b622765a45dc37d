/*
 * Read before each source when the rules about locks are checked: the records whose locks such
 * rules name. So a header can say REQUIRES(*p->p_lock) and still only declare `struct proc`.
 */
#pragma once

#include "io/socket/socket.h"
#include "kern/process/proc.h"
#include "kern/sync/rwlock.h"
#include "kern/thread/lwp.h"
#include "net/interface/if.h"
#include "uvm/map/map.h"
#include "uvm/page/page.h"
#include "uvm/pager/buf.h"
#include "vfs/mount/mount.h"
#include "vfs/vnode/vnode.h"
#include <array>
#include <bit>
#include <span>
#include <string_view>

/* --- What a function does with a lock can depend on an argument, if that is a constant. --- */
#define WHERE(condition) __attribute__((enable_if(condition, "")))

void rw_enter(krwlock *rw, krw_t how) WHERE(how == RW_READER) ACQUIRES_SHARED(*rw);
void rw_enter(krwlock *rw, krw_t how) WHERE(how == RW_WRITER) ACQUIRES(*rw);
int rw_tryenter(krwlock *rw, krw_t how) WHERE(how == RW_READER) TRY_ACQUIRES_SHARED(true, *rw);
int rw_tryenter(krwlock *rw, krw_t how) WHERE(how == RW_WRITER) TRY_ACQUIRES(true, *rw);

int VOP_GETPAGES(vnode *vp, off_t offset, vm_page **m, int *count, int centeridx, int access_type,
                 int advice, int flags) WHERE(!(flags & PGO_LOCKED)) RELEASES(vp->v_uobj.vmobjlock);

#undef WHERE

/* --- Declared before the record that has the lock. --- */
extern "C" int VOP_PUTPAGES(vnode *vp, off_t offlo, off_t offhi, int flags)
    RELEASES(vp->v_uobj.vmobjlock);
