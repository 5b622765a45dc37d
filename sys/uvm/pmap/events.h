/* The counters of group "pmap", in the order in which they are listed. */
#pragma once

#include "kern/base/evcnt.h"

/* One line here makes both an enumerator and a record, so the two cannot get out of step. The list
   puts nothing between its entries: the macro passed as EVENT has to bring its own comma. An entry
   may be added anywhere, but those behind it then get new numbers. The text must stay below 256
   characters, because its length is kept in 8 bits. */
#define PMAP_EVENTS(EVENT)                                                                         \
    EVENT(creates, "creates")                                                                      \
    EVENT(destroyed, "destroyed")                                                                  \
    EVENT(references, "references")                                                                \
    EVENT(dereferences, "dereferences")                                                            \
    EVENT(activations, "activations")                                                              \
    EVENT(deactivations, "deactivations")                                                          \
    EVENT(updates, "updates")                                                                      \
    EVENT(unwires, "unwires")                                                                      \
    EVENT(copies, "copies")                                                                        \
    EVENT(clear_modifies, "clear_modifies")                                                        \
    EVENT(protects, "protects")                                                                    \
    EVENT(page_protects, "page_protects")                                                          \
    EVENT(remove_kernel_calls, "remove kernel calls")                                              \
    EVENT(remove_user_calls, "remove user calls")                                                  \
    EVENT(kernel_unmapped, "kernel pages unmapped")                                                \
    EVENT(user_unmapped, "user pages unmapped")                                                    \
    EVENT(remove_flushes, "remove cache flushes")                                                  \
    EVENT(remove_tlb_ops, "remove tlb ops")                                                        \
    EVENT(remove_pv_first, "remove pv first")                                                      \
    EVENT(remove_pv_search, "remove pv search")                                                    \
    EVENT(prefer_requests, "prefer requests")                                                      \
    EVENT(prefer_adjustments, "prefer adjustments")                                                \
    EVENT(idle_zeroed, "pages idle zeroed")                                                        \
    EVENT(kenter_pa, "kernel fast mapped pages")                                                   \
    EVENT(kenter_pa_bad, "kernel fast mapped pages (bad color)")                                   \
    EVENT(kenter_pa_unmanaged, "kernel fast mapped unmanaged pages")                               \
    EVENT(kremove_pages, "kernel fast unmapped pages")                                             \
    EVENT(page_cache_evictions, "pages changed to uncacheable")                                    \
    EVENT(page_cache_restorations, "pages changed to cacheable")                                   \
    EVENT(kernel_mapped_bad, "kernel pages mapped (bad color)")                                    \
    EVENT(user_mapped_bad, "user pages mapped (bad color)")                                        \
    EVENT(kernel_mapped, "kernel pages mapped")                                                    \
    EVENT(user_mapped, "user pages mapped")                                                        \
    EVENT(user_changed, "user mapping changed")                                                    \
    EVENT(kernel_changed, "kernel mapping changed")                                                \
    EVENT(uncached_mapped, "uncached pages mapped")                                                \
    EVENT(unmanaged_mapped, "unmanaged pages mapped")                                              \
    EVENT(pvtracked_mapped, "pv-tracked unmanaged pages mapped")                                   \
    EVENT(efirt_mapped, "EFI RT pages mapped")                                                     \
    EVENT(managed_mapped, "managed pages mapped")                                                  \
    EVENT(mappings, "pages mapped")                                                                \
    EVENT(remappings, "pages remapped")                                                            \
    EVENT(unmappings, "pages unmapped")                                                            \
    EVENT(primary_mappings, "page initial mappings")                                               \
    EVENT(primary_unmappings, "page final unmappings")                                             \
    EVENT(page_mapping, "page mapping")                                                            \
    EVENT(exec_mappings, "exec pages mapped")                                                      \
    EVENT(exec_synced, "exec pages synced")                                                        \
    EVENT(exec_synced_remove, "exec pages synced (PR)")                                            \
    EVENT(exec_synced_clear_modify, "exec pages synced (CM)")                                      \
    EVENT(exec_synced_page_protect, "exec pages synced (PP)")                                      \
    EVENT(exec_synced_protect, "exec pages synced (P)")                                            \
    EVENT(exec_uncached_page_protect, "exec pages uncached (PP)")                                  \
    EVENT(exec_uncached_clear_modify, "exec pages uncached (CM)")                                  \
    EVENT(exec_uncached_zero_page, "exec pages uncached (ZP)")                                     \
    EVENT(exec_uncached_copy_page, "exec pages uncached (CP)")                                     \
    EVENT(exec_uncached_remove, "exec pages uncached (PR)")                                        \
    EVENT(zeroed_pages, "pages zeroed")                                                            \
    EVENT(copied_pages, "pages copied")

/* Takes the name and drops the text. The comma also follows the last name, which is why COUNT can
   stand directly behind the list without one. The macro is undefined again after its single use,
   so that files which include this header do not inherit it. */
#define PMAP_EVENT_NUMBER(name, text) name,
/* No entry has a value of its own, so the numbers run from 0: creates is 0, destroyed 1,
   remove_kernel_calls 12. COUNT comes last and therefore equals the number of entries; it serves
   as the size of the table and is no event. Since the enumeration is scoped, short names such as
   copies or updates do not clash with others, but an index needs a cast. */
enum class pmap_event : unsigned { PMAP_EVENTS(PMAP_EVENT_NUMBER) COUNT };
#undef PMAP_EVENT_NUMBER

/* The size follows the list, and the definition gets one initialiser from each entry, so no record
   is left zeroed. The table is initialised at compile time and can be counted in from the first
   code that runs, before any constructor. */
extern evcnt pmap_evcnts[unsigned(pmap_event::COUNT)];

/* Without a lock: a count that is lost now and then does no harm. */
inline void pmap_count(pmap_event event)
{
    /* Load, add and store are separate steps, so an interrupt that counts the same event between
       them can have its count overwritten. The index is not checked: pmap_event::updates reaches
       record 6, but COUNT would write behind the end of the table. Callers count on entry or where
       the outcome is known; pmap_destroy(), for one, counts either dereferences or destroyed in a
       call, not both. */
    pmap_evcnts[unsigned(event)].ev_count++;
}
