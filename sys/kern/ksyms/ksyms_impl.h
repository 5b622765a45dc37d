/* The tables of symbols, for the sources of this folder. */
#pragma once

#include "kern/ksyms/ksyms.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include <span>

struct ksyms_snapshot;
struct lwp;

extern kmutex ksyms_lock;
extern kcondvar ksyms_cv;                              /* a snapshot is complete */
extern lwp *ksyms_snapshotting GUARDED_BY(ksyms_lock); /* at work on one; no table comes or goes */
extern tailq<ksyms_symtab, &ksyms_symtab::kt_queue> ksyms_symtabs;
extern std::size_t ksyms_maxlen; /* of the names of all tables that ever were, with the NUL */
extern elf32_header ksyms_ehdr;  /* of the kernel's own file */

/* The section of the snapshot that all symbols are said to be in: it covers all addresses. */
inline constexpr std::uint16_t SHBSS = 5;

inline std::span<elf32_symbol> symbols_of(const ksyms_symtab *st)
{
    return {st->kt_syms, st->kt_symsize / sizeof(elf32_symbol)};
}

/* The tables have changed. Returns what is to be released without the lock; or null. */
ksyms_snapshot *ksyms_snapshot_outdated() REQUIRES(ksyms_lock);
