/* Pages as the debugger shows them. It stops everything else, so nothing is locked. */
#include "lib/libkern/snprintb.h"
#include "uvm/amap/anon.h"
#include "uvm/page/pgfl.h"

using printer = void(const char *, ...);

static void check_anon(const vm_page *pg, printer *print)
{
    // The link has to hold both ways: the page names the anon, and the anon has to name this same
    // page. A page without an anon gets the warning too, with a null pointer.
    if (pg->uanon && pg->uanon->an_page == pg)
        print("  anon backpointer is OK\n");
    else
        print("  >>> ANON DOES NOT POINT HERE <<< (%p)\n",
              pg->uanon ? (void *)pg->uanon->an_page : nullptr);
}

static void check_object(const vm_page *pg, printer *print)
{
    print("  checking object list\n");
    // The object's tree is indexed by page and not by byte, hence atop(); with pages of 4096
    // bytes, offset 0x3000 is looked up as 3. Another page in that place counts as not found.
    if (radix_tree_lookup_node(&pg->uobject->uo_pages, atop(pg->offset)) == pg)
        print("  page found on object list\n");
    else
        print("  >>> PAGE NOT FOUND ON OBJECT LIST! <<<\n");
}

static void check_free(const vm_page *pg, printer *print)
{
    print("  checking pageq list\n");
    // Searches just the list that the page's own bucket and colour lead to. A free page that sits
    // on another list is therefore reported as missing.
    for (const vm_page &each : uvm_page_get_pgfl(pg)->pgb_colors[VM_PGCOLOR(pg)]) {
        if (&each == pg) {
            print("  page found on pageq list\n");
            return;
        }
    }
    print("  >>> PAGE NOT FOUND ON PAGEQ LIST! <<<\n");
}

void uvm_page_printit(vm_page *pg, bool full, printer *print) SYSTEM_STANDS_STILL
{
    char bits[128];

    print("PAGE %p:\n", (void *)pg);
    // Both sets of flags are decoded into the same buffer, so each has to be printed before the
    // next is decoded.
    snprintb(bits, sizeof(bits), PG_BITS, pg->flags);
    print("  flags=%s\n", bits);
    snprintb(bits, sizeof(bits), PQ_BITS, pg->pqflags);
    print("  pqflags=%s\n", bits);
    print("  uobject=%p, uanon=%p, offset=0x%llx\n", (void *)pg->uobject, (void *)pg->uanon,
          pg->offset);
    print("  loan_count=%d wire_count=%d bucket=%d freelist=%d\n", int(pg->loan_count),
          int(pg->wire_count), int(uvm_page_get_bucket(pg)), int(uvm_page_get_freelist(pg)));
    print("  pa=0x%lx\n", (unsigned long)uvm_vm_page_to_phys(pg));
    print("  [page ownership tracking disabled]\n");

    if (!full)
        return;
    // The order matters: a free page is looked for on its free list whatever else it names, and a
    // page with both an anon and an object is checked against the anon.
    if (pg->flags & PG_FREE)
        check_free(pg, print);
    else if (pg->flags & PG_ANON)
        check_anon(pg, print);
    else if (pg->uobject)
        check_object(pg, print);
}

void uvm_page_printall(printer *print) SYSTEM_STANDS_STILL
{
    print("%18s %4s %4s %18s %18s\n", "PAGE", "FLAG", "PQ", "UOBJECT", "UANON");
    for (int i = 0; i < vm_nphysseg; i++) {
        const uvm_physseg &seg = vm_physmem[i];
        // Goes by start and end, not by the avail pair, so pages taken at boot are listed if they
        // are still within the segment.
        for (vm_page *pg = seg.pgs; pg < seg.pgs + std::size_t(seg.end - seg.start); pg++)
            print("%18p %04x %08x %18p %18p\n", (void *)pg, pg->flags, pg->pqflags,
                  (void *)pg->uobject, (void *)pg->uanon);
    }
}

void uvm_page_print_freelists(printer *print)
{
    print("There are %d freelists with %d buckets of %d colors.\n\n", VM_NFREELIST,
          int(uvm.bucketcount), uvmexp.ncolors);
    for (int fl = 0; fl < VM_NFREELIST; fl++) {
        print("freelist(%d) @ %p\n", fl, (void *)uvm.page_free[fl]);
        for (unsigned b = 0; b < uvm.bucketcount; b++) {
            // Only the first bucketcount entries of a free list are in use; redistribute() leaves
            // null in the rest. The lock belongs to the bucket number, so the same one is shown
            // under every free list.
            pgfl_bucket *pgb = uvm.page_free[fl][b];
            print("    bucket(%d) @ %p, nfree = %d, lock @ %p:\n", int(b), (void *)pgb,
                  int(pgb->pgb_nfree), (void *)&uvm_freelist_locks[b].lock);
            for (int c = 0; c < uvmexp.ncolors; c++) {
                // The count above covers all colours of the bucket. Here only the head of each
                // colour's list is shown, which is null when that list is empty.
                print("        color(%d) @ %p, ", c, (void *)&pgb->pgb_colors[c]);
                print("first page = %p\n", (void *)pgb->pgb_colors[c].first());
            }
        }
    }
}
