/*
 * Checks the pages of a file that is moved by plain reads and writes, in both directions. The file
 * is backed by an array longer than itself, so a write that goes too far shows in the bytes behind
 * its end. Pages are first fetched and compared, then filled with other letters and written back
 * through a replaced write operation.
 */
#include "abi/errno.h"
#include "kern/test/ktest.h"
#include "kern/test/memfs.h"
#include "lib/libkern/string.h"
#include "machine/pmap_md.h"
#include "miscfs/genfs/node.h"
#include "miscfs/genfs/pages.h"
#include "uvm/page/page.h"
#include "uvm/uio.h"
#include "uvm/uvm.h"

static constexpr unsigned PAGES = 2, SIZE = PAGE_SIZE + 100;

static int get_pages(vnode *vp, vm_page **pages, off_t offset)
{
    int count = PAGES;
    vop_getpages_args args = {.a_vp = vp,
                              .a_offset = offset,
                              .a_m = pages,
                              .a_count = &count,
                              .a_access_type = VM_PROT_READ,
                              .a_flags = PGO_SYNCIO};
    // Taken here and released by the call itself.
    rw_enter(vp->v_uobj.vmobjlock, RW_WRITER);
    return genfs_compat_getpages(&args);
}

static char *contents(const vm_page *pg)
{
    return reinterpret_cast<char *>(pmap_md_pool_phystov(uvm_vm_page_to_phys(pg)));
}

static char data[PAGES * PAGE_SIZE];

/* Unlike that of the file system, this does not wait for the pages that it writes. */
static int write_data(void *arguments)
{
    uio *uio = static_cast<vop_write_args *>(arguments)->a_uio;
    return uiomove(data + uio->uio_offset, uio->uio_resid, uio);
}

/* It ends within its second page, and still does so after both were written. */
KTEST(a_file_without_blocks_has_pages_too)
{
    memset(data, 'a', sizeof(data));
    vnode *vp = memfs_file(data, SIZE);
    vm_page *pages[PAGES] = {};
    // Starts at the first page wholly behind the end.
    KCHECK_EQ(get_pages(vp, pages, PAGES * PAGE_SIZE), EINVAL);
    KCHECK_EQ(get_pages(vp, pages, 0), 0);
    KREQUIRE(pages[1]);
    KCHECK_EQ(contents(pages[0])[PAGE_SIZE - 1], 'a');
    KCHECK_EQ(contents(pages[1])[99], 'a');
    // Bytes 0 to 99 come from the file; the rest must be zeros, although the array has an 'a'
    // there.
    KCHECK_EQ(contents(pages[1])[100], 0);

    memset(contents(pages[0]), 'b', PAGE_SIZE);
    memset(contents(pages[1]), 'c', PAGE_SIZE);
    {
        rw_write_guard guard(*vp->v_uobj.vmobjlock);
        for (vm_page *pg : pages) {
            // The state in which pages are handed over for writing.
            uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_CLEAN);
            uvm_obj_page_set_writeback(pg);
        }
    }
    // A copy, so that the replaced write affects this vnode only.
    static constinit vnodeop_t operations[VNODE_OPS_COUNT] = {};
    vnodeop_t *const usual = vp->v_op;
    memcpy(operations, usual, sizeof(operations));
    operations[vop_write_args::desc.vdesc_offset] = write_data;
    vp->v_op = operations;
    KCHECK_EQ(genfs_compat_gop_write(vp, pages, PAGES, PGO_SYNCIO), 0);
    vp->v_op = usual;
    KCHECK_EQ(vp->v_size, SIZE);
    KCHECK_EQ(vp->v_numoutput, 0);
    KCHECK_EQ(data[PAGE_SIZE - 1], 'b');
    KCHECK_EQ(data[SIZE - 1], 'c');
    // The page had a 'c' here too, but the write had to stop at the file's end.
    KCHECK_EQ(data[SIZE], 'a');
    vrele(vp);
}
