/*
 * Event counters: a count of interrupts, traps or anything else, kept by whoever owns the
 * record and listed by name for user programs. Owners increment `ev_count` themselves.
 */
#pragma once

#include "lib/libkern/list.h"
#include <cstdint>
#include <span>

enum evcnt_type : std::uint8_t {
    EVCNT_TYPE_MISC = 0,
    EVCNT_TYPE_INTR = 1,
    EVCNT_TYPE_TRAP = 2,
};

struct evcnt {
    std::uint64_t ev_count;
    tailq_link<evcnt> ev_list;
    std::uint8_t ev_type;
    std::uint8_t ev_grplen; /* without the terminating NUL */
    std::uint8_t ev_namelen;
    std::uint8_t ev_spare;
    evcnt *ev_parent;
    const char *ev_group;
    const char *ev_name;
};

extern tailq<evcnt, &evcnt::ev_list> allevents;

/* Those that need not be attached; see kern/start/event_counters.cc. */
extern const std::span<const std::span<evcnt>> static_evcnts;

extern "C" {
void evcnt_init();
void evcnt_attach_static(evcnt *); /* all is filled in but the lengths */
void evcnt_detach(evcnt *);
void evcnt_attach_dynamic(evcnt *, int type, evcnt *parent, const char *group, const char *name);
void evcnt_attach_dynamic_nozero(evcnt *, int type, evcnt *parent, const char *group,
                                 const char *name);
}
