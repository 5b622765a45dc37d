/* Wedges that a disk describes itself, in a partition table that somebody can read. */
#include "abi/errno.h"
#include "dev/dkwedge/dkwedge.h"
#include "io/descriptor/open_flags.h"
#include "kern/base/printf.h"
#include "uvm/pager/buf.h"
#include "vfs/vnode/vnode.h"
#include <span>

// Creates wedges from what a disk says about itself, if dkwedge_autodiscover is set. The readers
// stand in a list sorted by priority; dkwedge_discover opens the disk, removes its idle wedges and
// asks one reader after another until one answers 0. dkwedge_read fetches blocks of the disk and
// waits for them, through the vnode that open wedges share or, if there is none, through one
// opened for that read.
constinit bool dkwedge_autodiscover = false;

/* The readers that this kernel has: none. */
static constinit const std::span<dkwedge_discovery_method *const> dkwedge_methods = {};

static constinit list<dkwedge_discovery_method, &dkwedge_discovery_method::ddm_list>
    dkwedge_discovery_methods;
static constinit krwlock dkwedge_discovery_methods_lock = {};

static void add_method(dkwedge_discovery_method *method)
{
    dkwedge_discovery_method *last = nullptr;
    for (dkwedge_discovery_method &other : dkwedge_discovery_methods) {
        // Priorities are unique: the method that came first keeps its place, and the new one is
        // dropped with a message.
        if (other.ddm_prio == method->ddm_prio) {
            aprint_error("dk-method-%s: method \"%s\" already exists at priority %d\n",
                         method->ddm_name, other.ddm_name, other.ddm_prio);
            return;
        }
        if (other.ddm_prio > method->ddm_prio)
            break;
        // Ends as the last one with a lower number, or null if the new one belongs in front. With
        // 5 and 10 in the list, 7 goes in behind 5.
        last = &other;
    }
    if (last)
        dkwedge_discovery_methods.insert_after(last, method);
    else
        dkwedge_discovery_methods.push_front(method);
}

void dkwedge_discovery_init()
{
    rw_init(&dkwedge_discovery_methods_lock);
    rw_write_guard guard(dkwedge_discovery_methods_lock);
    for (dkwedge_discovery_method *method : dkwedge_methods)
        add_method(method);
}

static int open_disk(const char *name, vnode **vpp)
{
    dev_t dev;
    vnode *vp;
    // Takes the character device of the whole disk, while dkwedge_read uses the block device.
    if (int error = dkwedge_compute_pdev(name, &dev, false)) {
        aprint_error("%s: unable to compute pdev, error = %d\n", name, error);
        return error;
    }
    if (int error = cdevvp(dev, &vp)) {
        aprint_error("%s: unable to find vnode for pdev, error = %d\n", name, error);
        return error;
    }
    if (int error = vn_lock(vp, LK_EXCLUSIVE)) {
        aprint_error("%s: unable to lock vnode for pdev, error = %d\n", name, error);
        vrele(vp);
        return error;
    }
    if (int error = VOP_OPEN(vp, FREAD | FSILENT, NOCRED)) {
        // ENXIO passes without a message, but the caller still gets it.
        if (error != ENXIO)
            aprint_error("%s: unable to open device, error = %d\n", name, error);
        vput(vp);
        return error;
    }
    VOP_UNLOCK(vp);
    *vpp = vp;
    return 0;
}

void dkwedge_discover(disk *parent)
{
    vnode *vp;
    if (!dkwedge_autodiscover)
        return;
    // Held while the readers run, so that the list cannot change under the loop.
    rw_read_guard guard(dkwedge_discovery_methods_lock);
    if (open_disk(parent->dk_name, &vp) != 0)
        return;
    // Done after the disk could be opened, so a disk that fails to open keeps its wedges. Those in
    // use stay as well; if a reader adds one again with the same name, type and start, dkwedge_add
    // accepts it, and may enlarge it.
    dkwedge_delidle(parent);
    for (dkwedge_discovery_method &method : dkwedge_discovery_methods)
        if (method.ddm_discover(parent, vp) == 0)
            break;
    if (int error = vn_close(vp, FREAD, NOCRED))
        aprint_error("%s: unable to close device, error = %d\n", parent->dk_name, error);
}

/* The vnode that the wedges use, or one for this time. Both count as one more who has it open. */
static int borrow_vnode(disk *parent, dev_t dev, vnode **vpp, bool *borrowed)
{
    mutex_guard guard(parent->dk_rawlock);
    *borrowed = parent->dk_rawopens > 0;
    if (!*borrowed)
        return dk_open_parent(dev, FREAD, vpp);
    // The extra count keeps the vnode open even if the last wedge closes during the read.
    parent->dk_rawopens++;
    *vpp = parent->dk_rawvp;
    return 0;
}

static void give_back(disk *parent, vnode *vp, bool borrowed)
{
    mutex_guard guard(parent->dk_rawlock);
    // For a borrowed vnode, the count decides: while somebody else still has it, nothing is
    // closed.
    if (borrowed && --parent->dk_rawopens > 0)
        return;
    if (borrowed) /* the last wedge was closed meanwhile, and left this to us */
        parent->dk_rawvp = nullptr;
    // Reached with a vnode opened for this read, or as the last user of the shared one.
    dk_close_parent(vp);
}

int dkwedge_read(disk *parent, vnode *, daddr_t block, void *data, std::size_t length)
{
    dev_t dev;
    vnode *vp;
    bool borrowed;
    if (int error = dkwedge_compute_pdev(parent->dk_name, &dev, true))
        return error;
    if (int error = borrow_vnode(parent, dev, &vp, &borrowed))
        return error;

    // May wait for a buffer, unlike the driver's own transfers, and so the result is used without
    // a test.
    buf *bp = getiobuf(vp, true);
    bp->b_flags = B_READ;
    buf_set_flags(bp, BC_BUSY);
    bp->b_dev = dev;
    bp->b_data = data;
    bp->b_bufsize = bp->b_bcount = int(length);
    bp->b_blkno = block;
    VOP_STRATEGY(vp, bp);
    // The buffer is ours until the transfer has ended; only then can it be freed and the vnode
    // given back, whether or not the read failed.
    const int error = biowait(bp);
    putiobuf(bp);
    give_back(parent, vp, borrowed);
    return error;
}
