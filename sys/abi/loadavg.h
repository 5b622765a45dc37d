/* vm.loadavg: runnable threads, averaged over 1, 5 and 15 minutes. */
#pragma once

#include <cstdint>

struct loadavg {
    std::uint32_t ldavg[3];
    std::int32_t fscale; /* what stands for 1 */
};
