/*
 * Lends the pages of a sender's buffer to an mbuf instead of copying them. soloan() reserves
 * address space within `somaxkva`, borrows the pages, maps them and attaches them. When the mbuf
 * is freed, soloanfree() merely puts it on a list; the thread then unmaps and returns the pages
 * and wakes senders that wait for addresses. soloan_init() must come first, as the lock and the
 * condition variables serve all the others.
 */
#include "io/socket/loan.h"
#include "io/mbuf/mbuf.h"
#include "kern/alloc/pool.h"
#include "kern/sync/condvar.h"
#include "kern/thread/kthread.h"
#include "lib/libkern/minmax.h"
#include "uvm/map/km.h"
#include "uvm/map/map.h"
#include "uvm/page/loan.h"
#include "uvm/page/page.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uio.h"
#include "uvm/uvm.h"
#include <utility>

// A piece that starts inside a page touches one page more: with pages of 8192 bytes, 65536 bytes
// from offset 1000 on need nine. The array ext_pgs must have room for that.
static constexpr vsize_t LONGEST = 64 * 1024;

constinit int sock_loan_thresh = -1;
constinit int somaxkva = 16 * 1024 * 1024;

/* The lock guards all of these. It is a spin mutex, as packets are freed in interrupts, too. */
static constinit kmutex so_pendfree_lock = {};
static constinit int socurkva = 0; /* of `somaxkva`, in use */
static constinit kcondvar socurkva_cv = {};
static constinit mbuf *so_pendfree = nullptr; /* to be returned */
static constinit kcondvar pendfree_thread_cv = {};

void soloan_init()
{
    mutex_init(&so_pendfree_lock, MUTEX_DEFAULT, IPL_VM);
    cv_init(&socurkva_cv, "sokva");
    cv_init(&pendfree_thread_cv, "sopendfr");
}

void soloan_set_maximum(int maximum)
{
    mutex_guard guard(so_pendfree_lock);
    somaxkva = maximum;
    cv_broadcast(&socurkva_cv);
}

static void give_back(vsize_t length)
{
    mutex_guard guard(so_pendfree_lock);
    socurkva -= length;
    // Wakes all, as the lengths differ: what came free may be too little for one and enough for
    // another.
    cv_broadcast(&socurkva_cv);
}

static bool reserve_addresses(vsize_t length)
{
    mutex_guard guard(so_pendfree_lock);
    // Checked again after each wait, since another sender may have been faster. A signal ends the
    // wait, and the data are copied instead.
    while (socurkva + int(length) > somaxkva) {
        if (cv_wait_sig(&socurkva_cv, &so_pendfree_lock))
            return false;
    }
    socurkva += length;
    return true;
}

/* Address space in which the pages of a buffer get the cache colour that they have there. */
static vaddr_t sokvaalloc(vaddr_t sva, vsize_t length)
{
    if (!reserve_addresses(length))
        return 0;
    const vaddr_t va = uvm_km_alloc(kernel_map, length, atop(sva) & uvmexp.colormask,
                                    UVM_KMF_COLORMATCH | UVM_KMF_VAONLY | UVM_KMF_WAITVA);
    if (va == 0)
        give_back(length);
    return va;
}

static void sokvafree(vaddr_t va, vsize_t length)
{
    uvm_km_free(kernel_map, va, length, UVM_KMF_VAONLY);
    give_back(length);
}

static void soloanfree(mbuf *m, void *, std::size_t, void *)
{
    KASSERT_TEXT(m, "m != NULL");
    mutex_guard guard(so_pendfree_lock);
    m->m_next = so_pendfree;
    so_pendfree = m;
    cv_signal(&pendfree_thread_cv);
}

static void return_pages(mbuf *m)
{
    m_storage &ext = m->m_ext();
    const auto buffer = reinterpret_cast<vaddr_t>(ext.ext_buf);
    const vaddr_t sva = trunc_page(buffer);
    const vsize_t length = round_page(buffer + ext.ext_size) - sva;

    KASSERT((~m->m_flags & (M_EXT | M_EXT_PAGES)) == 0);
    KASSERT_TEXT(ext.ext_refcnt == 0, "m->m_ext.ext_refcnt == 0");
    // The mapping goes before the pages, or the kernel could still reach them when they belong to
    // others. The addresses follow once nothing is mapped there, and the mbuf goes last because it
    // holds the list of pages.
    pmap_kremove(sva, length);
    pmap_update(pmap_kernel());
    uvm_unloan(reinterpret_cast<void **>(ext.ext_pgs), atop(length), UVM_LOAN_TOPAGE);
    sokvafree(sva, length);
    m->m_type = MT_FREE;
    pool_cache_put(mb_cache, m);
}

static void sopendfree_thread(void *)
{
    mutex_enter(&so_pendfree_lock);
    for (;;) {
        // Takes the whole list and works unlocked, as sokvafree() needs the same lock. Looking
        // again before the wait catches what was freed meanwhile.
        while (mbuf *m = std::exchange(so_pendfree, nullptr)) {
            mutex_exit(&so_pendfree_lock);
            while (m) {
                mbuf *next = m->m_next;
                return_pages(m);
                m = next;
            }
            mutex_enter(&so_pendfree_lock);
        }
        cv_wait(&pendfree_thread_cv, &so_pendfree_lock);
    }
}

void soloan_start()
{
    if (int error = kthread_create({.function = sopendfree_thread, .flags = KTHREAD_MPSAFE},
                                   nullptr, "sopendfree"))
        panic("soinit1 %d", error);
}

unsigned soloan(uio *uio, mbuf *m, unsigned space)
{
    const auto start = uio->uio_iov->iov_base.address();
    const unsigned length = min<vsize_t>(min<vsize_t>(uio->uio_iov->iov_len, space), LONGEST);
    const vaddr_t sva = trunc_page(start);
    const vsize_t mapped = round_page(start + length) - sva;
    const int npgs = atop(mapped);

    KASSERT(npgs <= M_EXT_MAXPAGES);
    if (uio->uio_vmspace == &vmspace0 || length == 0)
        return 0;
    const vaddr_t va = sokvaalloc(sva, mapped);
    if (va == 0)
        return 0;
    m_storage &ext = m->m_ext_storage;
    if (uvm_loan(&uio->uio_vmspace->vm_map_, sva, mapped, reinterpret_cast<void **>(ext.ext_pgs),
                 UVM_LOAN_TOPAGE) != 0) {
        // The uio has not moved yet, so the caller can copy the same bytes.
        sokvafree(va, mapped);
        return 0;
    }
    for (int i = 0; i < npgs; i++)
        pmap_kenter_pa(va + ptoa(i), uvm_vm_page_to_phys(ext.ext_pgs[i]), VM_PROT_READ, 0);
    pmap_update(pmap_kernel());

    m_extadd(m, {.buffer = reinterpret_cast<char *>(va + (start - sva)),
                 .size = length,
                 .kind = M_EXT_PAGES | M_EXT_ROMAP,
                 .free = soloanfree});
    uio_advance(uio, length);
    // The next call starts with the next piece. After the last one uio_iovcnt is 0, and soloan()
    // must not be called again, as it reads uio_iov unchecked.
    if (uio->uio_iov->iov_len == 0) {
        uio->uio_iov++;
        uio->uio_iovcnt--;
    }
    return length;
}
