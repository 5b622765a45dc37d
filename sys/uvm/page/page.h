/*
 * The descriptor of a physical page.
 *
 * A page is free, or owned by an object, or by an anon, or by whoever allocated it alone.
 * The owner's lock guards `flags` and the contents; `interlock` guards who the owner is
 * and `pqflags`. A busy page belongs to one thread, which does I/O on it or sets it up.
 * Lock order: the owner's lock, the replacement policy's, the page's interlock.
 *
 * A page that a device transfers to or from is held. When its owner gives it up meanwhile it is
 * nobody's, and becomes free with the last hold.
 */
#pragma once

#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"
#include "uvm/object/object.h"
#include "uvm/pmap/mdpage.h"

struct uvm_cpu;
struct vm_anon;

struct vm_page {
    union {
        tailq_link<vm_page> pageq; /* page lists, wiring */
        list_link<vm_page> freeq;  /* the free lists */
    };
    unsigned pqflags GUARDED_BY(interlock);
    unsigned flags;
    uvm_paddr_t phys_addr; /* bits 0 to 4: the free list; 5 to 9: the bucket */
    unsigned loan_count WRITES_GUARDED_BY(interlock);
    unsigned wire_count WRITES_GUARDED_BY(interlock);
    vm_anon *uanon WRITES_GUARDED_BY(interlock);
    uvm_object *uobject WRITES_GUARDED_BY(interlock);
    voff_t offset;
    kmutex interlock;
    unsigned hold_count WRITES_GUARDED_BY(interlock); /* and by the owner's lock */
    tailq_link<vm_page> pdqueue;                      /* the replacement policy's */
    vm_page_md mdpage;
};

/* `flags`. */
enum : unsigned {
    PG_CLEAN = 0x1, /* neither this nor the next: only the mappings know */
    PG_DIRTY = 0x2,
    PG_BUSY = 0x4,
    PG_PAGEOUT = 0x10,
    PG_RELEASED = 0x20, /* free it when it is no longer busy */
    PG_FAKE = 0x40,     /* contents not valid yet */
    PG_RDONLY = 0x80,
    PG_ZERO = 0x100,
    PG_TABLED = 0x200, /* counted into its object */
    PG_AOBJ = 0x400,
    PG_ANON = 0x800,
    PG_FILE = 0x1000,
    PG_READAHEAD = 0x2000,
    PG_FREE = 0x4000,
    PG_MARKER = 0x8000,
    PG_PAGER1 = 0x10000,
    PG_PGLCA = 0x20000,
    PG_FAILURE = 0x40000,  /* one more write of a file's page has failed, */
    PG_FAILURES = 0xc0000, /* of those in a row */
    PG_STAT = PG_AOBJ | PG_ANON | PG_FILE,
};
inline constexpr char PG_BITS[] =
    "\20\1CLEAN\2DIRTY\3BUSY\5PAGEOUT\6RELEASED\7FAKE\10RDONLY\11ZERO\12TABLED\13AOBJ\14ANON"
    "\15FILE\16READAHEAD\17FREE\20MARKER\21PAGER1\22PGLCA\23FAILURES_0\24FAILURES_1";

enum : unsigned {
    UVM_PAGE_STATUS_UNKNOWN = 0,
    UVM_PAGE_STATUS_CLEAN = PG_CLEAN,
    UVM_PAGE_STATUS_DIRTY = PG_DIRTY,
};

/* `pqflags`. The private ones are the replacement policy's. */
enum : unsigned {
    PQ_INTENT_MASK = 0x3,
    PQ_INTENT_SET = 0x4,
    PQ_INTENT_QUEUED = 0x8,
    PQ_PRIVATE1 = 0x10,
    PQ_PRIVATE2 = 0x20,
    /* up to PQ_PRIVATE8, 0x800 */
    PQ_WANTED = 0x1000,
};
inline constexpr char PQ_BITS[] =
    "\20\1INTENT_0\2INTENT_1\3INTENT_SET\4INTENT_QUEUED\5PRIVATE1\6PRIVATE2\7PRIVATE3"
    "\10PRIVATE4\11PRIVATE5\12PRIVATE6\13PRIVATE7\14PRIVATE8\15WANTED";

/* Requests to the allocator. */
enum : unsigned {
    PGA_USE_RESERVE = 0x1,
    PGA_ZERO = 0x2,
    PGA_STRAT_NORMAL = 0,
    PGA_STRAT_ONLY = 1,
    PGA_STRAT_FALLBACK = 2,
    PGA_STRAT_NUMA = 3,
};

struct pglist : tailq<vm_page, &vm_page::pageq> {
};

extern "C" {
void uvm_page_init(vaddr_t *start, vaddr_t *end);
void uvm_setpagesize();
void uvm_md_init(); /* before anything is known of memory */
vaddr_t uvm_pageboot_alloc(vsize_t);
void uvm_pageboot_range(vaddr_t *start, vaddr_t *end); /* kernel addresses it left free */

vm_page *uvm_pagealloc_strat(uvm_object *, voff_t, vm_anon *, unsigned flags, int strategy,
                             int free_list);
void uvm_pagefree(vm_page *);
int uvm_availmem(bool cached);
bool uvm_page_clear_one(const uvm_cpu *); /* a free one, for later; false: there are enough */
vm_page *uvm_phys_to_vm_page(uvm_paddr_t);
bool uvm_pageismanaged(uvm_paddr_t);
int uvm_page_lookup_freelist(vm_page *);
void uvm_page_recolor(int ncolors);
void uvm_page_rebucket();
/* Memory near a node, below 8: its pages get a bucket of their own. */
void uvm_page_numa_load(uvm_paddr_t start, uvm_paddr_t size, unsigned numa_id);
void uvm_pgfl_lock(); /* all free lists */
void uvm_pgfl_unlock();

int uvm_pglistalloc(std::uint64_t size, uvm_paddr_t low, uvm_paddr_t high, std::uint64_t alignment,
                    std::uint64_t boundary, pglist *, int nsegs, bool waitok);
void uvm_pglistfree(pglist *);
void uvm_pglistalloc_init();

void uvm_pageinsert_object(uvm_object *, vm_page *);
void uvm_pageremove_object(uvm_object *, vm_page *pg) REQUIRES(pg->interlock);
/* Make the object the page's owner, in its tree too. ENOMEM. */
int uvm_page_enter_object(vm_page *, uvm_object *, voff_t);
void uvm_page_leave_tree(vm_page *);
vm_page *uvm_pagelookup(uvm_object *, voff_t);
void uvm_pagereplace(vm_page *oldpg, vm_page *newpg) REQUIRES(oldpg->interlock, newpg->interlock);
int uvm_pagerealloc(vm_page *, uvm_object *, voff_t);
void uvm_page_unbusy(vm_page **, int npages);
void uvm_pagewait(vm_page *, krwlock *lock, const char *wmesg) RELEASES(*lock);
void uvm_pagewakeup(vm_page *pg) REQUIRES(pg->interlock);
bool uvm_pagewanted_p(vm_page *);
void uvm_pagelock(vm_page *pg) ACQUIRES(pg->interlock);
void uvm_pagelock2(vm_page *pg1, vm_page *pg2) ACQUIRES(pg1->interlock) ACQUIRES(pg2->interlock);
void uvm_pageunlock(vm_page *pg) RELEASES(pg->interlock);
void uvm_pageunlock2(vm_page *pg1, vm_page *pg2) RELEASES(pg1->interlock, pg2->interlock);
void uvm_pageactivate(vm_page *pg) REQUIRES(pg->interlock);
void uvm_pagedeactivate(vm_page *pg) REQUIRES(pg->interlock);
void uvm_pageenqueue(vm_page *pg) REQUIRES(pg->interlock);
void uvm_pagedequeue(vm_page *pg) REQUIRES(pg->interlock);
void uvm_pagewire(vm_page *pg) REQUIRES(pg->interlock);
void uvm_pageunwire(vm_page *pg) REQUIRES(pg->interlock);
void uvm_pagehold(vm_page *);  /* for a transfer; it is wired too */
void uvm_pageletgo(vm_page *); /* with the lock of who owned it when it was held */
/* Take the page out of all maps. Who has it wired there wires the next one when he faults. */
void uvm_page_unmap(vm_page *);
void uvm_pagezero(vm_page *);
void uvm_pagecopy(vm_page *from, vm_page *to);
bool uvm_page_owner_locked_p(vm_page *, bool exclusive);
bool uvm_pagereadonly_p(vm_page *);
unsigned uvm_pagegetdirty(vm_page *);
void uvm_pagemarkdirty(vm_page *, unsigned status);
bool uvm_pagecheckdirty(vm_page *, bool write_protected);
unsigned uvm_page_counter(const vm_page *, unsigned status); /* which counts pages like it */

/* For the debugger; `full` looks for the page where it should be. */
void uvm_page_printit(vm_page *, bool full, void (*print)(const char *, ...));
void uvm_page_printall(void (*print)(const char *, ...));
void uvm_page_print_freelists(void (*print)(const char *, ...));
}

/* Hold a page's lock for a scope. */
class SCOPED_GUARD page_guard
{
public:
    explicit page_guard(vm_page *pg) ACQUIRES(pg->interlock) : page_(pg) { uvm_pagelock(pg); }
    ~page_guard() RELEASES() { uvm_pageunlock(page_); }
    page_guard(const page_guard &) = delete;
    page_guard &operator=(const page_guard &) = delete;

private:
    vm_page *const page_;
};

/* One of the calls that need the page's lock: with_page_locked(pg, uvm_pageactivate). */
inline void with_page_locked(vm_page *pg, void (*call)(vm_page *))
{
    page_guard guard(pg);
    call(pg);
}

inline uvm_paddr_t uvm_vm_page_to_phys(const vm_page *pg)
{
    return pg->phys_addr & ~uvm_paddr_t{PAGE_MASK};
}

inline unsigned uvm_page_get_freelist(const vm_page *pg)
{
    return unsigned(pg->phys_addr) & 0x1f;
}

inline unsigned uvm_page_get_bucket(const vm_page *pg)
{
    return unsigned(pg->phys_addr) >> 5 & 0x1f;
}

inline vm_page *uvm_pagealloc(uvm_object *object, voff_t offset, vm_anon *anon, unsigned flags)
{
    return uvm_pagealloc_strat(object, offset, anon, flags, PGA_STRAT_NORMAL, 0);
}
