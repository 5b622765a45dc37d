/*
 * Sums up the counts of pages by kind; program pages are counted among those of files too, so they
 * are taken off there.
 */
#include "uvm/uvm_stat.h"
#include "kern/sched/cpu_count.h"

uvm_page_kinds uvm_count_kinds()
{
    std::int64_t exec = cpu_counts[CPU_COUNT_EXECPAGES];
    return {
        .anon = cpu_counts[CPU_COUNT_ANONUNKNOWN] + cpu_counts[CPU_COUNT_ANONCLEAN] +
                cpu_counts[CPU_COUNT_ANONDIRTY],
        .file = cpu_counts[CPU_COUNT_FILEUNKNOWN] + cpu_counts[CPU_COUNT_FILECLEAN] +
                cpu_counts[CPU_COUNT_FILEDIRTY] - exec,
        .exec = exec,
    };
}
