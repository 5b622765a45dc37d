#include "kern/cpu/ipi.h"

#include "kern/base/evcnt.h"
#include "kern/base/printf.h"
#include "kern/cpu/cpuset.h"
#include "kern/cpu/info.h"
#include "kern/sched/preempt.h"
#include "kern/sync/mutex.h"
#include "machine/ipl.h"

static constinit struct {
    void (*func)(void *);
    void *arg;
} ipi_intrs[IPI_MAXREG] = {};
static constinit kmutex ipi_mngmt_lock = {}; /* of the table */

/* How often a sender found no room for its message with another CPU. */
static constinit evcnt ipi_mboxfull_ev = {
    .ev_type = EVCNT_TYPE_MISC, .ev_group = "ipi", .ev_name = "full"};

void ipi_sysinit()
{
    mutex_init(&ipi_mngmt_lock, MUTEX_DEFAULT, IPL_NONE);
    evcnt_attach_static(&ipi_mboxfull_ev);
}

/* Nobody sends messages to this CPU, so it needs no place to keep them. */
void ipi_percpu_init() {}

unsigned ipi_register(void (*func)(void *), void *argument)
{
    mutex_guard guard(ipi_mngmt_lock);
    for (unsigned id = 1; id < IPI_MAXREG; id++) {
        if (!ipi_intrs[id].func) {
            ipi_intrs[id] = {func, argument};
            return id;
        }
    }
    printf("WARNING: ipi_register: table full, increase IPI_MAXREG\n");
    return 0;
}

/* Handlers run to their end on the CPU that triggers them: this one, which is here now. */
void ipi_unregister(unsigned id)
{
    KASSERT_TEXT(id != 0, "ipi_id != IPI_SYNCH_ID");
    KASSERT_TEXT(id < IPI_MAXREG, "ipi_id < IPI_MAXREG");

    mutex_guard guard(ipi_mngmt_lock);
    KASSERT_TEXT(ipi_intrs[id].func, "ipi_intrs[ipi_id].func != NULL");
    ipi_intrs[id] = {};
}

static void run_here(void (*func)(void *), void *argument)
{
    KASSERT(kpreempt_disabled());
    KASSERT(func != NULL);
    spl_guard closed(IPL_HIGH);
    func(argument);
}

static bool is_here(const kcpuset *target)
{
    return kcpuset_isset(target, curcpu()->ci_data.cpu_index);
}

void ipi_trigger(unsigned, cpu_info *)
{
    panic("ipi_trigger: no other CPU");
}

void ipi_trigger_multi(unsigned id, const kcpuset *target)
{
    if (is_here(target))
        ipi_trigger_broadcast(id, false);
}

void ipi_trigger_broadcast(unsigned id, bool skip_self)
{
    KASSERT_TEXT(id < IPI_MAXREG, "ipi_id < IPI_MAXREG");
    if (!skip_self)
        run_here(ipi_intrs[id].func, ipi_intrs[id].arg);
}

void ipi_unicast(ipi_msg *, cpu_info *)
{
    panic("ipi_unicast: no other CPU");
}

void ipi_multicast(ipi_msg *msg, const kcpuset *target)
{
    ipi_broadcast(msg, !is_here(target));
}

void ipi_broadcast(ipi_msg *msg, bool skip_self)
{
    msg->_pending = 0;
    if (!skip_self)
        run_here(msg->func, msg->arg);
}

void ipi_wait([[maybe_unused]] ipi_msg *msg)
{
    KASSERT(msg->_pending == 0);
}
