/* The record of an anonymous object. */
#pragma once

#include "lib/libkern/list.h"
#include "uvm/object/aobj.h"

inline constexpr unsigned UAO_CLUSTER = 16; /* pages */
inline constexpr std::uint64_t UAO_ARRAY_MAX = 4 * UAO_CLUSTER;
inline constexpr int UAO_FLAG_SWAPLESS = 0x8;

/* The swap slots of consecutive pages; exists while there are any. */
struct uao_swhash_elt {
    list_link<uao_swhash_elt> link;
    std::uint64_t cluster;
    unsigned count; /* slots that are not 0 */
    int clslots[UAO_CLUSTER];
};

using uao_swhash = list<uao_swhash_elt, &uao_swhash_elt::link>;

struct aobj {
    uvm_object u_obj; /* first: an aobj is found from its object */
    std::uint64_t u_pagecount;
    int u_aflags;
    int *u_slotarray; /* up to UAO_ARRAY_MAX pages; else the hash table */
    uao_swhash *u_slothash;
    unsigned long u_slothashmask;
    list_link<aobj> u_aobjlink;
    int u_freelistidx; /* VM_NFREELIST: any */
};

inline aobj *uao_of(uvm_object *uobj)
{
    return reinterpret_cast<aobj *>(uobj);
}

void uao_slots_init();
void uao_slots_create(aobj *);
void uao_slots_destroy(aobj *);

/* Any page whose slot is in the range. */
bool uao_find_in_swap(const aobj *, int first_slot, int end_slot, std::uint64_t *page_index);
