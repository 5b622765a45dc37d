/*
 * Raw transfers: between a device and the caller's own memory, without the buffer cache.
 *
 * A transfer is cut into requests that the driver can carry out at once, each with its piece of
 * the program's memory wired and mapped. Disks get several of them at a time. What a request
 * has done is looked at in a thread, because to unwire memory may take sleep.
 */
#include "abi/errno.h"
#include "dev/switch/devsw.h"
#include "kern/alloc/kmem.h"
#include "kern/signal/in_sleep.h"
#include "kern/sync/once.h"
#include "kern/thread/head.h"
#include "kern/thread/workqueue.h"
#include "lib/libkern/minmax.h"
#include "machine/raw_buffer.h"
#include "uvm/glue.h"
#include "uvm/map/map.h"
#include "uvm/pager/buf.h"
#include "uvm/pager/pager.h"
#include "uvm/uio.h"
#include <climits>

static constexpr int PHYSIO_CONCURRENCY = 16;
static constexpr int PHYSIOD_PRIORITY = 123;

namespace
{

/* One call. */
struct physio_stat {
    int ps_running;
    int ps_error; /* of the request that failed first on the device */
    int ps_failed;
    off_t ps_endoffset; /* where that one stopped; -1: none did */
    std::size_t ps_resid;
    const lwp *ps_caller;
    vmspace *ps_vmspace; /* null: the kernel's memory, which stays where it is */
    const buf *ps_orig_bp;
    kmutex ps_lock;
    kcondvar ps_cv;
};

} // namespace

static constinit workqueue *physio_workqueue = nullptr;
static constinit once_t physio_initialized = {};

void minphys(buf *bp)
{
    bp->b_bcount = min(bp->b_bcount, int{MAXPHYS});
}

static physio_stat *call_of(const buf *bp)
{
    return static_cast<physio_stat *>(bp->b_fsprivate);
}

/* The driver is through with it, perhaps in an interrupt. */
static void physio_biodone(buf *bp)
{
    KASSERT_TEXT(call_of(bp)->ps_running > 0, "ps->ps_running > 0");
    KASSERT_TEXT(bp->b_bcount <= bp->b_bufsize, "bp->b_bcount <= todo");
    KASSERT(bp->b_resid <= bp->b_bcount);
    KASSERT((bp->b_bcount == bp->b_bufsize && bp->b_resid == 0) ? bp->b_error == 0 : true);
    workqueue_enqueue(physio_workqueue, &bp->b_work, nullptr);
}

static int wire(physio_stat *ps, buf *bp)
{
    if (!ps->ps_vmspace)
        return 0;
    void *address = bp->b_data;
    const auto length = std::size_t(bp->b_bufsize);
    const vm_prot_t access = bp->b_flags & B_READ ? VM_PROT_WRITE : VM_PROT_READ;
    if (int error = uvm_vslock(ps->ps_vmspace, address, length, access))
        return error;
    int error = vmapbuf(bp, length);
    if (error != 0)
        uvm_vsunlock(ps->ps_vmspace, address, length);
    return error;
}

static void unwire(physio_stat *ps, buf *bp)
{
    if (!ps->ps_vmspace)
        return;
    const auto length = std::size_t(bp->b_bufsize);
    vunmapbuf(bp, length);
    uvm_vsunlock_of(ps->ps_caller, ps->ps_vmspace, bp->b_data, length);
}

static void physio_done(work *item, void *)
{
    buf *bp = reinterpret_cast<buf *>(item);
    physio_stat *ps = call_of(bp);
    const int todo = bp->b_bufsize;
    const int done = bp->b_bcount - bp->b_resid;
    const bool ours = bp != ps->ps_orig_bp;

    KASSERT((bp->b_flags & B_PHYS) != 0);
    unwire(ps, bp);
    {
        mutex_guard guard(ps->ps_lock);
        if (done != todo) {
            const off_t endoffset = bp->b_blkno * DEV_BSIZE + done;
            if (ps->ps_endoffset == -1 || endoffset < ps->ps_endoffset) {
                ps->ps_endoffset = endoffset;
                ps->ps_error = bp->b_error;
            }
            ps->ps_failed++;
            ps->ps_resid += std::size_t(todo - done);
        } else {
            KASSERT(bp->b_error == 0);
        }
        ps->ps_running--;
        cv_signal(&ps->ps_cv);
    }
    /* The call may be over by now, and its record gone. */
    if (ours)
        putiobuf(bp);
}

static int physio_init()
{
    KASSERT_TEXT(physio_workqueue == nullptr, "physio_workqueue == NULL");
    return workqueue_create(&physio_workqueue, {.name = "physiod",
                                                .function = physio_done,
                                                .priority = PHYSIOD_PRIORITY,
                                                .ipl = IPL_VM,
                                                .flags = WQ_MPSAFE});
}

/* The caller's buffer is shared with others, who take turns. */
static void take_buffer(buf *bp)
{
    mutex_guard guard(bufcache_lock);
    while (bbusy(bp, false, 0, nullptr) == EPASSTHROUGH)
        continue;
}

static void release_buffer(buf *bp)
{
    KASSERT_TEXT((bp->b_cflags & BC_BUSY) != 0, "(obp->b_cflags & BC_BUSY) != 0");
    mutex_guard guard(bufcache_lock);
    bp->b_cflags &= ~(BC_BUSY | BC_WANTED);
    bp->b_flags &= ~(B_PHYS | B_RAW);
    bp->b_iodone = nullptr;
    cv_broadcast(&bp->b_busycv);
}

namespace
{

struct raw_transfer {
    void (*strategy)(buf *);
    void (*minphys)(buf *);
    buf *orig_bp;
    dev_t dev;
    unsigned flags;
    bool disk;
    ::uio *uio;
    physio_stat *ps;

    int run();
    int run_segment(iovec *iov);
    int start(iovec *iov, bool *aligned);
    void set_up(buf *bp, const iovec *iov) const;
    bool wait_for_turn(int limit) const;
};

} // namespace

void raw_transfer::set_up(buf *bp, const iovec *iov) const
{
    const std::size_t most = disk ? std::size_t{MAXPHYS} : std::size_t{INT_MAX};
    bp->b_flags = B_PHYS | B_RAW | flags;
    bp->b_error = 0;
    bp->b_resid = 0;
    bp->b_dev = dev;
    bp->b_uproc = curproc();
    bp->b_fsprivate = ps;
    bp->b_iodone = physio_biodone;
    bp->b_blkno = uio->uio_offset / DEV_BSIZE;
    bp->b_data = iov->iov_base.pointer();
    bp->b_iopri = BPRIO_TIMECRITICAL;
    bp->b_bcount = int(min(std::size_t{iov->iov_len}, most));
}

/* False: a request has failed, or the caller was killed, so that no other one should follow. */
bool raw_transfer::wait_for_turn(int limit) const
{
    mutex_guard guard(ps->ps_lock);
    while (ps->ps_failed == 0 && ps->ps_running > limit)
        cv_wait(&ps->ps_cv, &ps->ps_lock);
    return ps->ps_failed == 0 && !is_killed(curlwp);
}

int raw_transfer::start(iovec *iov, bool *aligned)
{
    if (disk && uio->uio_offset % DEV_BSIZE != 0)
        return EINVAL;
    buf *bp = orig_bp;
    if (bp) {
        mutex_guard guard(*bp->b_objlock);
        bp->b_oflags = 0;
    } else {
        bp = getiobuf(nullptr, true);
        buf_set_flags(bp, BC_BUSY);
    }
    set_up(bp, iov);
    minphys(bp);
    const int todo = bp->b_bufsize = bp->b_bcount;
    if (todo > int{MAXPHYS})
        panic("todo(%zu) > MAXPHYS; minphys broken", std::size_t(todo));

    const vaddr_t end = iov->iov_base.address() + vaddr_t(todo);
    *aligned = (end & PAGE_MASK) == 0;
    if (int error = wire(ps, bp)) {
        if (!orig_bp)
            putiobuf(bp);
        return error;
    }
    {
        mutex_guard guard(ps->ps_lock);
        ps->ps_running++;
    }
    strategy(bp);
    iov->iov_base = user_ptr<void>(end);
    iov->iov_len -= std::uint32_t(todo);
    uio->uio_offset += todo;
    uio->uio_resid -= std::size_t(todo);
    return 0;
}

/*
 * A request waits for all others when it may share a page with one: whole pages are wired.
 */
int raw_transfer::run_segment(iovec *iov)
{
    const int concurrency = disk && !orig_bp ? PHYSIO_CONCURRENCY - 1 : 0;
    bool aligned = false;
    while (iov->iov_len > 0 && wait_for_turn(aligned ? concurrency : 0))
        if (int error = start(iov, &aligned))
            return error;
    return 0;
}

int raw_transfer::run()
{
    int error = 0;
    while (error == 0 && uio->uio_iovcnt > 0) {
        error = run_segment(uio->uio_iov);
        if (uio->uio_iov->iov_len > 0)
            break;
        uio->uio_iov++;
        uio->uio_iovcnt--;
    }

    mutex_guard guard(ps->ps_lock);
    while (ps->ps_running != 0)
        cv_wait(&ps->ps_cv, &ps->ps_lock);
    return error;
}

int physio(void (*strategy)(buf *), buf *obp, dev_t dev, int flags, void (*minphys)(buf *),
           uio *uio)
{
    if (int error = RUN_ONCE(&physio_initialized, physio_init))
        return error;

    auto *ps = kmem_new<physio_stat>();
    ps->ps_endoffset = -1;
    ps->ps_orig_bp = obp;
    ps->ps_caller = curlwp;
    ps->ps_vmspace = uio->uio_vmspace == &vmspace0 ? nullptr : uio->uio_vmspace;
    mutex_init(&ps->ps_lock, MUTEX_DEFAULT, IPL_NONE);
    cv_init(&ps->ps_cv, "physio");
    if (obp)
        take_buffer(obp);

    const bool disk = cdev_type(dev) == D_DISK;
    raw_transfer transfer = {.strategy = strategy,
                             .minphys = minphys,
                             .orig_bp = obp,
                             .dev = dev,
                             .flags = unsigned(flags) & B_READ,
                             .disk = disk,
                             .uio = uio,
                             .ps = ps};
    const std::size_t wanted = uio->uio_resid;
    int error = transfer.run();

    KASSERT(ps->ps_failed || ps->ps_endoffset == -1);
    if (ps->ps_failed && disk) {
        const off_t delta = uio->uio_offset - ps->ps_endoffset;
        KASSERT(delta > 0);
        uio->uio_resid += std::size_t(delta);
    } else {
        uio->uio_resid += ps->ps_resid;
    }
    if (error == 0)
        error = ps->ps_error;
    /* Told of 0 bytes, a program would try to write the rest for ever. */
    if (error == 0 && disk && !(flags & B_READ) && wanted > 0 && uio->uio_resid == wanted)
        error = ENOSPC;

    if (obp)
        release_buffer(obp);
    cv_destroy(&ps->ps_cv);
    mutex_destroy(&ps->ps_lock);
    kmem_delete(ps);
    return error;
}
