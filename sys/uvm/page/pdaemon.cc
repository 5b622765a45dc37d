/*
 * The page daemon's life: it sleeps until memory is short or somebody waits for some, and then
 * sweeps over the pages, has pools drained, and lets those who wait try again.
 */
#include "uvm/page/pdaemon.h"
#include "abi/errno.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/cpu/count.h"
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
#include "uvm/uvm.h"
#include <utility>

/* Pages of files that are worth waiting for: 5 MiB, or a part of what can be paged if less. */
static constexpr int FILE_PAGES = 5 * 1024 * 1024 / PAGE_SIZE;
static constexpr int FILE_SHARE = 16;

/*
 * In seconds: how long nearly nothing may have come back until somebody has to end for it. Pages of
 * files that nobody can get rid of belong to a server that is silent.
 */
static constexpr unsigned FRUITLESS_TIME = 1, FRUITLESS_TIME_OF_FILES = 10;

/* It takes one to find out which pages are not in use, and the next one to free them. */
static constexpr int SWEEPS = 3;

constinit volatile unsigned uvm_extrapages = 0;

/*
 * Between the daemon's look at who waits and its sleep nobody may begin to wait. Who waits sleeps
 * on `uvmexp.free`, the daemon on `uvm.pagedaemon`.
 */
static constinit kmutex uvmpd_lock = {};
static constinit int uvm_pagedaemon_waiters GUARDED_BY(uvmpd_lock) = 0;

/* All memory belongs to processes that must not end. */
static constinit bool nobody_can_end = false;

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
    int ticks = uvm_km_va_starved_p() ? 1 : 0;

    mutex_enter(&uvmpd_lock);
    if (uvm_pagedaemon_waiters != 0) {
        if (uvmexp.paging == 0) {
            mutex_exit(&uvmpd_lock);
            return;
        }
        ticks = hz / 4; /* the disk may be silent */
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
    return pages >= max(min((active + inactive) / FILE_SHARE, FILE_PAGES), uvmexp.freemin);
}

/* Where the last second of a shortage began. */
static constinit struct {
    int done; /* pages that had been written or freed */
    unsigned ticks;
} progress = {};

static int pages_done()
{
    return uvmexp.freed + uvmexp.pgswapout - uvmexp.paging;
}

static void note_progress()
{
    progress = {pages_done(), getticks()};
}

/*
 * Hardly anything is written or freed, even if there is swap: all is in the kernel's hands, or a
 * disk says nothing. Not all who wait can go without.
 */
static bool nothing_moves()
{
    if (pages_done() - progress.done >= uvmexp.freemin)
        note_progress();
    const unsigned limit = many_file_pages() ? FRUITLESS_TIME_OF_FILES : FRUITLESS_TIME;
    return getticks() - progress.ticks > limit * hz;
}

/*
 * Whether there is no use in waiting for them: the last time they were drained hardly anything
 * came. It may also take too long, since who holds a pool's lock may wait for memory. To be asked
 * in each pass.
 */
static bool pools_are_empty()
{
    constexpr unsigned LONGEST = 20;
    static constinit unsigned last = 0, drains = 0, ended = 0;

    const unsigned now = getticks();
    if (now - std::exchange(last, now) > unsigned(hz))
        ended = now;
    if (std::exchange(drains, uvmpd_pool_drains.count) == uvmpd_pool_drains.count)
        return now - ended > LONGEST;
    ended = now;
    return uvmpd_pool_drains.pages < uvmexp.freemin;
}

/* Who begins to wait just now is seen the next time. */
static void let_waiters_try(bool needsfree)
{
    static constinit int fruitless = 0;

    /* Where hardly anything can be had back, a few pages would be gone at once. */
    const int enough = uvm_reclaimable() ? uvmexp.resv_kernel : uvmexp.freemin;
    if (uvm_availmem(false) > enough) {
        fruitless = 0;
        nobody_can_end = false;
        note_progress();
        /*
         * Who waits though there is memory needs something of others: certain pages, or what they
         * are just adding to a pool. If all he did were to try again, they would never run.
         */
        if (!needsfree && read_unlocked(uvm_pagedaemon_waiters) != 0)
            kpause("pgdaemon", false, 1, nullptr);
    } else if (uvmexp.paging > 0 && uvm_reclaimable() && !nothing_moves()) {
        return; /* uvm_pageout_done() does it */
    } else if (uvmexp.paging == 0 && ++fruitless < SWEEPS) {
        return;
    } else {
        uvmpd_drain_pools(true);
        if (pools_are_empty() && read_unlocked(uvm_pagedaemon_waiters) != 0 &&
            (!uvm_reclaimable() || nothing_moves()))
            nobody_can_end = !uvm_choose_victim();
        /*
         * Nothing is to be found. Whoever waits would fail at once and be back, and those who run
         * at lower priorities, and may have memory to give back, would never come to it: they get
         * a whole tick at least.
         */
        kpause("pgdaemon", false, 2, nullptr);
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
        const unsigned start = getticks();
        await_work();
        if (getticks() - start > unsigned(hz / 2))
            note_progress(); /* nobody has waited: a new shortage begins, if any */
        if (npages != uvmexp.npages || uvm_extrapages != 0) {
            npages = uvmexp.npages;
            uvmpd_tune();
        }
        uvmpdpol_tune();

        const auto is_short = [] {
            return uvm_availmem(false) + uvmexp.paging < uvmexp.free_target;
        };
        if (is_short() || uvm_km_va_starved_p())
            uvmpd_empty_pools();
        const bool needsfree = is_short();
        if (needsfree || uvmpdpol_needsscan_p())
            uvmpd_scan();
        if (needsfree || uvm_km_va_starved_p())
            uvmpd_drain_pools(false);
        let_waiters_try(needsfree);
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
    uvmexp_add(&uvmexp.paging, npages);
}

void uvm_pageout_done(int npages)
{
    KASSERT(uvmexp.paging >= npages);
    if (npages == 0)
        return;
    uvmexp_add(&uvmexp.paging, -npages);

    mutex_spin_guard guard(uvmpd_lock);
    if (uvm_availmem(false) > uvmexp.resv_kernel)
        wake_waiters();
    else
        wakeup(&uvm.pagedaemon);
}

bool uvm_reclaimable()
{
    int active, inactive;

    uvmpdpol_estimatepageable(&active, &inactive);
    return many_file_pages() || (!uvm_swapisfull() && active + inactive > uvmexp.npages / 8);
}

int uvm_await_page(const char *wmesg)
{
    if (!is_killed(curlwp))
        uvm_wait(wmesg);
    const bool hopeless = nobody_can_end && uvm_availmem(false) <= uvmexp.resv_kernel;
    return hopeless || is_killed(curlwp) ? ENOMEM : 0;
}

void uvm_wait_for_turn(const char *wmesg)
{
    constexpr unsigned LONGEST = 10; /* in ticks */
    static constinit unsigned last_turn = 0;

    uvm_find_greediest();
    if (!uvm_holds_most())
        return;
    /* Where nothing can be had back, only those go first who wait already, for somebody's end. */
    while (uvm_availmem(false) < uvmexp.free_target && getticks() - last_turn < LONGEST &&
           (uvm_reclaimable() || read_unlocked(uvm_pagedaemon_waiters) != 0) && !is_killed(curlwp))
        uvm_wait(wmesg);
    last_turn = getticks();
}
