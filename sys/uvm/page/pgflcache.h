/*
 * Where free pages would be kept for each CPU, in front of the shared lists. With one CPU
 * there is nothing to win: nothing is ever kept, and the calls compile to nothing.
 */
#pragma once

#include "uvm/page/page.h"

inline void uvm_pgflcache_init() {}
inline void uvm_pgflcache_start() {}
inline void uvm_pgflcache_pause() {} /* no page may be missing from the lists */
inline void uvm_pgflcache_resume() {}
inline void uvm_pgflcache_fill(int, unsigned) {}
inline vm_page *uvm_pgflcache_alloc(int, unsigned *)
{
    return nullptr;
}
inline bool uvm_pgflcache_free(vm_page *)
{
    return false;
}
