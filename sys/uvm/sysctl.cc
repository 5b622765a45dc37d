/* The nodes below `vm`. */
#include "kern/sysctl/sysctl.h"
#include "kern/alloc/kmem.h"
#include "kern/process/proc.h"
#include "kern/sched/usage.h"
#include "kern/sysctl/functions.h"
#include "kern/thread/lwp.h"
#include "uvm/page/page.h"
#include "uvm/page/pdpolicy.h"
#include "uvm/stat.h"
#include "uvm/uvm.h"

// An interruptible sleeper counts in t_sl only while its l_slptime is below this: 19 counts, 20 no
// longer does.
constinit int maxslp = 20;
constinit unsigned user_stack_guard_size = 1024 * 1024;
constinit unsigned user_thread_stack_guard_size = 64 * 1024;

/* An older program knows fewer fields: it gets the first ones. */
static int report_uvm(const sysctl_request *r, const sysctlnode *node, void *record,
                      std::size_t size)
{
    // Suppose the record has 800 bytes: a caller with room for 600 gets the first 600, one with
    // room for 1000 gets 800. Without oldp there is no buffer to fit, so *oldlenp is not consulted
    // and the full size goes down.
    return sysctl_lookup_memory(r, node, record,
                                r->oldp && *r->oldlenp < size ? *r->oldlenp : size);
}

static int sysctl_vm_uvmexp(const sysctl_request *r, const sysctlnode *node)
{
    // Has to come before the report, which copies straight out of the global and takes whatever
    // stands there.
    uvm_update_uvmexp();
    return report_uvm(r, node, &uvmexp, sizeof(uvmexp));
}

static int sysctl_vm_uvmexp2(const sysctl_request *r, const sysctlnode *node)
{
    auto *u = kmem_new<uvmexp_sysctl>();
    uvm_fill_uvmexp_sysctl(u);
    int error = report_uvm(r, node, u, sizeof(*u));
    // The error is held back until here so that the record is freed whether or not the copy
    // worked.
    kmem_delete(u);
    return error;
}

// Adds a thread to one counter at most; states not listed add nothing. The caller holds the
// process's p_lock, so that the thread list stays put.
static void vmtotal_count_lwp(vmtotal *total, const lwp &l)
{
    switch (l.l_stat) {
    case LSIDL:
    case LSRUN:
    case LSONPROC:
        total->t_rq++;
        break;
    case LSSLEEP:
    case LSSTOP:
        // A sleep that signals cannot interrupt counts as t_dw however long it lasts. The
        // interruptible ones drop out of the totals once they reach maxslp.
        if (!(l.l_flag & LW_SINTR))
            total->t_dw++;
        else if (l.l_slptime < unsigned(maxslp))
            total->t_sl++;
        break;
    }
}

static int sysctl_vm_meter(const sysctl_request *r, const sysctlnode *node)
{
    // Zeroed because the thread counters are only incremented, and because the whole structure
    // goes to the caller: a field not set below must not carry old stack contents.
    vmtotal total = {};
    int active;

    {
        // proc_lock holds the list still, and each p_lock is taken inside it, the same order as in
        // get_vmspace. Both are released before the copy to the caller.
        mutex_guard guard(proc_lock);
        for (const proc &p : allproc)
            if (!(p.p_flag & (PK_SYSTEM | PK_MARKER))) {
                mutex_guard process_guard(*p.p_lock);
                for (const lwp &l : p.p_lwps)
                    vmtotal_count_lwp(&total, l);
            }
    }
    total.t_free = uvm_availmem(true);
    uvmpdpol_estimatepageable(&active, nullptr);
    // With 1000 pages, 300 free, 200 active and 50 in use on swap: t_rm is 700, t_arm 200, t_vm
    // 750 and t_avm 250.
    total.t_rm = uvmexp.npages - total.t_free;
    total.t_arm = active;
    total.t_vm = total.t_rm + uvmexp.swpginuse;
    total.t_avm = total.t_arm + uvmexp.swpginuse;
    return report_uvm(r, node, &total, sizeof(total));
}

void sysctl_vm_setup(sysctllog **)
{
    // The value sits in the item itself, so no variable has to stay behind for it.
    const auto constant = [](int number, const char *name, std::uint64_t value) {
        return sysctl_item{.number = number,
                           .name = name,
                           .type = CTLTYPE_INT,
                           .flags = CTLFLAG_IMMEDIATE | CTLFLAG_UNSIGNED,
                           .value = value};
    };
    const auto record = [](int number, const char *name, std::size_t size,
                           sysctl_handler *handler) {
        return sysctl_item{.number = number,
                           .name = name,
                           .type = CTLTYPE_STRUCT,
                           .size = size,
                           .handler = handler};
    };
    // Programs address nodes by these numbers, so they must not be reassigned. Only
    // thread_guard_size can be written. uvmexp2 is entered with size 0, as its handler supplies
    // the real one.
    const sysctl_item items[] = {
        record(1, "vmmeter", sizeof(vmtotal), sysctl_vm_meter),
        {.number = 2,
         .name = "loadavg",
         .type = CTLTYPE_STRUCT,
         .data = &averunnable,
         .size = sizeof(averunnable)},
        record(3, "uvmexp", sizeof(uvmexp), sysctl_vm_uvmexp),
        record(5, "uvmexp2", 0, sysctl_vm_uvmexp2),
        {.number = 9, .name = "maxslp", .type = CTLTYPE_INT, .data = &maxslp},
        constant(10, "uspace", USPACE),
        constant(14, "minaddress", VM_MIN_ADDRESS),
        constant(15, "maxaddress", VM_MAXUSER_ADDRESS),
        {.number = 17,
         .name = "guard_size",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_UNSIGNED,
         .data = &user_stack_guard_size},
        {.number = 18,
         .name = "thread_guard_size",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_UNSIGNED | CTLFLAG_READWRITE,
         .data = &user_thread_stack_guard_size},
    };
    sysctl_create_items(CTL_VM, items);
    uvmpdpol_sysctlsetup();
}
