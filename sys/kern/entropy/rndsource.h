/*
 * Where the entropy pool gets its samples. A driver that sees events nobody can foretell
 * embeds a source in its record, attaches it once, and reports each event.
 */
#pragma once

#include "lib/libkern/list.h"
#include <cstddef>
#include <cstdint>

struct percpu;

enum : std::uint32_t {
    RND_TYPE_UNKNOWN = 0,
    RND_TYPE_DISK = 1,
    RND_TYPE_NETWORK = 2,
    RND_TYPE_SKEW = 6, /* one clock measured with another */

    RND_FLAG_ESTIMATE_OFF = 0x100, /* samples are worth nothing */
    RND_FLAG_COLLECT_OFF = 0x200,
    RND_FLAG_HASCB = 0x800,       /* can be asked for samples */
    RND_FLAG_TAKE_TIME = 0x1000,  /* when an event came tells something */
    RND_FLAG_TAKE_VALUE = 0x2000, /* what it brought does */
    RND_FLAG_COUNT_TIME = 0x4000, /* times count as entropy */
    RND_FLAG_DEFAULT = 0x7000,
};

/* The last time of a sample, and what was before it. */
struct time_estimator {
    std::uint64_t last;
    std::uint64_t last_delta;
    std::uint64_t last_delta2;
};

/* What a source has brought on one CPU. */
struct rndsource_cpu_stats {
    std::uint32_t st_bits;
    std::uint32_t st_time_samples;
    std::uint32_t st_value_samples;
    time_estimator st_delta;
};

struct rndsource {
    list_link<rndsource> link;
    char name[16];
    std::uint64_t time_samples; /* of the time when the system was cold */
    std::uint64_t value_samples;
    std::uint32_t cold_bits;
    std::uint32_t type;
    std::uint32_t flags;
    percpu *state; /* counters since then */
    void (*get)(std::size_t bytes, void *);
    void *get_arg;
};

extern "C" {
/* How to ask for samples; before the source is attached with RND_FLAG_HASCB. */
void rndsource_setcb(rndsource *, void (*get)(std::size_t bytes, void *), void *argument);
void rnd_attach_source(rndsource *, const char *name, std::uint32_t type, std::uint32_t flags);
void rnd_detach_source(rndsource *);

/* Without a source, data goes straight into the pool: not from a hardware interrupt. */
void rnd_add_data(rndsource *, const void *data, std::uint32_t length, std::uint32_t entropybits);
void rnd_add_data_sync(rndsource *, const void *, std::uint32_t length, std::uint32_t entropybits);

/* From anywhere: a sample waits until the pool has time for it. The values claim no entropy. */
void rnd_add_data_intr(rndsource *, const void *, std::uint32_t length, std::uint32_t entropybits);
void rnd_add_uint32(rndsource *, std::uint32_t value);
void _rnd_add_uint32(rndsource *, std::uint32_t value);
void _rnd_add_uint64(rndsource *, std::uint64_t value);
}
