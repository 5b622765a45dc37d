/* Scheduling parameters, as programs give and get them. */
#pragma once

#include <cstdint>

struct sched_param {
    std::int32_t sched_priority;
};
