/*
 * The page daemon's life: it sleeps until memory is short or somebody waits for some, and then
 * sweeps over the pages, has pools drained, and lets those who wait try again.
 */
#include "uvm/page/pdaemon.h"
#include "abi/errno.h"
#include "kern/alloc/pool.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/cpu/count.h"
#include "kern/process/proc.h"
#include "kern/sched/switch.h"
#include "kern/signal/in_sleep.h"
#include "kern/time/clock/ticks.h"
#include "lib/libkern/minmax.h"
#include "machine/atomic.h"
#include "uvm/map/km.h"
#include "uvm/page/page.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/page/victim.h"
#include "uvm/pager/swap.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

/* Pages of files that are worth waiting for: 5 MiB, or a part of what can be paged if less. */
static constexpr int FILE_PAGES = 5 * 1024 * 1024 / PAGE_SIZE;
static constexpr int FILE_SHARE = 16;

/* In seconds: how long a program waits for others to end, and the daemon for anything to come. */
static constexpr int PATIENCE = 5, FRUITLESS_TIME = 1;

/* Pages of files that nobody can get rid of for so long belong to a server that is silent. */
static constexpr int LONGEST_FRUITLESS_TIME = 10;

/* It takes one to find out which pages are not in use, and the next one to free them. */
static constexpr int SWEEPS = 3;

constinit volatile unsigned uvm_extrapages = 0;

/*
 * Between the daemon's look at who waits and its sleep nobody may begin to wait. Who waits sleeps
 * on `uvmexp.free`, the daemon on `uvm.pagedaemon`.
 */
static constinit kmutex uvmpd_lock = {};
static constinit int uvm_pagedaemon_waiters GUARDED_BY(uvmpd_lock) = 0;

static void add_to(int *counter, int delta)
{
    atomic_add_int(reinterpret_cast<volatile unsigned *>(counter), delta);
}

static void uvmpd_tune()
{
    const int share = min(max(uvmexp.npages / 200, 16), 128) * ncpu;

    uvmexp.freemin = max(share, uvmexp.resv_kernel + 1);
    uvmexp.free_target =
        max(4 * uvmexp.freemin / 3, uvmexp.freemin + 1) + int(atomic_swap_uint(&uvm_extrapages, 0));
    uvmexp.wired_max = uvmexp.npages / 3;
}

static void wake_waiters() REQUIRES(uvmpd_lock)
{
    if (uvm_pagedaemon_waiters == 0)
        return;
    uvm_pagedaemon_waiters = 0;
    wakeup(&uvmexp.free);
}

static void await_work()
{
    /* Only others can give kernel addresses back, so they get a moment to do it. */
    const int ticks = uvm_km_va_starved_p() ? 1 : 0;

    mutex_enter(&uvmpd_lock);
    if (uvm_pagedaemon_waiters != 0 && uvmexp.paging == 0) {
        mutex_exit(&uvmpd_lock);
        return;
    }
    mtsleep_unlock(&uvm.pagedaemon, PVM, "pgdaemon", ticks, &uvmpd_lock);
    uvmexp.woke++;
}

static bool many_file_pages()
{
    int active, inactive;

    uvmpdpol_estimatepageable(&active, &inactive);
    cpu_count_sync(false);
    const std::int64_t pages = cpu_counts[CPU_COUNT_FILEUNKNOWN] + cpu_counts[CPU_COUNT_FILECLEAN] +
                               cpu_counts[CPU_COUNT_FILEDIRTY] - uvmexp.wired;
    return pages > 0 && pages >= min((active + inactive) / FILE_SHARE, FILE_PAGES);
}

/*
 * Nothing has been written or freed for a while, even if there is swap: all is in the kernel's
 * hands. Not all who wait there can go without.
 */
static bool nothing_moves(bool just_begun)
{
    static constinit int moved = 0;
    static constinit unsigned since = 0;

    if (const int now = uvmexp.freed + uvmexp.pgswapout; now != moved || just_begun) {
        moved = now;
        since = getticks();
    }
    const unsigned limit = many_file_pages() ? LONGEST_FRUITLESS_TIME : FRUITLESS_TIME;
    return getticks() - since > limit * hz;
}

/* `busy`: ticks that the sweep has taken. Who begins to wait just now is seen the next time. */
static void let_waiters_try(bool needsfree, int busy)
{
    static constinit int fruitless = 0;

    if (uvm_availmem(false) > uvmexp.resv_kernel) {
        fruitless = 0;
        /* Who waits though there is memory needs certain pages, which others have to give back. */
        if (!needsfree && read_unlocked(uvm_pagedaemon_waiters) != 0)
            kpause("pgdaemon", false, 1, nullptr);
    } else if (uvmexp.paging > 0) {
        return; /* uvm_pageout_done() does it */
    } else if (++fruitless < SWEEPS) {
        return;
    } else {
        uvmpd_drain_pools(true);
        if (nothing_moves(fruitless == SWEEPS) && read_unlocked(uvm_pagedaemon_waiters) != 0)
            uvm_choose_victim();
        /*
         * Nothing is to be found. Whoever waits would fail at once and be back, and those who run
         * at lower priorities, and may have memory to give back, would never come to it: they get
         * as much time as the sweep, and a whole tick at least.
         */
        kpause("pgdaemon", false, busy + 2, nullptr);
    }
    mutex_spin_guard guard(uvmpd_lock);
    wake_waiters();
}

void uvm_pageout(void *)
{
    int npages = uvmexp.npages;

    mutex_init(&uvmpd_lock, MUTEX_DEFAULT, IPL_VM);
    uvmpd_start_pool_drain();
    uvm.pagedaemon_lwp = curlwp;
    uvmpd_tune();

    for (;;) {
        await_work();
        if (npages != uvmexp.npages || uvm_extrapages != 0) {
            npages = uvmexp.npages;
            uvmpd_tune();
        }
        uvmpdpol_tune();

        const unsigned began = getticks();
        const bool needsfree = uvm_availmem(false) + uvmexp.paging < uvmexp.free_target;
        if (needsfree || uvmpdpol_needsscan_p())
            uvmpd_scan();
        if (needsfree || uvm_km_va_starved_p())
            uvmpd_drain_pools(false);
        let_waiters_try(needsfree, int(getticks() - began));
    }
}

void uvm_wait(const char *wmesg)
{
    int ticks = 0;

    if (!uvm.pagedaemon_lwp)
        panic("out of memory before the pagedaemon thread exists");
    mutex_enter(&uvmpd_lock);
    if (curlwp == uvm.pagedaemon_lwp && uvmexp.paging == 0) {
        /* Nobody would ever wake it. */
        printf("pagedaemon: deadlock detected!\n");
        ticks = hz / 8;
    }
    uvm_pagedaemon_waiters++;
    wakeup(&uvm.pagedaemon);
    mtsleep_unlock(&uvmexp.free, PVM, wmesg, ticks, &uvmpd_lock);
}

void uvm_kick_pdaemon()
{
    if (!uvm.pagedaemon_lwp)
        return;
    const int coming = uvm_availmem(false) + uvmexp.paging;
    if (coming >= uvmexp.freemin && (coming >= uvmexp.free_target || !uvmpdpol_needsscan_p()) &&
        !uvm_km_va_starved_p())
        return;
    mutex_spin_guard guard(uvmpd_lock);
    wakeup(&uvm.pagedaemon);
}

void uvm_pageout_start(int npages)
{
    add_to(&uvmexp.paging, npages);
}

void uvm_pageout_done(int npages)
{
    KASSERT(uvmexp.paging >= npages);
    if (npages == 0)
        return;
    add_to(&uvmexp.paging, -npages);

    mutex_spin_guard guard(uvmpd_lock);
    if (uvm_availmem(false) > uvmexp.resv_kernel)
        wake_waiters();
    else
        wakeup(&uvm.pagedaemon);
}

bool uvm_reclaimable()
{
    return !uvm_swapisfull() || many_file_pages();
}

/* Nothing can be had back, so some program has to end. ENOMEM: the current one. */
static int outlast_others()
{
    for (int ticks = PATIENCE * hz; ticks > 0; ticks--) {
        if (is_killed(curlwp) || uvm_choose_victim() == victim::current)
            return ENOMEM;
        kpause("nomemory", false, 1, nullptr);
        /* Much of what others had may still be in pools. */
        if (uvm_availmem(false) > uvmexp.resv_kernel || pool_drain_all())
            return 0;
    }
    return uvm_choose_victim() == victim::another ? 0 : ENOMEM;
}

int uvm_await_page(const char *wmesg)
{
    if (uvm_reclaimable()) {
        uvm_wait(wmesg);
        return 0;
    }
    return pool_drain_all() ? 0 : outlast_others();
}
