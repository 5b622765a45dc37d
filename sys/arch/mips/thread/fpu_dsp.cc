#include "arch/mips/thread/fpu_dsp.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/options.h"
#include "kern/cpu/pcu.h"
#include "lib/libkern/string.h"

static constexpr std::uint32_t SR_MX = 1u << 24;

static std::uint32_t &user_status(lwp *l)
{
    return l->l_md.md_utf->tf_regs[TF_SR];
}

/*
 * Floating point. The registers are always in memory, so nothing is ever loaded or saved;
 * having used them is what the framework keeps for us.
 */
static void fpu_state_save(lwp *) {}

static void fpu_state_load(lwp *l, unsigned flags)
{
    l->l_cpu->ci_ev_fpu_loads.ev_count++;
    if ((flags & PCU_VALID) == 0)
        memset(uarea_pcb(l->l_addr)->pcb_fpregs, 0, sizeof(pcb::pcb_fpregs));
}

static void fpu_state_release(lwp *) {}

constinit const pcu_ops mips_fpu_ops = {0, fpu_state_save, fpu_state_load, fpu_state_release};

void fpu_load()
{
    pcu_load(&mips_fpu_ops);
}

void fpu_save(lwp *l)
{
    pcu_save(&mips_fpu_ops, l);
}

void fpu_discard(lwp *l)
{
    pcu_discard(&mips_fpu_ops, l, true);
}

bool fpu_used_p(lwp *l)
{
    return pcu_valid_p(&mips_fpu_ops, l);
}

void fpu_forget(lwp *l)
{
    pcu_discard(&mips_fpu_ops, l, false);
    memset(uarea_pcb(l->l_addr)->pcb_fpregs, 0, sizeof(pcb::pcb_fpregs));
}

/* The extension, switched on for a scope. */
namespace
{
class dsp_enabled
{
public:
    dsp_enabled() : status_(mips_cp0_status_read()) { mips_cp0_status_write(status_ | SR_MX); }
    ~dsp_enabled() { mips_cp0_status_write(status_); }

private:
    std::uint32_t status_;
};
} // namespace

#define DSP_ASM(text, ...) asm volatile(".set push; .set dsp; " text "; .set pop" __VA_ARGS__)

static void dsp_state_save(lwp *l)
{
    if ((user_status(l) & SR_MX) == 0)
        return;
    l->l_cpu->ci_ev_dsp_saves.ev_count++;
    std::uint32_t *regs = uarea_pcb(l->l_addr)->pcb_dspregs;
    dsp_enabled on;
    DSP_ASM("mflo %0, $ac1; mfhi %1, $ac1", : "=r"(regs[0]), "=r"(regs[1]));
    DSP_ASM("mflo %0, $ac2; mfhi %1, $ac2", : "=r"(regs[2]), "=r"(regs[3]));
    DSP_ASM("mflo %0, $ac3; mfhi %1, $ac3", : "=r"(regs[4]), "=r"(regs[5]));
    DSP_ASM("rddsp %0, 0x3f", : "=r"(regs[6]));
}

static void dsp_state_load(lwp *l, unsigned flags)
{
    std::uint32_t *regs = uarea_pcb(l->l_addr)->pcb_dspregs;

    user_status(l) |= SR_MX;
    if (flags & PCU_REENABLE)
        return;
    l->l_cpu->ci_ev_dsp_loads.ev_count++;
    if ((flags & PCU_VALID) == 0)
        memset(regs, 0, sizeof(pcb::pcb_dspregs));
    dsp_enabled on;
    DSP_ASM("mtlo %0, $ac1; mthi %1, $ac1", ::"r"(regs[0]), "r"(regs[1]));
    DSP_ASM("mtlo %0, $ac2; mthi %1, $ac2", ::"r"(regs[2]), "r"(regs[3]));
    DSP_ASM("mtlo %0, $ac3; mthi %1, $ac3", ::"r"(regs[4]), "r"(regs[5]));
    DSP_ASM("wrdsp %0, 0x3f", ::"r"(regs[6]));
}

/* Also for a thread that does not run: another one takes the registers over. */
static void dsp_state_release(lwp *l)
{
    user_status(l) &= ~SR_MX;
}

constinit const pcu_ops mips_dsp_ops = {1, dsp_state_save, dsp_state_load, dsp_state_release};

constinit const pcu_ops *const pcu_ops_md_defs[PCU_UNIT_COUNT] = {&mips_fpu_ops, &mips_dsp_ops};

void dsp_load()
{
    pcu_load(&mips_dsp_ops);
}

void dsp_save(lwp *l)
{
    pcu_save(&mips_dsp_ops, l);
}

void dsp_discard(lwp *l, bool valid)
{
    pcu_discard(&mips_dsp_ops, l, valid);
}

bool dsp_used_p(lwp *l)
{
    return pcu_valid_p(&mips_dsp_ops, l);
}

bool dsp_present()
{
    return mips_options.mips_cpu_flags & CPU_MIPS_HAVE_DSP;
}
