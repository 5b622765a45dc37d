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

extern struct entropy_state entropy_global;

/* Sources are visited with `sourcelock`, which lets callbacks take `lock` themselves. */
struct entropy_state {
    kmutex lock;
    entpool pool GUARDED_BY(entropy_global.lock);
    volatile std::uint32_t bitsneeded WRITES_GUARDED_BY(entropy_global.lock) = MINENTROPYBITS;
    std::uint32_t bitspending GUARDED_BY(entropy_global.lock) = 0; /* in the pools of CPUs */
    volatile std::uint32_t samplesneeded WRITES_GUARDED_BY(entropy_global.lock) = MINSAMPLES;
    std::uint32_t samplespending GUARDED_BY(entropy_global.lock) = 0;
    /* Uptime, in seconds. */
    std::uint32_t last_consolidation WRITES_GUARDED_BY(entropy_global.lock) = 0;
    volatile std::uint32_t epoch WRITES_GUARDED_BY(entropy_global.lock) = NO_EPOCH;
    kcondvar notify_cv;
    lwp *sourcelock GUARDED_BY(entropy_global.lock) = nullptr;
    kcondvar sourcelock_cv;
    /* The newest first. */
    list<rndsource, &rndsource::link> source_list GUARDED_BY(entropy_global.lock);
    bool consolidate GUARDED_BY(entropy_global.lock) = false; /* somebody waits for it */
    bool polled GUARDED_BY(entropy_global.lock) = false;      /* somebody waits elsewhere */
    evcnt requests = {};                                      /* to all sources, for more */
    bool initialized = false;                                 /* there are pools of CPUs */
    bool seed_attached = false;
    /* A seed has been believed; only one is. */
    bool seed_claimed GUARDED_BY(entropy_global.lock) = false;
};

extern bool entropy_collection; /* samples count at all */
extern bool entropy_depletion;  /* output uses entropy up */
extern rndsource seed_rndsource;

/* While the system is cold, nobody needs the lock. */
void entropy_notify() REQUIRES(entropy_global.lock);
int entropy_request(std::size_t bytes, int flags) LETS_GO(entropy_global.lock);
int rnd_lock_sources(int flags) LETS_GO(entropy_global.lock);
void rnd_unlock_sources() REQUIRES(entropy_global.lock);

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
