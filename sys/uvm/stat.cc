/* What memory is used for, copied from the counters for programs and for the debugger. */
#include "uvm/stat.h"
#include "kern/alloc/pool.h"
#include "kern/cpu/count.h"
#include "uvm/page/page.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/uvm.h"

/* Counted for each CPU, and reported in both records. */
struct counted {
    // Pointers to members let one loop serve a whole table. The same count goes to an int in
    // `uvmexp` and to a 64-bit field in the larger record, so a name listed with COUNTED must
    // exist in both.
    int uvmexp::*word;
    std::int64_t uvmexp_sysctl::*field;
    unsigned counter;
};

/* clang-format off */
#define COUNTED(name, counter) {&uvmexp::name, &uvmexp_sysctl::name, CPU_COUNT_##counter}
// KEPT(npages) gives {&uvmexp::npages, &uvmexp_sysctl::npages}. It has no counter, because the
// word in `uvmexp` is itself the source.
#define KEPT(name) {&uvmexp::name, &uvmexp_sysctl::name}
/* clang-format on */

static constinit const counted counted_words[] = {
    COUNTED(faults, FAULTS),
    COUNTED(traps, TRAPS),
    COUNTED(intrs, INTRS),
    COUNTED(ctxswitch, CTXSWITCH),
    COUNTED(softints, SOFTINTS),
    COUNTED(syscalls, SYSCALLS),
    COUNTED(pageins, PAGEINS),
    COUNTED(forks, FORKS),
    COUNTED(forks_ppwait, FORKS_PPWAIT),
    COUNTED(forks_sharevm, FORKS_SHAREVM),
    COUNTED(colorhit, COLORHIT),
    COUNTED(colormiss, COLORMISS),
    COUNTED(cpuhit, CPUHIT),
    COUNTED(cpumiss, CPUMISS),
    COUNTED(noram, NORAM),
    COUNTED(noanon, NOANON),
    COUNTED(pgwait, PGWAIT),
    COUNTED(pgrele, PGRELE),
    COUNTED(relocks, RELOCKS),
    COUNTED(relocks_ok, RELOCKS_OK),
    COUNTED(anget, ANGET),
    COUNTED(anget_retry, ANGET_RETRY),
    COUNTED(amapcopy, AMAPCOPY),
    COUNTED(neighbor_anon, NEIGHBOR_ANON),
    COUNTED(neighbor_obj, NEIGHBOR_OBJ),
    COUNTED(get_locked, GET_LOCKED),
    COUNTED(get_unlocked, GET_UNLOCKED),
    COUNTED(case_anon, CASE_ANON),
    COUNTED(case_anoncow, CASE_ANONCOW),
    COUNTED(case_obj, CASE_OBJ),
    COUNTED(case_prcopy, CASE_PRCOPY),
    COUNTED(case_przero, CASE_PRZERO),
};

/* Counted for each CPU, and only in the larger record. */
static constinit const struct {
    // These have no word in `uvmexp`, so uvm_update_uvmexp passes them by.
    std::int64_t uvmexp_sysctl::*field;
    unsigned counter;
} counted_fields[] = {
    {&uvmexp_sysctl::countsyncall, CPU_COUNT_SYNCALL},
    {&uvmexp_sysctl::anonunknown, CPU_COUNT_ANONUNKNOWN},
    {&uvmexp_sysctl::anonclean, CPU_COUNT_ANONCLEAN},
    {&uvmexp_sysctl::anondirty, CPU_COUNT_ANONDIRTY},
    {&uvmexp_sysctl::fileunknown, CPU_COUNT_FILEUNKNOWN},
    {&uvmexp_sysctl::fileclean, CPU_COUNT_FILECLEAN},
    {&uvmexp_sysctl::filedirty, CPU_COUNT_FILEDIRTY},
    {&uvmexp_sysctl::upgrade_ok, CPU_COUNT_UPGRADE_OK},
    {&uvmexp_sysctl::upgrade_fail, CPU_COUNT_UPGRADE_FAIL},
};

/* Kept in `uvmexp` itself, and copied to the larger record. */
static constinit const struct {
    // Here the word is read, whereas the word of a `counted` row is written. A name must not stand
    // in both tables, or the later loop would overwrite what the earlier one stored.
    int uvmexp::*word;
    std::int64_t uvmexp_sysctl::*field;
} kept_words[] = {
    KEPT(pagesize),  KEPT(pagemask),  KEPT(pageshift),   KEPT(npages),     KEPT(paging),
    KEPT(wired),     KEPT(resv_pg),   KEPT(resv_kernel), KEPT(freemin),    KEPT(free_target),
    KEPT(wired_max), KEPT(nswapdev),  KEPT(swpages),     KEPT(swpginuse),  KEPT(swpgonly),
    KEPT(nswget),    KEPT(pgswapout), KEPT(woke),        KEPT(revs),       KEPT(freed),
    KEPT(scans),     KEPT(anscans),   KEPT(obscans),     KEPT(reactivate), KEPT(busy),
    KEPT(pageouts),  KEPT(pending),   KEPT(deactivate),  KEPT(ncolors),    KEPT(bootpages),
};

// Nothing is summed up here: whoever needs fresh figures has to see to the counters first. The
// result is a copy, so the callers can narrow or print it as they like.
uvm_page_kinds uvm_count_kinds()
{
    // The file counters include program text, which is therefore taken off. With 100 unknown, 400
    // clean, 20 dirty and 120 exec pages, file is 400 and exec 120, together the 520 counted.
    // Reading the counter once keeps the two figures in step.
    std::int64_t exec = cpu_counts[CPU_COUNT_EXECPAGES];
    return {
        .anon = cpu_counts[CPU_COUNT_ANONUNKNOWN] + cpu_counts[CPU_COUNT_ANONCLEAN] +
                cpu_counts[CPU_COUNT_ANONDIRTY],
        .file = cpu_counts[CPU_COUNT_FILEUNKNOWN] + cpu_counts[CPU_COUNT_FILECLEAN] +
                cpu_counts[CPU_COUNT_FILEDIRTY] - exec,
        .exec = exec,
    };
}

// The words of `uvmexp` are ints, so a counter that has outgrown them keeps its low 32 bits:
// 4294967301 is stored as 5. Readers who need the full count use the larger record.
void uvm_update_uvmexp()
{
    uvmexp.free = uvm_availmem(true);
    for (const counted &each : counted_words)
        uvmexp.*each.word = int(cpu_counts[each.counter]);
    uvm_page_kinds kinds = uvm_count_kinds();
    uvmexp.anonpages = int(kinds.anon);
    uvmexp.filepages = int(kinds.file);
    uvmexp.execpages = int(kinds.exec);
}

// The record is cleared first, so a field that is set neither by a table nor by name reads as 0.
// The counters go in with their full 64 bits, straight from cpu_counts, and do not depend on an
// earlier uvm_update_uvmexp.
void uvm_fill_uvmexp_sysctl(uvmexp_sysctl *u)
{
    // The estimate is delivered through int pointers, and the record's fields are wider, so it has
    // to go through locals.
    int active, inactive;

    *u = {};
    u->free = uvm_availmem(true);
    uvmpdpol_estimatepageable(&active, &inactive);
    u->active = active;
    u->inactive = inactive;
    for (const auto &each : kept_words)
        u->*each.field = uvmexp.*each.word;
    for (const counted &each : counted_words)
        u->*each.field = cpu_counts[each.counter];
    for (const auto &each : counted_fields)
        u->*each.field = cpu_counts[each.counter];
    uvm_page_kinds kinds = uvm_count_kinds();
    u->anonpages = kinds.anon;
    u->filepages = kinds.file;
    u->execpages = kinds.exec;
    u->poolpages = pool_totalpages();
}

// The counters are read from cpu_counts and not from `uvmexp`, whose copies are as old as the last
// uvm_update_uvmexp. Nothing is written to `uvmexp`, so looking at it from the debugger leaves it
// as it was.
void uvmexp_print(void (*print)(const char *, ...)) SYSTEM_STANDS_STILL
{
    const int free = uvm_availmem(false);
    const uvm_page_kinds kinds = uvm_count_kinds();
    // Counters are 64 bits wide and need %lld; the words of `uvmexp` are ints and need %d. A
    // figure that moves from one source to the other needs its format changed too, since the
    // arguments are variadic.
    const std::int64_t *count = cpu_counts;
    int active, inactive;

    uvmpdpol_estimatepageable(&active, &inactive);
    print("Current UVM status:\n");
    print("  pagesize=%d (0x%x), pagemask=0x%x, pageshift=%d, ncolors=%d\n", uvmexp.pagesize,
          uvmexp.pagesize, uvmexp.pagemask, uvmexp.pageshift, uvmexp.ncolors);
    print("  %d VM pages: %d active, %d inactive, %d wired, %d free\n", uvmexp.npages, active,
          inactive, uvmexp.wired, free);
    print("  pages  %lld anon, %lld file, %lld exec\n", kinds.anon, kinds.file, kinds.exec);
    print("  freemin=%d, free-target=%d, wired-max=%d\n", uvmexp.freemin, uvmexp.free_target,
          uvmexp.wired_max);
    print("  resv-pg=%d, resv-kernel=%d\n", uvmexp.resv_pg, uvmexp.resv_kernel);
    // With the system standing still, a lock that somebody holds would not be released, hence the
    // variant of the pool total for callers that do not need it taken.
    print("  bootpages=%d, poolpages=%d\n", uvmexp.bootpages, int(pool_totalpages_locked()));

    print("  faults=%lld, traps=%lld, intrs=%lld, ctxswitch=%lld\n", count[CPU_COUNT_FAULTS],
          count[CPU_COUNT_TRAPS], count[CPU_COUNT_INTRS], count[CPU_COUNT_CTXSWITCH]);
    print("   softint=%lld, syscalls=%lld\n", count[CPU_COUNT_SOFTINTS], count[CPU_COUNT_SYSCALLS]);

    print("  fault counts:\n");
    print("    noram=%lld, noanon=%lld, pgwait=%lld, pgrele=%lld\n", count[CPU_COUNT_NORAM],
          count[CPU_COUNT_NOANON], count[CPU_COUNT_PGWAIT], count[CPU_COUNT_PGRELE]);
    // The two pairs are nested in opposite ways. 90(100) relocks means that 90 out of 100
    // succeeded, while 500(3) anget means 500 calls and 3 retries.
    print("    ok relocks(total)=%lld(%lld), anget(retrys)=%lld(%lld), amapcopy=%lld\n",
          count[CPU_COUNT_RELOCKS_OK], count[CPU_COUNT_RELOCKS], count[CPU_COUNT_ANGET],
          count[CPU_COUNT_ANGET_RETRY], count[CPU_COUNT_AMAPCOPY]);
    print("    neighbor anon/obj pg=%lld/%lld, gets(lock/unlock)=%lld/%lld\n",
          count[CPU_COUNT_NEIGHBOR_ANON], count[CPU_COUNT_NEIGHBOR_OBJ],
          count[CPU_COUNT_GET_LOCKED], count[CPU_COUNT_GET_UNLOCKED]);
    print("    cases: anon=%lld, anoncow=%lld, obj=%lld, prcopy=%lld, przero=%lld\n",
          count[CPU_COUNT_CASE_ANON], count[CPU_COUNT_CASE_ANONCOW], count[CPU_COUNT_CASE_OBJ],
          count[CPU_COUNT_CASE_PRCOPY], count[CPU_COUNT_CASE_PRZERO]);

    print("  daemon and swap counts:\n");
    print("    woke=%d, revs=%d, scans=%d, obscans=%d, anscans=%d\n", uvmexp.woke, uvmexp.revs,
          uvmexp.scans, uvmexp.obscans, uvmexp.anscans);
    print("    busy=%d, freed=%d, reactivate=%d, deactivate=%d\n", uvmexp.busy, uvmexp.freed,
          uvmexp.reactivate, uvmexp.deactivate);
    print("    pageouts=%d, pending=%d, nswget=%d\n", uvmexp.pageouts, uvmexp.pending,
          uvmexp.nswget);
    // The available pages can be fewer than swpages below: a device that is being emptied still
    // counts in swpages until it is gone.
    print("    nswapdev=%d, swpgavail=%d\n", uvmexp.nswapdev, uvmexp.swpgavail);
    print("    swpages=%d, swpginuse=%d, swpgonly=%d, paging=%d\n", uvmexp.swpages,
          uvmexp.swpginuse, uvmexp.swpgonly, uvmexp.paging);
}
