/* Hardware interrupts: which are pending, in order of urgency, and to whom they go. */
#include "arch/mips/trap/intr.h"

#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/routines.h"
#include "kern/base/assert.h"
#include "kern/thread/lwp.h"

/* The default; the board's interrupt controller replaces it. */
constinit std::uint32_t ipl_sr_map[IPL_HIGH + 1] = {0,      0x0100, 0x0300, 0xff00,
                                                    0xff00, 0xff00, 0xff00};

static std::uint32_t open_lines(int level)
{
    return ipl_sr_map[level] ^ MIPS_INT_MASK;
}

/* A line's level is the first that keeps it out. */
int std_splintr(std::uint32_t *pending)
{
    std::uint32_t lines = mips_cp0_cause_read() & MIPS_HARD_INT_MASK & open_lines(IPL_SOFTNET);
    int level = IPL_NONE;

    if (lines) {
        for (level = IPL_VM; level < IPL_HIGH; level++) {
            std::uint32_t higher = lines & open_lines(level);
            if (!higher)
                break;
            lines = higher;
        }
    }
    *pending = lines;
    return level;
}

void cpu_intr(int ppl, vaddr_t pc, std::uint32_t status)
{
    cpu_info *ci = curcpu();
    std::uint32_t pending;

    KASSERT(ci->ci_cpl == IPL_HIGH);
    ci->ci_data.cpu_nintr++;

    int ipl = splintr(&pending);
    while (ppl < ipl) {
        /* At the lines' own level, so that more urgent ones come in between. */
        splx(ipl);
        KASSERT(ci->ci_cpl == ipl);
        KASSERT(pending != 0);

        clockframe frame = {.pc = pc, .sr = status, .intr = ci->ci_idepth > 1};
        const int biglock_count = ci->ci_data.cpu_biglock_count;
        const int blcnt = curlwp->l_blcnt;
        const int mtx_count = ci->ci_mtx_count;

        if (pending & MIPS_INT_TIMER) {
            KASSERTMSG(ipl == IPL_SCHED, "%s: ipl (%d) != IPL_SCHED (%d)", __func__, ipl,
                       IPL_SCHED);
            mips3_clockintr(&frame);
            pending &= ~MIPS_INT_TIMER;
        }
        if (pending)
            velmora_iointr(ipl, pending, &frame);

        KASSERT_TEXT(biglock_count == ci->ci_data.cpu_biglock_count,
                     "biglock_count == ci->ci_biglock_count");
        KASSERT(blcnt == curlwp->l_blcnt);
        KASSERT(mtx_count == ci->ci_mtx_count);

        splhigh();
        ipl = splintr(&pending);
    }
    KASSERT(ci->ci_cpl == IPL_HIGH);
}

std::uint32_t cpu_clkf_usermode_mask()
{
    return 0x10;
}
