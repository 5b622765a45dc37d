/*
 * The entropy pool: the one place that decides when numbers cannot be guessed any more.
 *
 * Samples go into a pool of the CPU that they come to, which needs no lock, also from interrupts.
 * When enough has gathered there it moves on into the global pool, from which all keys are drawn.
 * The pool is full with 256 bits that sources answer for, and serves as well as it can after 512
 * samples whose entropy nobody knows.
 *
 * Each time the pool has got something new its epoch moves on: generators that have been seeded in
 * another epoch seed themselves again.
 */
#pragma once

#include "abi/types.h"

inline constexpr std::size_t ENTROPY_BATCH = 32; /* bytes between pools at a time */

/* entropy_extract() */
enum : int {
    ENTROPY_EXTRACT_WAIT = 1,   /* until the pool is full, or good enough */
    ENTROPY_EXTRACT_INTR = 2,   /* or until a signal comes */
    ENTROPY_EXTRACT_NOFILL = 4, /* on an error: leave the buffer alone */
};

extern "C" {
void rnd_init();         /* before there are threads */
void rnd_init_softint(); /* when they can be made */

/* EWOULDBLOCK, EINTR, ERESTART: the bytes come from a pool that is not full. */
int entropy_extract(void *, std::size_t length, int flags);
std::uint32_t entropy_epoch(); /* never 0 */
bool entropy_ready();          /* full */
void entropy_consolidate();    /* everything into the global pool, and wait for it */

/* A record that the last run has left, as it was stored; it is erased. Only while cold. */
void rnd_seed(void *, std::size_t length);
}
