/* A machine with three sources stands in for the one that cannot tell its own apart. */
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/cpu/cpu.h"
#include "kern/cpu/cpuset.h"
#include "kern/cpu/interrupts.h"
#include "kern/sysctl/sysctl.h"
#include "kern/test/ktest.h"
#include "kern/test/sysctl_path.h"
#include "lib/libkern/string.h"
#include "machine/interrupts.h"

static constexpr int SOURCES = 3;
// While this is false, interrupt_construct_intrids() returns a null pointer, and the test expects
// the sysctl to fail with EOPNOTSUPP.
static constinit bool sources_exist = false;
static constinit int moves = 0;

extern "C" {
intrids_handler *interrupt_construct_intrids(const kcpuset *cpus)
{
    if (!sources_exist)
        return nullptr;
    // The names lie behind the header in one block, so the size is worked out by hand.
    // interrupt_destruct_intrids() has to pass the same size when it frees the block.
    auto *ids = reinterpret_cast<intrids_handler *>(
        kmem_zalloc_array<char>(sizeof(intrids_handler) + SOURCES * INTRIDBUF));
    ids->iih_nids = kcpuset_isset(cpus, 0) ? SOURCES : 0;
    for (int i = 0; i < ids->iih_nids; i++)
        snprintf(ids->iih_intrids[i], INTRIDBUF, "irq %d", i);
    return ids;
}

void interrupt_destruct_intrids(intrids_handler *ids)
{
    kmem_free_array(reinterpret_cast<char *>(ids), sizeof(intrids_handler) + SOURCES * INTRIDBUF);
}

std::uint64_t interrupt_get_count(const char *intrid, unsigned)
{
    // Index 4 of "irq 2" is the digit, so each source gets a count of its own: 1000 + '2' is 1050.
    return 1000 + intrid[4];
}

void interrupt_get_assigned(const char *, kcpuset *cpus)
{
    kcpuset_set(cpus, 0);
}

void interrupt_get_available(kcpuset *cpus)
{
    kcpuset_set(cpus, 0);
}

void interrupt_get_devname(const char *intrid, char *name, std::size_t size)
{
    snprintf(name, size, "dev%c", intrid[4]);
}

int interrupt_distribute_handler(const char *, const kcpuset *, kcpuset *)
{
    moves++;
    return sources_exist ? 0 : EOPNOTSUPP;
}
}

KTEST(sources_are_listed_with_their_counts)
{
    const int kern = CTL_KERN;
    int path[3] = {CTL_KERN};
    std::size_t size = 0;

    // Numbers are looked up by name, one level at a time. The second lookup reads two entries of
    // the path, so path[1] must be filled in first.
    path[1] = sysctl_child_number(&kern, 1, "intr");
    path[2] = sysctl_child_number(path, 2, "list");
    KREQUIRE(path[1] && path[2]);
    KCHECK_EQ(old_sysctl(path, 3, nullptr, &size, nullptr, 0, nullptr), EOPNOTSUPP);

    sources_exist = true;
    KCHECK_EQ(old_sysctl(path, 3, nullptr, &size, nullptr, 0, nullptr), 0);
    // The header takes 32 bytes. A line takes 64 + 256 = 320 = 16 * 20 for the names and 16 for
    // each CPU, because the bool is padded to eight. With one CPU that is 32 + 3 * 336 = 1040.
    KCHECK_EQ(size, 32 + SOURCES * 16 * (20 + ncpu));
    auto *buffer = kmem_zalloc_array<char>(size);
    // A separate variable, as the call gets a pointer to it and the full size is needed again
    // below.
    std::size_t short_size = size - 1;
    KCHECK_EQ(old_sysctl(path, 3, buffer, &short_size, nullptr, 0, nullptr), ENOMEM);
    KCHECK_EQ(old_sysctl(path, 3, buffer, &size, nullptr, 0, nullptr), 0);
    const auto *list = reinterpret_cast<const intr_list *>(buffer);
    KCHECK_EQ(list->il_nintrs, SOURCES);
    // intr_line ends in an array without a length, so sizeof does not give the distance between
    // lines; il_linesize does.
    const auto *last = reinterpret_cast<const intr_line *>(buffer + list->il_lineoffset +
                                                           (SOURCES - 1) * list->il_linesize);
    KCHECK(strcmp(last->ill_intrid, "irq 2") == 0 && strcmp(last->ill_xname, "dev2") == 0);
    KCHECK(last->ill_cpu[0].illc_assigned && last->ill_cpu[0].illc_count == 1000 + '2');
    // One byte short again, but called directly: here the answer is EAGAIN, where the sysctl gave
    // ENOMEM.
    KCHECK_EQ(interrupt_intrio_list(reinterpret_cast<intr_list *>(buffer), size - 1), EAGAIN);
    kmem_free_array(buffer, size);
    sources_exist = false;
}
