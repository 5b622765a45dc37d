/* Units of a CPU whose registers are saved only when another thread wants the unit. */
#pragma once

struct lwp;

extern "C" {
void pcu_save_all(lwp *);
void pcu_discard_all(lwp *);
void pcu_save_all_on_cpu();
void pcu_switchpoint(lwp *); /* the thread was switched in */
}
