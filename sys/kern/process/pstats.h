/* What a process has used, and since when it runs. */
#pragma once

#include "abi/resource.h"

struct pstats {
    rusage p_ru;
    rusage p_cru; /* of its children that were collected */
    /* From here to the next mark copied by fork. */
    itimerval p_timer[3];
    struct {
        vaddr_t pr_base; /* buffer of counters */
        std::uint32_t pr_size;
        std::uint32_t pr_off;
        std::uint32_t pr_scale;
        vaddr_t pr_addr; /* a sample that waits for the return to user mode */
        std::uint32_t pr_ticks;
    } p_prof;

    timeval p_start;
};

/* Add up times and counts; of the largest sizes the larger one. */
void ruadd(rusage *to, const rusage *more);
