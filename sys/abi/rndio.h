/* Requests to the random devices: what the entropy pool and its sources say of themselves. */
#pragma once

#include "abi/types.h"

enum : std::uint32_t {
    RNDIOC_ENTCOUNT = 0x40045265,  /* 32 bits: those that have arrived */
    RNDIOC_SRCSTATS = 0xc1205266,  /* rnd_stats<rnd_user_source> */
    RNDIOC_SRCBYNAME = 0xc02c5267, /* rnd_stats_by_name<rnd_user_source> */
    RNDIOC_SETFLAGS = 0x801c5268,  /* rnd_user_ctl */
    RNDIOC_ADDDATA = 0x82085269,   /* rnd_user_add */
    RNDIOC_POOLSTATS = 0x4020526a, /* rnd_user_pool_stats */
    RNDIOC_ESTSTATS = 0xc1c0526b,  /* the first two for rnd_user_source_est */
    RNDIOC_ESTBYNAME = 0xc03c526c,
};

struct rnd_user_source {
    char name[16];
    std::uint32_t total; /* bits of entropy */
    std::uint32_t type;
    std::uint32_t flags;
};

struct rnd_user_source_est {
    rnd_user_source source;
    std::uint32_t time_samples;
    std::uint32_t time_total;
    std::uint32_t value_samples;
    std::uint32_t value_total;
};

/* Sources from number `start` on, the newest first. */
template <class Record>
struct rnd_stats {
    std::uint32_t start;
    std::uint32_t count;
    Record source[10];
};

template <class Record>
struct rnd_stats_by_name {
    char name[16];
    Record source;
};

struct rnd_user_ctl {
    char name[16]; /* empty, and the type 0xff: all */
    std::uint32_t type;
    std::uint32_t flags;
    std::uint32_t mask;
};

struct rnd_user_add {
    std::uint32_t len;
    std::uint32_t entropy; /* in bits, as the caller believes */
    std::uint8_t data[512];
};

struct rnd_user_pool_stats {
    std::uint32_t poolsize; /* in words */
    std::uint32_t threshold;
    std::uint32_t maxentropy;
    std::uint32_t added;
    std::uint32_t curentropy;
    std::uint32_t removed;
    std::uint32_t discarded;
    std::uint32_t generated;
};

static_assert(sizeof(rnd_stats<rnd_user_source>) == 288 &&
              sizeof(rnd_stats<rnd_user_source_est>) == 448);
static_assert(sizeof(rnd_stats_by_name<rnd_user_source>) == 44 &&
              sizeof(rnd_stats_by_name<rnd_user_source_est>) == 60);
static_assert(sizeof(rnd_user_ctl) == 28 && sizeof(rnd_user_add) == 520 &&
              sizeof(rnd_user_pool_stats) == 32);
