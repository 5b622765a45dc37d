/*
 * The CPUs' clock frequencies. A driver that can change them registers what there is to choose
 * from; everybody else asks and sets here. Without a driver there is nothing to choose: questions
 * answer 0 or ENODEV, and changes do nothing.
 */
#pragma once

#include "kern/cpu/xcall.h"
#include <cstdint>

struct cpu_info;

inline constexpr unsigned CPUFREQ_STATE_MAX = 32;
inline constexpr unsigned CPUFREQ_NAME_MAX = 16;

struct cpufreq_state {
    std::uint32_t cfs_freq;    /* MHz */
    std::uint32_t cfs_power;   /* mW */
    std::uint32_t cfs_latency; /* µs that a change to it takes, measured */
    std::uint32_t cfs_index;
    std::uint32_t cfs_reserved[5];
};

struct cpufreq {
    char cf_name[CPUFREQ_NAME_MAX];
    std::uint32_t cf_state_count;
    std::uint32_t cf_reserved[8];
    bool cf_mp;
    bool cf_init;    /* a driver is registered */
    void *cf_cookie; /* the driver's argument */
    /* Called on the CPU whose frequency, a std::uint32_t, is to be told or set. */
    xcfunc_t cf_get_freq;
    xcfunc_t cf_set_freq;
    std::uint32_t cf_state_saved;              /* while the system is suspended */
    cpufreq_state cf_state[CPUFREQ_STATE_MAX]; /* the fastest first */
};

extern "C" {
void cpufreq_init();

/* EBUSY during start-up, EALREADY, EINVAL without a usable state, EMSGSIZE. */
int cpufreq_register(const cpufreq *);
void cpufreq_deregister();

std::uint32_t cpufreq_get(cpu_info *);
void cpufreq_set(cpu_info *, std::uint32_t frequency);
void cpufreq_set_all(std::uint32_t frequency);

/* To the lowest frequency, and back. */
void cpufreq_suspend(cpu_info *);
void cpufreq_resume(cpu_info *);

int cpufreq_get_backend(cpufreq *);
int cpufreq_get_state(std::uint32_t frequency, cpufreq_state *); /* or one next to it */
int cpufreq_get_state_index(std::uint32_t index, cpufreq_state *);
}
