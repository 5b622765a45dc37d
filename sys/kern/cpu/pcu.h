/*
 * Per-CPU units: parts of the processor whose registers are expensive to save and used by few
 * threads, like a floating-point unit.
 *
 * A unit belongs to the thread that used it last, also while others run, and is switched off
 * for everybody else. Their first use of it traps into pcu_load(), which saves the owner's
 * registers and loads the new one's. A thread's bit in `l_pcu_valid` says that it has ever used
 * the unit, `l_pcu_cpu` that its registers are in the unit and not in memory.
 */
#pragma once

#include "kern/thread/lwp.h"

inline constexpr unsigned PCU_UNIT_COUNT = 2;

/* For pcu_state_load(). */
enum : unsigned {
    PCU_VALID = 0x1,    /* the thread has saved registers; otherwise the unit starts afresh */
    PCU_REENABLE = 0x2, /* the registers are still in the unit, which only has to be switched on */
};

struct pcu_ops {
    unsigned pcu_id;
    void (*pcu_state_save)(lwp *);
    void (*pcu_state_load)(lwp *, unsigned flags); /* and switch on */
    void (*pcu_state_release)(lwp *);              /* switch off */
};

extern "C" {
/* The machine's units, by number. */
extern const pcu_ops *const pcu_ops_md_defs[PCU_UNIT_COUNT];

void pcu_load(const pcu_ops *);        /* for the current thread, which just used it */
void pcu_save(const pcu_ops *, lwp *); /* registers to memory, if they are in the unit */
void pcu_discard(const pcu_ops *, lwp *, bool valid); /* what is in memory counts, or nothing */

void pcu_save_all(lwp *);
void pcu_discard_all(lwp *);
void pcu_save_all_on_cpu();
void pcu_switchpoint(lwp *); /* the thread was switched in */
}

inline bool pcu_valid_p(const pcu_ops *pcu, const lwp *l)
{
    return l->l_pcu_valid & 1u << pcu->pcu_id;
}
