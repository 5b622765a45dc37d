/* What the sources of the entropy pool share. */
#pragma once

#include "kern/base/evcnt.h"
#include "kern/entropy/pool.h"
#include "kern/entropy/rndsource.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/entpool/entpool.h"

inline constexpr std::uint32_t MINENTROPYBITS = 256;
inline constexpr std::uint32_t MINSAMPLES = 512;
inline constexpr std::uint32_t NO_EPOCH = 0xffffffff; /* until the first notification */

/*
 * Guarded by `lock`. The counts of what is missing and the epoch are also read without it. Sources
 * are visited with `sourcelock`, which lets callbacks take `lock` themselves.
 */
struct entropy_state {
    kmutex lock;
    entpool pool;
    volatile std::uint32_t bitsneeded = MINENTROPYBITS;
    std::uint32_t bitspending = 0; /* in the pools of CPUs */
    volatile std::uint32_t samplesneeded = MINSAMPLES;
    std::uint32_t samplespending = 0;
    std::uint32_t last_consolidation = 0; /* uptime, in seconds */
    volatile std::uint32_t epoch = NO_EPOCH;
    kcondvar notify_cv;
    lwp *sourcelock = nullptr;
    kcondvar sourcelock_cv;
    list<rndsource, &rndsource::link> source_list; /* the newest first */
    bool consolidate = false;                      /* somebody waits for it */
    evcnt requests = {};                           /* to all sources, for more */
    bool initialized = false;                      /* there are pools of CPUs */
    bool seed_attached = false;
    bool seed_claimed = false; /* a seed has been believed; only one is */
};

extern entropy_state entropy_global;
extern bool entropy_collection; /* samples count at all */
extern bool entropy_depletion;  /* output uses entropy up */
extern rndsource seed_rndsource;

/* With `lock`, unless the system is cold. */
void entropy_notify();
int entropy_request(std::size_t bytes, int flags);
int rnd_lock_sources(int flags);
void rnd_unlock_sources();

/* One sample. `count`: its time may tell something, whatever the bits say. */
void entropy_enter(const void *, std::size_t length, std::uint32_t bits, bool count);
bool entropy_enter_intr(const void *, std::size_t length, std::uint32_t bits, bool count);
void entropy_forget(); /* what has been counted until now */

void attach_seed_rndsource();
void rnd_count_samples(rndsource *); /* from now on for each CPU */

/* Tells those who poll the devices; null: there are none yet. With `lock`. */
extern void (*entropy_tell_readers)();

inline bool pool_is_empty()
{
    return entropy_global.bitsneeded > 0 && entropy_global.samplesneeded > 0;
}
