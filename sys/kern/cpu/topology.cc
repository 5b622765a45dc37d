/*
 * Which CPUs share a core or a package, and which the scheduler prefers. Neighbours form
 * rings: of a core, of a package, and of the first CPUs of all packages.
 */
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "kern/cpu/cpu.h"

// Set by the first cpu_topology_set(). From then on cpu_topology_init() fakes no CPU.
static constinit bool cpu_topology_present = false;
// Set once any CPU is reported slow, and never cleared. It changes what makes a CPU first class.
static constinit bool cpu_topology_haveslow = false;

// Makes each ring a ring of one, with the CPU as its own neighbour, so that around() visits it
// once and stops.
static void alone(cpu_info *ci)
{
    cpu_neighbours &near = ci->ci_data.cpu_topology;

    for (int ring = 0; ring < RINGS; ring++) {
        near.ct_sibling[ring] = ci;
        near.ct_nsibling[ring] = 1;
    }
    near.ct_package1st = ci;
}

void cpu_topology_fake(cpu_info *ci)
{
    alone(ci);
    // The index differs from CPU to CPU, so each is a package of its own.
    ci->ci_data.cpu_topology.ct_package = ci->ci_data.cpu_index;
    if (!cpu_topology_haveslow)
        ci->ci_data.cpu_topology.ct_slow = false;
}

void cpu_topology_set(cpu_info *ci, unsigned package, unsigned core, unsigned smt, unsigned numa)
{
    cpu_neighbours &near = ci->ci_data.cpu_topology;

    // Resets all rings, so neighbours may be linked only after this call.
    alone(ci);
    near.ct_package = package;
    near.ct_core = core;
    near.ct_smt = smt;
    near.ct_numa = numa;
    cpu_topology_present = true;
}

void cpu_topology_setspeed(cpu_info *ci, bool slow)
{
    cpu_topology_haveslow |= slow;
    ci->ci_data.cpu_topology.ct_slow = slow;
}

// Visits `start` first, also when it is alone. The walk ends only on coming back to `start`, so
// `start` must itself be on the ring and not merely point into it.
template <class Visit>
static void around(cpu_info *start, int ring, Visit visit)
{
    cpu_info *ci = start;
    do {
        visit(ci);
        ci = ci->ci_data.cpu_topology.ct_sibling[ring];
    } while (ci != start);
}

template <class Visit>
static void each_cpu(Visit visit)
{
    for (unsigned i = 0; i < unsigned(ncpu); i++)
        visit(cpu_lookup(i));
}

static bool has(const cpu_info *ci, unsigned flag)
{
    return (ci->ci_schedstate.spc_flags & flag) != 0;
}

// Called for each CPU, so a core with threads 0 and 1 is handled twice and thread 0 is marked both
// times. The numbers must differ within a core: among equal ones each start would choose itself.
static void choose_first_of_core(cpu_info *start)
{
    cpu_info *first = start;
    around(start, RING_CORE, [&](cpu_info *ci) {
        if (ci->ci_data.cpu_topology.ct_smt < first->ci_data.cpu_topology.ct_smt)
            first = ci;
    });
    first->ci_schedstate.spc_flags |= SPCF_CORE1ST;
}

/* Into the ring of packages, which `member` is on, behind its last one. */
static void join_packages(cpu_info *joining, cpu_info *member)
{
    cpu_info *last = member;
    // The walk raises the count of all members and stops with the last one in `last`. If A and B
    // form a ring and C joins, both counts become 3, B points to C, C to A, and C copies the 3.
    around(member, RING_PACKAGE1ST, [&](cpu_info *ci) {
        ci->ci_data.cpu_topology.ct_nsibling[RING_PACKAGE1ST]++;
        last = ci;
    });
    last->ci_data.cpu_topology.ct_sibling[RING_PACKAGE1ST] = joining;
    joining->ci_data.cpu_topology.ct_sibling[RING_PACKAGE1ST] = member;
    joining->ci_data.cpu_topology.ct_nsibling[RING_PACKAGE1ST] =
        member->ci_data.cpu_topology.ct_nsibling[RING_PACKAGE1ST];
}

/* The first CPU of the package that this first CPU of a core is in. */
static cpu_info *choose_first_of_package(cpu_info *start)
{
    // `start` is the first of its core, so the lowest core number wins among such CPUs only.
    cpu_info *first = start;
    around(start, RING_PACKAGE, [&](cpu_info *ci) {
        if (has(ci, SPCF_CORE1ST) &&
            ci->ci_data.cpu_topology.ct_core < first->ci_data.cpu_topology.ct_core)
            first = ci;
    });
    // Another core of the package led here before. Going on would join the package to the ring a
    // second time.
    if (has(first, SPCF_PACKAGE1ST))
        return first;

    // Looked for before `first` gets its own flag, or the search could find `first` itself.
    cpu_info *member = nullptr;
    each_cpu([&](cpu_info *ci) {
        if (!member && has(ci, SPCF_PACKAGE1ST))
            member = ci;
    });
    first->ci_schedstate.spc_flags |= SPCF_PACKAGE1ST;
    around(first, RING_PACKAGE, [&](cpu_info *ci) {
        ci->ci_data.cpu_topology.ct_package1st = first;
        // `first` now points to itself, a ring of one, which is right if no other package has been
        // found yet.
        ci->ci_data.cpu_topology.ct_sibling[RING_PACKAGE1ST] = first;
    });
    if (member)
        join_packages(first, member);
    return first;
}

void cpu_topology_init()
{
    cpu_info *package = nullptr;

    // A pass of its own: the choice for one CPU may mark another, and clearing flags in the same
    // loop could wipe that mark.
    each_cpu([](cpu_info *ci) {
        if (!cpu_topology_present)
            cpu_topology_fake(ci);
        ci->ci_schedstate.spc_flags &= ~(SPCF_1STCLASS | SPCF_CORE1ST | SPCF_PACKAGE1ST);
    });
    // Must be complete before packages are looked at, since choose_first_of_package() goes by
    // SPCF_CORE1ST.
    each_cpu(choose_first_of_core);
    each_cpu([&](cpu_info *ci) {
        // `package` ends up as the first CPU of the package handled last. Any first CPU will do as
        // the start of the walk below.
        if (has(ci, SPCF_CORE1ST))
            package = choose_first_of_package(ci);
    });
    KASSERT(package != NULL);

    /* Everybody in a package knows the next one. */
    around(package, RING_PACKAGE1ST, [](cpu_info *first) {
        // Copied only now that all packages have joined, as each join changes links and counts.
        // The other CPUs of a package point into this ring but are not on it, so a walk around it
        // must start at a first CPU.
        const cpu_neighbours &of_first = first->ci_data.cpu_topology;
        around(first, RING_PACKAGE, [&](cpu_info *ci) {
            cpu_neighbours &near = ci->ci_data.cpu_topology;
            near.ct_sibling[RING_PACKAGE1ST] = of_first.ct_sibling[RING_PACKAGE1ST];
            near.ct_nsibling[RING_PACKAGE1ST] = of_first.ct_nsibling[RING_PACKAGE1ST];
        });
    });

    if (cpu_topology_haveslow && curcpu()->ci_data.cpu_topology.ct_nsibling[RING_CORE] > 1)
        printf("cpu_topology_init: asymmetric & SMT??\n");
    each_cpu([](cpu_info *ci) {
        // With slow CPUs about, every fast one is first class, whichever thread of its core it is.
        // Otherwise it is the first thread of each core.
        bool first_class =
            cpu_topology_haveslow ? !ci->ci_data.cpu_topology.ct_slow : has(ci, SPCF_CORE1ST);
        if (first_class)
            ci->ci_schedstate.spc_flags |= SPCF_1STCLASS;
    });
}
