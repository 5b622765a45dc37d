/*
 * Registers that few programs use.
 *
 * There is no floating-point unit: its instructions are emulated, on the registers in the
 * thread's PCB, and a thread counts as their user from its first one on. The registers of the
 * DSP extension are loaded when a thread first uses them.
 */
#pragma once

struct lwp;

extern "C" {
extern const struct pcu_ops mips_fpu_ops, mips_dsp_ops;

void fpu_load();
void fpu_save(lwp *);
void fpu_discard(lwp *);
bool fpu_used_p(lwp *);
void fpu_forget(lwp *); /* for a new program: as if never used */

void dsp_load();
void dsp_save(lwp *);
void dsp_discard(lwp *, bool valid); /* what is in memory counts, or nothing */
bool dsp_used_p(lwp *);
}

bool dsp_present();
