/*
 * The chips' interrupt controller. Devices drive the processor's interrupt lines, and the
 * small ones share a line behind the "misc" controller, which has a status and a mask
 * register. Every line and every misc source has a list of handlers and a counter; a misc
 * source is open in the mask exactly while it has handlers.
 *
 * Lists and mask change at IPL_HIGH, so no dispatcher sees them half done.
 */
#include "arch/mips/atheros/soc.h"
#include "arch/mips/trap/intr.h"
#include "kern/alloc/kmem.h"
#include "kern/base/assert.h"
#include "kern/base/evcnt.h"
#include "lib/libkern/list.h"
#include <bit>

namespace
{

struct genath_intrhand {
    list_link<genath_intrhand> ih_link;
    int (*ih_func)(void *);
    void *ih_arg;
    int ih_irq;
};

} // namespace

struct genath_intrhead {
    list<genath_intrhand, &genath_intrhand::ih_link> intr_list;
    evcnt intr_count;
};

static constexpr int CPU_INTRS = 7;
static constexpr int MISC_INTRS = 32;
static constexpr int CAUSE_LINE_0 = 10;

static constinit genath_intrhead cpu_intrs[CPU_INTRS] = {};
static constinit genath_intrhead misc_intrs[MISC_INTRS] = {};

/* The mask register, read back so that the change has arrived before interrupts open. */
static void set_misc_mask(std::uint32_t mask)
{
    auto &intmask = soc_register(platformsw->apsw_misc_intmask);
    intmask = mask;
    static_cast<void>(std::uint32_t{intmask});
}

static genath_intrhand *add_handler(genath_intrhead *heads, int irq, int (*func)(void *), void *arg)
{
    auto *ih = kmem_new<genath_intrhand>();
    ih->ih_func = func;
    ih->ih_arg = arg;
    ih->ih_irq = irq;

    spl_guard guard(IPL_HIGH);
    auto &list = heads[irq].intr_list;
    bool first = list.empty();
    list.push_front(ih);
    if (first && heads == misc_intrs)
        set_misc_mask(soc_register(platformsw->apsw_misc_intmask) | std::uint32_t{1} << irq);
    return ih;
}

static void remove_handler(genath_intrhead *heads, genath_intrhand *ih)
{
    {
        spl_guard guard(IPL_HIGH);
        auto &list = heads[ih->ih_irq].intr_list;
        list.remove(ih);
        if (list.empty() && heads == misc_intrs)
            set_misc_mask(soc_register(platformsw->apsw_misc_intmask) &
                          ~(std::uint32_t{1} << ih->ih_irq));
    }
    kmem_delete(ih);
}

static int run_handlers(genath_intrhead &intr)
{
    int result = 0;
    intr.intr_count.ev_count++;
    for (genath_intrhand &ih : intr.intr_list)
        result |= ih.ih_func(ih.ih_arg);
    return result;
}

static void attach_counters(genath_intrhead *heads, const char *const *names, unsigned count,
                            const char *group)
{
    for (unsigned i = 0; i < count; i++)
        if (names[i])
            evcnt_attach_dynamic(&heads[i].intr_count, EVCNT_TYPE_INTR, nullptr, group, names[i]);
}

static void *genath_cpu_intr_establish(int line, int (*func)(void *), void *arg)
{
    return add_handler(cpu_intrs, line, func, arg);
}

static void genath_cpu_intr_disestablish(void *ih)
{
    remove_handler(cpu_intrs, static_cast<genath_intrhand *>(ih));
}

static void *genath_misc_intr_establish(int source, int (*func)(void *), void *arg)
{
    return add_handler(misc_intrs, source, func, arg);
}

static void genath_misc_intr_disestablish(void *ih)
{
    remove_handler(misc_intrs, static_cast<genath_intrhand *>(ih));
}

/*
 * Serves each pending source once, lowest first. Writing a 0 to the status register clears a
 * source and a 1 leaves it, so what is written names just the sources served here: one that
 * turns up meanwhile stays pending.
 */
static int genath_misc_intr(void *arg)
{
    auto *heads = static_cast<genath_intrhead *>(arg);
    auto &status = soc_register(platformsw->apsw_misc_intstat);
    std::uint32_t pending = status & soc_register(platformsw->apsw_misc_intmask);
    int result = 0;

    status = ~pending;
    for (; pending; pending &= pending - 1)
        result |= run_handlers(heads[std::countr_zero(pending)]);
    return result;
}

static void genath_intr_init()
{
    const atheros_platformsw *apsw = platformsw;

    KASSERT(apsw->apsw_ipl_sr_map != NULL);
    for (int ipl = IPL_NONE; ipl <= IPL_HIGH; ipl++)
        ipl_sr_map[ipl] = apsw->apsw_ipl_sr_map[ipl];

    attach_counters(cpu_intrs, apsw->apsw_cpu_intrnames, apsw->apsw_cpu_nintrs, "cpu");
    attach_counters(misc_intrs, apsw->apsw_misc_intrnames, apsw->apsw_misc_nintrs, "misc");

    auto &status = soc_register(apsw->apsw_misc_intstat);
    static_cast<void>(std::uint32_t{status});
    soc_register(apsw->apsw_misc_intmask) = 0;
    status = 0;

    genath_cpu_intr_establish(int(apsw->apsw_cpuirq_misc), genath_misc_intr, misc_intrs);
}

/* Serves each pending line once, highest first. */
static void genath_iointr(int, vaddr_t, std::uint32_t pending)
{
    while (pending) {
        int line = 31 - std::countl_zero(pending) - CAUSE_LINE_0;
        KASSERT_TEXT(line >= 0, "intr >= cpu_intrs");
        pending &= ~(std::uint32_t{1} << (line + CAUSE_LINE_0));
        run_handlers(cpu_intrs[line]);
    }
}

constinit const struct atheros_intrsw atheros_intrsw = {
    .aisw_init = genath_intr_init,
    .aisw_cpu_establish = genath_cpu_intr_establish,
    .aisw_cpu_disestablish = genath_cpu_intr_disestablish,
    .aisw_misc_establish = genath_misc_intr_establish,
    .aisw_misc_disestablish = genath_misc_intr_disestablish,
    .aisw_spare = nullptr,
    .aisw_iointr = genath_iointr,
};
