/* What a child costs from its fork until it is collected. */
#include "kern/base/printf.h"
#include "kern/test/processes.h"
#include "machine/cpu_counter.h"

static void measure()
{
    constexpr unsigned ROUNDS = 200;
    auto end = [](void *) { end_process(0); };

    start_process(end);
    KCHECK_EQ(wait_for(P_ALL, 0).error, 0);
    const std::uint32_t start = cpu_counter32();
    for (unsigned i = 0; i < ROUNDS; i++) {
        start_process(end);
        KCHECK_EQ(wait_for(P_ALL, 0).error, 0);
    }
    printf("fork, exit and wait: %u cycles\n",
           (cpu_counter32() - start) * CYCLES_PER_COUNT / ROUNDS);
}

KTEST(a_child_costs_little)
{
    run_process(measure);
}
