/*
 * Interrupt sources, for those who list them or move them to other CPUs. A machine whose sources
 * cannot be told apart leaves all of this out.
 */
#pragma once

#include <cstddef>
#include <cstdint>

struct kcpuset;

inline constexpr std::size_t INTRIDBUF = 64;

using intrid_t = char[INTRIDBUF];

struct intrids_handler {
    int iih_nids;
    intrid_t iih_intrids[];
};

extern "C" {
/* The sources that are assigned to any of these CPUs. Null: the machine cannot tell. */
intrids_handler *interrupt_construct_intrids(const kcpuset *);
void interrupt_destruct_intrids(intrids_handler *);

std::uint64_t interrupt_get_count(const char *intrid, unsigned cpu);
void interrupt_get_assigned(const char *intrid, kcpuset *);
void interrupt_get_available(kcpuset *); /* CPUs that take interrupts */
void interrupt_get_devname(const char *intrid, char *name, std::size_t size);
int interrupt_distribute_handler(const char *intrid, const kcpuset *to, kcpuset *before);
}
