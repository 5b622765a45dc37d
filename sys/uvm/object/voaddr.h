/*
 * What stands behind an address, however many maps show it: an object or an anon, and where in
 * it. Futexes that processes share are found by it.
 */
#pragma once

#include "uvm/object/object.h"

struct vm_map;

struct uvm_voaddr {
    std::uintptr_t object; /* the address of the anon or object, with its type in the low bits */
    voff_t offset;
};

enum : std::uintptr_t {
    UVM_VOADDR_TYPE_UOBJ = 1,
    UVM_VOADDR_TYPE_ANON = 2,
    UVM_VOADDR_TYPE_MASK = 3,
};

extern "C" {
/* True: what stands there is held until it is released. */
bool uvm_voaddr_acquire(vm_map *, vaddr_t, uvm_voaddr *);
void uvm_voaddr_release(uvm_voaddr *);
int uvm_voaddr_compare(const uvm_voaddr *, const uvm_voaddr *); /* -1, 0 or 1 */
}

/*
 * Only this map shows what is written at the address: a fork copies it. Which of both sides gets
 * the copy depends on who writes first, so nothing behind the address identifies it.
 */
bool uvm_is_private(vm_map *, vaddr_t);
