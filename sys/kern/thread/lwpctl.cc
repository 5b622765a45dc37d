/*
 * Gives a thread a control block in a page that is mapped both in the kernel and in its process,
 * so that the program can read what the kernel stores there without a system call. lwp_ctl_alloc()
 * builds what is lacking step by step: the header of the process, the region in the program's
 * memory, and a further kernel page when no block is free. The bitmaps and the page list change
 * under lp_lock. lwp_ctl_free() puts back the block of another thread, and lwp_ctl_exit() takes
 * down both mappings once a single thread is left.
 */
#include "kern/thread/lwpctl.h"
#include "abi/errno.h"
#include "abi/lwpctl.h"
#include "kern/alloc/kmem.h"
#include "kern/cpu/info.h"
#include "kern/process/life/emul.h"
#include "kern/process/proc.h"
#include "kern/sched/preempt.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "uvm/fault/fault.h"
#include "uvm/map/map.h"
#include "uvm/object/aobj.h"
#include <bit>

static constexpr vsize_t LWPCTL_UAREA_SZ = 8 * PAGE_SIZE;
static constexpr unsigned LWPCTL_PER_PAGE = PAGE_SIZE / sizeof(lwpctl);
// One bit per block: if a page were 4096 bytes and a block 16, there would be 256 blocks in 8
// words.
static constexpr unsigned LWPCTL_BITMAP_WORDS = LWPCTL_PER_PAGE / 32;

/* A page of blocks, as the kernel and as the program see it. A set bit is a free block. */
struct lcpage {
    tailq_link<lcpage> lcp_chain;
    vaddr_t lcp_kaddr;
    vaddr_t lcp_uaddr;
    unsigned lcp_nfree;
    unsigned lcp_rotor; /* no earlier word has a free block, or it will be found next time round */
    std::uint32_t lcp_bitmap[LWPCTL_BITMAP_WORDS];
};

/* The blocks of a process: one region of its memory, backed page by page as threads come. */
struct lcproc {
    kmutex lp_lock;
    uvm_object *lp_uao; /* a reference of its own: the program may unmap the region */
    vsize_t lp_cur;     /* how much is backed */
    vaddr_t lp_uva;
    tailq<lcpage, &lcpage::lcp_chain> lp_pages; /* one with free blocks is first, if any is */
};

// The header is allocated before p_lock is taken, so two threads may each build one. The second to
// get the lock finds p_lwpctl set, destroys its own and uses the other's.
static lcproc *get_header(proc *p)
{
    if (lcproc *lp = p->p_lwpctl)
        return lp;

    auto *lp = kmem_new<lcproc>();
    mutex_init(&lp->lp_lock, MUTEX_DEFAULT, IPL_NONE);
    lp->lp_pages.init();
    mutex_enter(p->p_lock);
    if (!p->p_lwpctl) {
        p->p_lwpctl = lp;
        mutex_exit(p->p_lock);
        return lp;
    }
    mutex_exit(p->p_lock);
    mutex_destroy(&lp->lp_lock);
    kmem_delete(lp);
    return p->p_lwpctl;
}

/* Children get none of it: their threads have blocks of their own. */
static int map_region(proc *p, lcproc *lp)
{
    constexpr vm_prot_t rw = VM_PROT_READ | VM_PROT_WRITE;
    vm_map *map = &p->p_vmspace->vm_map_;

    uvm_object *memory = uao_create(LWPCTL_UAREA_SZ, 0);
    // The mapping takes one reference and lp_uao keeps the other. When uvm_map() fails neither has
    // an owner, hence the two detaches below.
    uao_reference(memory);
    vaddr_t address = p->p_emul->e_vm_default_addr(p, p->p_vmspace->vm_dataaddr, LWPCTL_UAREA_SZ,
                                                   map->flags & VM_MAP_DOWNWARD);
    int error = uvm_map(map, &address, LWPCTL_UAREA_SZ, memory, 0, 0,
                        UVM_MAPFLAG(rw, rw, UVM_INHERIT_NONE, UVM_ADVICE_NORMAL, 0));
    if (error) {
        uao_detach(memory);
        uao_detach(memory);
        return error;
    }
    lp->lp_uao = memory;
    lp->lp_uva = address;
    return 0;
}

static int lwpctl_add_page(lcproc *lp)
{
    if (lp->lp_cur == LWPCTL_UAREA_SZ)
        return ENOMEM;

    vaddr_t address = vm_map_min(kernel_map);
    uao_reference(lp->lp_uao);
    // lp_cur is the offset in the object, and the program's mapping begins at offset 0. So the
    // page seen here is the one the program sees at lp_uva + lp_cur.
    int error = uvm_map(kernel_map, &address, PAGE_SIZE, lp->lp_uao, lp->lp_cur, 0,
                        UVM_MAPFLAG(VM_PROT_ALL, VM_PROT_ALL, UVM_INHERIT_NONE, UVM_ADVICE_RANDOM,
                                    UVM_FLAG_NOJOIN));
    if (error) {
        uao_detach(lp->lp_uao);
        return error;
    }
    // Wired, because blocks are written with preemption off and a thread's lock held, where a page
    // fault could not be served.
    error = uvm_fault_wire(kernel_map, address, address + PAGE_SIZE, VM_PROT_READ | VM_PROT_WRITE,
                           false);
    if (error) {
        // Unmapping also drops the reference that the mapping had taken over, so there is no
        // detach on this path.
        uvm_unmap1(kernel_map, address, address + PAGE_SIZE, 0);
        return error;
    }

    auto *page = kmem_new<lcpage>();
    page->lcp_kaddr = address;
    page->lcp_uaddr = lp->lp_uva + lp->lp_cur;
    page->lcp_nfree = LWPCTL_PER_PAGE;
    page->lcp_rotor = 0;
    memset(page->lcp_bitmap, 0xff, sizeof(page->lcp_bitmap));
    // Moved on only after success: a failed attempt leaves the offset as it was for the next one.
    lp->lp_cur += PAGE_SIZE;
    lp->lp_pages.push_front(page);
    return 0;
}

// The page must have a free block, or the search would not end. With word 0 empty and word 1 at
// 0xfffffffc, bit 2 is taken and the result is 1 * 32 + 2 = 34.
static unsigned take_block(lcpage *page)
{
    unsigned i = page->lcp_rotor;

    while (page->lcp_bitmap[i] == 0)
        i = (i + 1) % LWPCTL_BITMAP_WORDS;
    const unsigned bit = std::countr_zero(page->lcp_bitmap[i]);
    page->lcp_bitmap[i] &= ~(1u << bit);
    page->lcp_rotor = i;
    page->lcp_nfree--;
    return i * 32 + bit;
}

static vaddr_t user_address(const lcpage *page, const lwpctl *block)
{
    // A block has the same offset within its page in both mappings.
    return page->lcp_uaddr + (vaddr_t(block) - page->lcp_kaddr);
}

static lcpage *page_with_room(lcproc *lp)
{
    // A page that fills up stays where it is, so one with room may stand behind a full one.
    for (lcpage &page : lp->lp_pages)
        if (page.lcp_nfree != 0)
            return &page;
    return nullptr;
}

int lwp_ctl_alloc(vaddr_t *user)
{
    lwp *l = curlwp;
    proc *p = l->l_proc;

    /* A vforked child uses its parent's address space. */
    if (p->p_lflag & PL_PPWAIT)
        return EBUSY;
    // A thread has one block at most; asking again gives the same address.
    if (l->l_lcpage) {
        *user = user_address(l->l_lcpage, l->l_lwpctl);
        return 0;
    }

    lcproc *lp = get_header(p);
    mutex_guard guard(lp->lp_lock);
    if (!lp->lp_uao) {
        if (int error = map_region(p, lp))
            return error;
    }
    lcpage *page = page_with_room(lp);
    if (!page) {
        if (int error = lwpctl_add_page(lp))
            return error;
        page = lp->lp_pages.first();
    }

    auto *block = reinterpret_cast<lwpctl *>(page->lcp_kaddr) + take_block(page);
    *user = user_address(page, block);
    // The thread must not change CPUs between reading the index and setting l_lwpctl. Until then
    // nobody would correct the number in the block.
    kpreempt_disable();
    block->lc_curcpu = curcpu()->ci_data.cpu_index;
    l->l_lcpage = page;
    l->l_lwpctl = block;
    kpreempt_enable();
    return 0;
}

void lwp_ctl_free(lwp *l)
{
    lcpage *page = l->l_lcpage;

    /* A vfork child only borrowed its block. */
    if (page) {
        lcproc *lp = l->l_proc->p_lwpctl;
        // Block 70, for example, is bit 6 of word 2.
        const unsigned index = l->l_lwpctl - reinterpret_cast<lwpctl *>(page->lcp_kaddr);
        const unsigned word = index / 32;

        KASSERT(l != curlwp);
        mutex_guard guard(lp->lp_lock);
        page->lcp_bitmap[word] |= 1u << index % 32;
        page->lcp_nfree++;
        // The rotor moves only if its own word has nothing free, so that take_block() finds this
        // block at once.
        if (page->lcp_bitmap[page->lcp_rotor] == 0)
            page->lcp_rotor = word;
        if (lp->lp_pages.first()->lcp_nfree == 0) {
            lp->lp_pages.remove(page);
            lp->lp_pages.push_front(page);
        }
    }
    // A borrowed block has no l_lcpage, but its pointer has to go as well.
    l->l_lwpctl = nullptr;
    l->l_lcpage = nullptr;
}

void lwp_ctl_exit()
{
    lwp *l = curlwp;
    proc *p = l->l_proc;
    lcproc *lp = p->p_lwpctl;

    KASSERT(lp != NULL);
    KASSERT(p->p_nlwps == 1);
    kpreempt_disable();
    // Cleared before the pages are unmapped, for update_control_block() writes through this
    // pointer.
    l->l_lwpctl = nullptr;
    l->l_lcpage = nullptr;
    kpreempt_enable();

    // No lock is needed, as no other thread of the process is left.
    while (lcpage *page = lp->lp_pages.pop_front()) {
        uvm_unmap1(kernel_map, page->lcp_kaddr, page->lcp_kaddr + PAGE_SIZE, 0);
        kmem_delete(page);
    }
    // There is no region if map_region() failed after the header had been made.
    if (lp->lp_uao) {
        uvm_unmap1(&p->p_vmspace->vm_map_, lp->lp_uva, lp->lp_uva + LWPCTL_UAREA_SZ, 0);
        uao_detach(lp->lp_uao);
    }
    mutex_destroy(&lp->lp_lock);
    kmem_delete(lp);
    p->p_lwpctl = nullptr;
}
