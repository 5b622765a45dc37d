#include "kern/sync/pserialize.h"
#include "kern/alloc/kmem.h"
#include "kern/base/evcnt.h"
#include "kern/base/system.h"
#include "kern/cpu/info.h"
#include "kern/cpu/xcall.h"
#include "kern/sched/preempt.h"
#include "kern/sync/mutex.h"
#include "machine/ipl.h"

/* A handle has no state: all readers of a CPU are waited for at once. */
struct pserialize {
    char psz_unused;
};

static constinit kmutex psz_lock;
constinit evcnt psz_ev_excl = {
    .ev_count = 0,
    .ev_list = {},
    .ev_type = EVCNT_TYPE_MISC,
    .ev_grplen = 0,
    .ev_namelen = 0,
    .ev_spare = 0,
    .ev_parent = nullptr,
    .ev_group = "pserialize",
    .ev_name = "exclusive access",
};

void pserialize_init()
{
    mutex_init(&psz_lock, MUTEX_DEFAULT, IPL_NONE);
}

pserialize *pserialize_create()
{
    return kmem_new<pserialize>();
}

void pserialize_destroy(pserialize *psz)
{
    kmem_delete(psz);
}

int pserialize_read_enter()
{
    int level = splsoftserial();

    curcpu()->ci_data.cpu_psz_read_depth++;
    return level;
}

void pserialize_read_exit(int level)
{
    KASSERT((cold || kpreempt_disabled()));
    if (curcpu()->ci_data.cpu_psz_read_depth-- == 0)
        panic("mismatching pserialize_read_exit()");
    splx(level);
}

/*
 * The cross call runs in a soft interrupt, which a read section holds off: once it has run,
 * every section that was open has ended.
 */
void pserialize_perform(pserialize *)
{
    KASSERT(!cpu_intr_p());
    KASSERT(!cpu_softintr_p());

    if (panicstr)
        return;
    if (!mp_online) {
        psz_ev_excl.ev_count++;
        return;
    }
    xc_barrier(XC_HIGHPRI);

    mutex_guard guard(psz_lock);
    psz_ev_excl.ev_count++;
}

/* The section is the current thread's: no other one runs on the CPU until it ends. */
bool pserialize_in_read_section()
{
    return curcpu()->ci_data.cpu_psz_read_depth != 0;
}

bool pserialize_not_in_read_section()
{
    kpreempt_disable();
    bool outside = curcpu()->ci_data.cpu_psz_read_depth == 0;
    kpreempt_enable();
    return outside;
}
