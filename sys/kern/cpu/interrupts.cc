/* kern.intr: which device interrupts which CPU, and how often. */
#include "kern/cpu/interrupts.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/kauth.h"
#include "kern/base/system.h"
#include "kern/cpu/cpu.h"
#include "kern/cpu/cpuset.h"
#include "kern/cpu/xcall.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/head.h"
#include "kern/time/clock/timecounter.h"
#include "lib/libkern/string.h"
#include "machine/interrupts.h"

/* What a program writes to the nodes: a source, and CPUs. */
struct kintr_set {
    // Arrives as raw bytes, perhaps without an end; read_request() terminates it before it is used
    // as a string.
    intrid_t intrid;
    // Only an address in the program's memory; the bits themselves are fetched by a second copy in
    // read_request().
    user_ptr<const void> cpuset;
    std::uint32_t cpuset_size;
};

// Programs write this structure byte for byte, so a change of its size would break them.
static_assert(sizeof(kintr_set) == 72);

/* The tree is locked for writing while a request with a new value uses it. */
static constinit kintr_set kintrio_set = {};

// Holds a zeroed set for the length of a scope, so that every early return frees it. The
// destructor ignores the reference count, hence the set must not be handed to anyone who keeps it;
// copying is forbidden because two guards would free it twice.
class cpuset_guard
{
public:
    cpuset_guard() { kcpuset_create(&set_, true); }
    ~cpuset_guard() { kcpuset_destroy(set_); }
    cpuset_guard(const cpuset_guard &) = delete;
    cpuset_guard &operator=(const cpuset_guard &) = delete;
    operator kcpuset *() const { return set_; }

private:
    kcpuset *set_;
};

// Owns the list of sources that interrupt_construct_intrids() builds. That can yield null, so test
// the guard before using the arrow.
class intrids_guard
{
public:
    explicit intrids_guard(const kcpuset *cpus) : ids_(interrupt_construct_intrids(cpus)) {}
    ~intrids_guard()
    {
        if (ids_)
            interrupt_destruct_intrids(ids_);
    }
    intrids_guard(const intrids_guard &) = delete;
    intrids_guard &operator=(const intrids_guard &) = delete;
    explicit operator bool() const { return ids_; }
    const intrids_handler *operator->() const { return ids_; }

private:
    intrids_handler *ids_;
};

// The length of a line depends on the number of CPUs, so lines must be stepped through in bytes
// and not indexed as an array of intr_line.
static std::size_t line_size()
{
    return sizeof(intr_line) + ncpu * sizeof(intr_line::ill_cpu[0]);
}

static void describe_source(const intrid_t &id, intr_line *line)
{
    // Made anew for each source, so no CPU of the previous one can linger in it.
    cpuset_guard assigned;

    memcpy(line->ill_intrid, id, sizeof(line->ill_intrid));
    interrupt_get_devname(id, line->ill_xname, sizeof(line->ill_xname));
    interrupt_get_assigned(id, assigned);
    for (int cpu = 0; cpu < ncpu; cpu++) {
        line->ill_cpu[cpu].illc_assigned = kcpuset_isset(assigned, cpu);
        line->ill_cpu[cpu].illc_count = interrupt_get_count(id, cpu);
    }
}

// Fills `list` with a header and, directly behind it, one line for each source. The sources are
// counted afresh here, so a buffer that was large enough when the caller measured may be too small
// now; that gives EAGAIN before anything is written.
int interrupt_intrio_list(intr_list *list, std::size_t size)
{
    intrids_guard ids(kcpuset_running);
    if (!ids)
        return EOPNOTSUPP;
    if (size < sizeof(*list) + ids->iih_nids * line_size())
        return EAGAIN;

    auto *line = reinterpret_cast<char *>(list + 1);
    for (int i = 0; i < ids->iih_nids; i++, line += line_size())
        describe_source(ids->iih_intrids[i], reinterpret_cast<intr_line *>(line));
    *list = {.il_version = 1,
             .il_ncpus = ncpu,
             .il_nintrs = ids->iih_nids,
             .il_bufsize = size,
             .il_linesize = line_size(),
             .il_lineoffset = sizeof(*list)};
    return 0;
}

// Called without a buffer it reports the size needed, so a program can ask first, allocate, and
// ask again. The answer is assembled in kernel memory and copied out in one go.
static int interrupt_intrio_list_sysctl(const sysctl_request *r, const sysctlnode *)
{
    std::size_t needed;

    if (!r->oldlenp)
        return EINVAL;
    {
        // The scope ends before the buffer is allocated, so this list is released before
        // interrupt_intrio_list() builds its own.
        intrids_guard ids(kcpuset_running);
        if (!ids)
            return EOPNOTSUPP;
        needed = sizeof(intr_list) + ids->iih_nids * line_size();
    }
    if (!r->oldp) {
        *r->oldlenp = needed;
        return 0;
    }
    if (*r->oldlenp < needed)
        return ENOMEM;

    // Zeroed memory matters because `needed` bytes are copied out whatever happens: if a source
    // disappears in between, the unused tail holds zeros and not old kernel data.
    auto *buffer = kmem_zalloc_array<char>(needed);
    int error = interrupt_intrio_list(reinterpret_cast<intr_list *>(buffer), needed);
    if (error == 0)
        error = sysctl_copyout(r->l, buffer, r->oldp, needed);
    kmem_free_array(buffer, needed);
    return error;
}

// `shield` is used as a truth value: null clears the flag, anything else sets it. It normally runs
// on the CPU concerned, since a CPU's flags are changed by that CPU itself; the raised level keeps
// an interrupt there from changing them halfway through.
static void interrupt_shield_xcall(void *cpu, void *shield)
{
    unsigned &flags = static_cast<cpu_info *>(cpu)->ci_schedstate.spc_flags;
    spl_guard guard(IPL_SCHED);

    flags = shield ? flags | SPCF_NOINTR : flags & ~SPCF_NOINTR;
}

int interrupt_shield(unsigned cpu, bool shield)
{
    KASSERT(mutex_owned(&cpu_lock));
    // The range is tested first, so that cpu_lookup() never sees an index beyond maxcpus.
    cpu_info *ci = cpu < maxcpus ? cpu_lookup(cpu) : nullptr;
    if (!ci)
        return EINVAL;

    schedstate_percpu &spc = ci->ci_schedstate;
    // Asking for the state it already has succeeds and leaves the time of the last change alone.
    if (shield == ((spc.spc_flags & SPCF_NOINTR) != 0))
        return 0;
    void *wanted = shield ? ci : nullptr;
    // A cross call is needed only for another CPU once several are running; before that, the
    // change is made directly. Waiting for the call ensures that the flag has changed on return.
    if (ci == curcpu() || !mp_online)
        interrupt_shield_xcall(ci, wanted);
    else
        xc_wait(xc_unicast(0, interrupt_shield_xcall, ci, wanted, ci));
    spc.spc_lastmod = time_second;
    return 0;
}

/* False: there is nothing to change, or an error. */
static bool read_request(const sysctl_request *r, const sysctlnode *node, kcpuset *cpus, int *error)
{
    *error = sysctl_lookup(r, node);
    // A mere read of the node ends here with `*error` at 0, so the callers return success without
    // changing anything.
    if (*error || !r->newp)
        return false;
    *error = kcpuset_copyin(kintrio_set.cpuset, cpus, kintrio_set.cpuset_size);
    // An empty set is refused because change_shield() subtracts one from kcpuset_ffs(), and 0
    // would wrap to the largest unsigned number.
    if (*error == 0 && kcpuset_iszero(cpus))
        *error = EINVAL;
    kintrio_set.intrid[INTRIDBUF - 1] = '\0';
    return *error == 0;
}

static int interrupt_set_affinity_sysctl(const sysctl_request *r, const sysctlnode *node)
{
    cpuset_guard cpus;
    int error;

    // Permission is checked before the request is read, so a refused caller cannot alter
    // kintrio_set.
    if (kauth_authorize_system(cred_of(r->l), KAUTH_SYSTEM_INTR, KAUTH_REQ_SYSTEM_INTR_AFFINITY) !=
        0)
        return EPERM;
    if (!read_request(r, node, cpus, &error))
        return error;
    return interrupt_distribute_handler(kintrio_set.intrid, cpus, nullptr);
}

/* Hand a shielded CPU's sources to the others. */
static int move_sources_away(unsigned cpu)
{
    cpuset_guard shielded, others;

    kcpuset_set(shielded, cpu);
    intrids_guard ids(shielded);
    if (!ids)
        return EINVAL;
    // Must come before the search for other CPUs: with no sources to move, it does not matter that
    // none is available.
    if (ids->iih_nids == 0)
        return 0;
    interrupt_get_available(others);
    // The shielded CPU may itself be among those available, and would otherwise be given its
    // sources back.
    kcpuset_clear(others, cpu);
    if (kcpuset_iszero(others))
        return ENOENT;
    // Stops at the first failure; sources already moved stay where they are.
    for (int i = 0; i < ids->iih_nids; i++)
        if (int error = interrupt_distribute_handler(ids->iih_intrids[i], others, nullptr))
            return error;
    return 0;
}

// Both nodes come here: `nointr` sets the shield and then moves the sources, `intr` only clears
// it. Sources that were moved away are not brought back.
static int change_shield(const sysctl_request *r, const sysctlnode *node, bool shield)
{
    cpuset_guard cpus;
    int error;

    if (kauth_authorize_system(cred_of(r->l), KAUTH_SYSTEM_CPU, KAUTH_REQ_SYSTEM_CPU_SETSTATE) != 0)
        return EPERM;
    if (!read_request(r, node, cpus, &error))
        return error;

    // Only the lowest CPU of the set counts: for CPUs 2 and 5, kcpuset_ffs() gives 3 and `cpu`
    // becomes 2.
    const unsigned cpu = kcpuset_ffs(cpus) - 1;
    {
        // cpu_lock is what interrupt_shield() asserts; the inner scope releases it before any
        // sources are moved.
        mutex_guard guard(cpu_lock);
        error = interrupt_shield(cpu, shield);
    }
    // A CPU that was shielded already also reports 0, so repeating the request tries again to move
    // what is left.
    return error || !shield ? error : move_sources_away(cpu);
}

static int interrupt_intr_sysctl(const sysctl_request *r, const sysctlnode *node)
{
    return change_shield(r, node, false);
}

static int interrupt_nointr_sysctl(const sysctl_request *r, const sysctlnode *node)
{
    return change_shield(r, node, true);
}

// The nodes made here share kintrio_set as their storage, which works because a write holds the
// tree's lock until its handler is done.
static constexpr sysctl_item changing(const char *name, sysctl_handler *handler)
{
    return {.number = CTL_CREATE,
            .name = name,
            .type = CTLTYPE_STRUCT,
            .flags = CTLFLAG_READWRITE,
            .data = &kintrio_set,
            .size = sizeof(kintrio_set),
            .handler = handler};
}

void sysctl_interrupt_setup(sysctllog **)
{
    static constexpr sysctl_item items[] = {
        {.number = CTL_CREATE,
         .name = "list",
         .type = CTLTYPE_STRUCT,
         .handler = interrupt_intrio_list_sysctl},
        changing("affinity", interrupt_set_affinity_sysctl),
        changing("intr", interrupt_intr_sysctl),
        changing("nointr", interrupt_nointr_sysctl),
    };

    sysctl_create_group({.path = {CTL_KERN, CTL_CREATE}, .name = "intr"}, items);
}
