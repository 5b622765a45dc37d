/* The one CPU's record, and what its TLB refill walks before there are page tables. */
#include "kern/cpu/info.h"
#include "kern/thread/lwp.h"
#include "uvm/pmap/pmap.h"

/*
 * The entry code reaches fields by one common upper half of the address, so the record must
 * not straddle 32 KiB. It is initialised data: it is in use before the rest is cleared.
 */
static constexpr std::size_t CPU_INFO_ALIGNMENT = 2048;
static_assert(sizeof(cpu_info) <= CPU_INFO_ALIGNMENT);

alignas(512) constinit pmap_segtab pmap_empty_segtab = {};

alignas(CPU_INFO_ALIGNMENT) constinit cpu_info cpu_info_store = {
    cpu_md{
        .ci_curlwp = &lwp0,
        .ci_pmap_user_segtab = &pmap_empty_segtab,
        .ci_pmap_kern_segtab = &pmap_kern_segtab,
    },
    {},
    {},
};
