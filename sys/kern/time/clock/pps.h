/*
 * Time stamps of pulses. A driver whose hardware sees an edge once a second calls pps_capture() at
 * once and pps_event() when it knows which edge it was. It embeds the state and sets `ppscap`.
 */
#pragma once

#include "abi/timepps.h"
#include "kern/time/clock/timecounter.h"

struct timecounter;
struct timehands;

struct pps_state {
    const timehands *capth; /* what time was read from */
    unsigned capgen;        /* the generation of those; 0: they changed meanwhile */
    std::uint64_t capcount;
    pps_params_t ppsparam;
    pps_info_t ppsinfo;
    int kcmode;
    int ppscap;
    const timecounter *ppstc;  /* of the event before: counts of another one mean nothing */
    std::uint64_t ppscount[3]; /* of the last edge of each kind, and when the counter changed */
};

/* Where the time of an event comes from, and what is known of it. */
enum : int {
    PPS_REFEVNT_CAPTURE = 0x1,
    PPS_REFEVNT_CURRENT = 0x2,
    PPS_REFEVNT_CAPCUR = 0x4, /* half way between the two */
    PPS_REFEVNT_PPS = 0x10,   /* a second begins with it */
    PPS_REFEVNT_SOURCE = 0xf,
};

extern "C" {
void pps_init(pps_state *) REQUIRES(timecounter_lock);
void pps_capture(pps_state *) REQUIRES(timecounter_lock);
/* PPS_CAPTUREASSERT or PPS_CAPTURECLEAR. */
void pps_event(pps_state *, int event) REQUIRES(timecounter_lock);
void pps_ref_event(pps_state *, int event, const bintime *reference, int mode)
    REQUIRES(timecounter_lock);
/* EPASSTHROUGH, EINVAL. */
int pps_ioctl(unsigned long command, void *data, pps_state *) REQUIRES(timecounter_lock);
}
