/* What the files of the amap share. */
#pragma once

#include "uvm/amap/amap.h"

/* For `am_pagerefs`: there was no memory to count, so nobody counts any more. */
inline int *const PAGEREFS_OFF = reinterpret_cast<int *>(~std::uintptr_t{0});

extern constinit kmutex amap_list_lock;
extern constinit list<vm_amap, &vm_amap::am_list> amap_list;

/* The anons are not cleared. With a lock, the amap shares it. */
vm_amap *amap_alloc1(int slots, int padslots, uvm_flag_t, krwlock *);

/* The block of the three arrays. */
int amap_capacity(int slots);
vm_anon **amap_arrays_alloc(int capacity, bool wait);
void amap_arrays_free(vm_anon **, int capacity);
void amap_set_arrays(vm_amap *, vm_anon **, int capacity);

/* With the amap locked for writing. */
void amap_wiperange(vm_amap *, int first_slot, int nslots); /* drop the anons */
void amap_wipeout(vm_amap *);                               /* without references; unlocks */

void amap_unref_some(vm_amap *, int first_slot, int nslots); /* not the last reference */

void amap_pp_establish(vm_amap *, int first_slot);
void amap_pp_adjref(vm_amap *, int first_slot, int nslots, int delta);
void amap_pp_forget(vm_amap *);

inline bool amap_counts_pages(const vm_amap *amap)
{
    return amap->am_pagerefs && amap->am_pagerefs != PAGEREFS_OFF;
}
