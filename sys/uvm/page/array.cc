/* Walking the pages of an object, a batch at a time. */
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "uvm/object/object.h"

static constexpr unsigned MAX_PAGES = sizeof(uvm_page_array::ar_pages) / sizeof(vm_page *);

void uvm_page_array_init(uvm_page_array *ar, uvm_object *uobj, int flags)
{
    // Equal index and count mean an empty batch, so the first peek finds nothing and a fill
    // follows.
    ar->ar_npages = ar->ar_idx = 0;
    ar->ar_uobj = uobj;
    ar->ar_flags = flags;
}

/* Whatever is done with it later fails an assertion. */
void uvm_page_array_fini(uvm_page_array *ar)
{
    // The index is beyond the count, which breaks the rule that clear, peek and advance assert.
    ar->ar_npages = 1;
    ar->ar_idx = 1000;
}

void uvm_page_array_clear(uvm_page_array *ar)
{
    KASSERT(ar->ar_idx <= ar->ar_npages);
    // The rest of the batch is forgotten, and the next fill searches anew. That is needed once the
    // object's lock was given up, since the pages may be gone.
    ar->ar_npages = ar->ar_idx = 0;
}

vm_page *uvm_page_array_peek(uvm_page_array *ar)
{
    KASSERT(ar->ar_idx <= ar->ar_npages);
    return ar->ar_idx < ar->ar_npages ? ar->ar_pages[ar->ar_idx] : nullptr;
}

void uvm_page_array_advance(uvm_page_array *ar)
{
    KASSERT(ar->ar_idx <= ar->ar_npages);
    ar->ar_idx++;
    // Checked again after the step: an empty batch cannot be advanced.
    KASSERT(ar->ar_idx <= ar->ar_npages);
}

int uvm_page_array_fill(uvm_page_array *ar, voff_t off, unsigned nwant)
{
    const radix_tree *tree = &ar->ar_uobj->uo_pages;
    const std::uint64_t index = atop(off);
    // Zero, or more than fits, means a full batch.
    const unsigned maxpages = nwant >= 1 && nwant < MAX_PAGES ? nwant : MAX_PAGES;
    const bool dense = ar->ar_flags & UVM_PAGE_ARRAY_FILL_DENSE;
    const bool backward = ar->ar_flags & UVM_PAGE_ARRAY_FILL_BACKWARD;
    auto results = reinterpret_cast<void **>(ar->ar_pages);
    unsigned npages;

    // A batch must be used up before the next one overwrites it.
    KASSERT(uvm_page_array_peek(ar) == NULL);
    if (ar->ar_flags & UVM_PAGE_ARRAY_FILL_DIRTY) {
        // With both tags in the mask, a page that has either one is found.
        radix_tree_tagmask tags = UVM_PAGE_DIRTY_TAG;
        if (ar->ar_flags & UVM_PAGE_ARRAY_FILL_WRITEBACK)
            tags |= UVM_PAGE_WRITEBACK_TAG;
        npages = (backward ? radix_tree_gang_lookup_tagged_node_reverse
                           : radix_tree_gang_lookup_tagged_node)(tree, index, results, maxpages,
                                                                 dense, tags);
    } else {
        npages = (backward ? radix_tree_gang_lookup_node_reverse
                           : radix_tree_gang_lookup_node)(tree, index, results, maxpages, dense);
    }

    ar->ar_idx = 0;
    ar->ar_npages = npages;
    if (npages == 0) {
        /* A walk over all pages has ended: a null entry says so without another search. */
        if (ar->ar_flags == 0) {
            ar->ar_npages = 1;
            ar->ar_pages[0] = nullptr;
        }
        return ENOENT;
    }
    KASSERT(npages <= maxpages);
    return 0;
}

vm_page *uvm_page_array_fill_and_peek(uvm_page_array *ar, voff_t off, unsigned nwant)
{
    if (vm_page *pg = uvm_page_array_peek(ar))
        return pg;
    // The offset matters only here, when the batch is used up. The caller must keep it just beyond
    // the last page it took, in the direction of the walk, or pages are repeated or skipped.
    if (uvm_page_array_fill(ar, off, nwant) != 0)
        return nullptr;
    return uvm_page_array_peek(ar);
}
