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
void amap_set_arrays(vm_amap *amap, vm_anon **, int capacity) REQUIRES(amap->am_lock);

/* Drop the anons of a range; or all, and the amap, which has no references any more. */
void amap_wiperange(vm_amap *amap, int first_slot, int nslots) REQUIRES(amap->am_lock);
void amap_wipeout(vm_amap *amap) RELEASES(amap->am_lock);

/* Not the last reference. */
void amap_unref_some(vm_amap *amap, int first_slot, int nslots) REQUIRES(amap->am_lock);

/* Bring an anon's data back from swap for good. True: they cannot be read. */
extern "C" bool uvm_anon_pagein(vm_amap *amap, vm_anon *) RELEASES(amap->am_lock);

void amap_pp_establish(vm_amap *amap, int first_slot) REQUIRES(amap->am_lock);
void amap_pp_adjref(vm_amap *amap, int first_slot, int nslots, int delta) REQUIRES(amap->am_lock);
void amap_pp_forget(vm_amap *amap) REQUIRES(amap->am_lock);

inline bool amap_counts_pages(const vm_amap *amap) REQUIRES_SHARED(amap->am_lock)
{
    return amap->am_pagerefs && amap->am_pagerefs != PAGEREFS_OFF;
}
