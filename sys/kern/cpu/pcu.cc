/* There is one CPU, so a thread's registers are in this CPU's unit or in memory. */
#include "kern/cpu/pcu.h"

/* What to do about a unit's owner. */
enum : unsigned {
    PCU_CMD_SAVE = 0x1,
    PCU_CMD_RELEASE = 0x2,
};

// Returns a reference, so that callers can set the owner as well as read it.
static lwp *&pcu_owner(const pcu_ops *pcu)
{
    return curcpu()->ci_data.cpu_pcu_curlwp[pcu->pcu_id];
}

/* At IPL_HIGH, with the thread's registers in the unit. */
static void pcu_do_op(const pcu_ops *pcu, lwp *l, unsigned commands)
{
    const unsigned id = pcu->pcu_id;

    KASSERTMSG_TEXT(pcu_owner(pcu) == l, "ci->ci_pcu_curlwp[id] == l",
                    "%s: cpu%u: pcu_curlwp[%u] (%p) != l (%p)", "pcu_lwp_op",
                    curcpu()->ci_data.cpu_index, id, (void *)pcu_owner(pcu), (void *)l);
    // Saving comes before releasing, since the release also clears the two records that say whose
    // registers the unit holds.
    if (commands & PCU_CMD_SAVE)
        pcu->pcu_state_save(l);
    if (commands & PCU_CMD_RELEASE) {
        pcu->pcu_state_release(l);
        pcu_owner(pcu) = nullptr;
        l->l_pcu_cpu[id] = nullptr;
    }
}

// Does nothing if the thread's registers are not in the unit. The test is made at IPL_HIGH, so
// that no interrupt on this CPU can change the owner between the test and the operation.
static void pcu_lwp_op(const pcu_ops *pcu, lwp *l, unsigned commands)
{
    spl_guard closed(IPL_HIGH);
    if (l->l_pcu_cpu[pcu->pcu_id])
        pcu_do_op(pcu, l, commands);
}

static void check_context()
{
    KASSERT(!cpu_intr_p() && !cpu_softintr_p());
}

/* Most kernel threads never use one. */
static bool pcu_available_p(const lwp *l)
{
    // False only for LW_SYSTEM without LW_SYSTEM_FPU. A thread with neither flag gives 0, one with
    // both gives both bits, and neither result equals LW_SYSTEM.
    return (l->l_flag & (LW_SYSTEM | LW_SYSTEM_FPU)) != LW_SYSTEM;
}

void pcu_load(const pcu_ops *pcu)
{
    const unsigned id = pcu->pcu_id;
    lwp *l = curlwp;

    check_context();
    spl_guard closed(IPL_HIGH);
    // Nobody else has loaded the unit since this thread last did, so its registers are intact and
    // the owner stays as it is.
    if (l->l_pcu_cpu[id]) {
        KASSERT_TEXT(pcu_owner(pcu) == l, "curci->ci_pcu_curlwp[id] == l");
        KASSERT(pcu_valid_p(pcu, l));
        pcu->pcu_state_load(l, PCU_VALID | PCU_REENABLE);
        return;
    }
    // The previous owner's registers must reach memory before the load below overwrites them.
    if (lwp *owner = pcu_owner(pcu))
        pcu_do_op(pcu, owner, PCU_CMD_SAVE | PCU_CMD_RELEASE);
    // The valid bit is read here and set only at the end: on a thread's first use the flags are 0
    // and the unit starts afresh.
    pcu->pcu_state_load(l, pcu_valid_p(pcu, l) ? PCU_VALID : 0u);
    pcu_owner(pcu) = l;
    l->l_pcu_cpu[id] = curcpu();
    l->l_pcu_valid |= 1u << id;
}

void pcu_save(const pcu_ops *pcu, lwp *l)
{
    check_context();
    pcu_lwp_op(pcu, l, PCU_CMD_SAVE | PCU_CMD_RELEASE);
}

void pcu_discard(const pcu_ops *pcu, lwp *l, bool valid)
{
    const unsigned bit = 1u << pcu->pcu_id;

    check_context();
    // With `valid`, the next pcu_load() takes the registers from memory; without it, that load
    // starts afresh. Either way the unit's contents are dropped unsaved, as the command below is
    // only a release.
    l->l_pcu_valid = valid ? l->l_pcu_valid | bit : l->l_pcu_valid & ~bit;
    pcu_lwp_op(pcu, l, PCU_CMD_RELEASE);
}

static void for_all_valid(lwp *l, unsigned commands)
{
    for (const pcu_ops *pcu : pcu_ops_md_defs)
        if (pcu_valid_p(pcu, l))
            pcu_lwp_op(pcu, l, commands);
}

void pcu_save_all(lwp *l)
{
    // Another thread than the current one is accepted only if it has no valid unit, so that there
    // is nothing to save for it.
    KASSERT(l == curlwp ||
            (l->l_pcu_valid == 0 &&
             (!pcu_available_p(l) || (l->l_proc == curlwp->l_proc && l->l_stat == LSSUSPENDED))));
    /* A thread that stops for a core dump does not come back to its registers. */
    if (l->l_pcu_valid)
        for_all_valid(l, l->l_flag & LW_WCORE ? PCU_CMD_SAVE | PCU_CMD_RELEASE : PCU_CMD_SAVE);
}

void pcu_discard_all(lwp *l)
{
    KASSERT(l == curlwp || l->l_stat == LSIDL || (!pcu_available_p(l) && l->l_pcu_valid == 0));
    if (l->l_pcu_valid == 0)
        return;
    // The loop goes by the valid bits, so they may be cleared only after it.
    for_all_valid(l, PCU_CMD_RELEASE);
    l->l_pcu_valid = 0;
}

void pcu_save_all_on_cpu()
{
    spl_guard closed(IPL_HIGH);
    // Goes by the owner of each unit and not by the current thread, so it also writes back
    // registers of threads that are not running.
    for (const pcu_ops *pcu : pcu_ops_md_defs)
        if (lwp *owner = pcu_owner(pcu))
            pcu_do_op(pcu, owner, PCU_CMD_SAVE | PCU_CMD_RELEASE);
}

/* What is not the thread's own must trap when the thread uses it. */
void pcu_switchpoint(lwp *l)
{
    KASSERTMSG(l == curlwp, "l %p != curlwp %p", (void *)l, (void *)curlwp);
    if (l->l_pcu_valid == 0)
        return;
    spl_guard closed(IPL_HIGH);
    // Only the hook is called. The owner stays on record and its registers stay in the unit, until
    // pcu_load() evicts them or the owner returns.
    for (const pcu_ops *pcu : pcu_ops_md_defs)
        if (pcu_valid_p(pcu, l) && !l->l_pcu_cpu[pcu->pcu_id])
            pcu->pcu_state_release(l);
}
