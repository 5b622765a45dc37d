/* What programs of older systems are told of swap: a module answers. */
#pragma once

#include "abi/swap.h"
#include "kern/base/user_ptr.h"
#include "kern/module/hook.h"

struct sys_swapctl_args;

extern module_hook<int(const sys_swapctl_args *, register_t *)> uvm_swap_stats13;
extern module_hook<int(const sys_swapctl_args *, register_t *)> uvm_swap_stats50;

/*
 * Copy a record for each device, at most `misc`, each `length` bytes long. `convert`, if given,
 * writes another form of the record over it.
 */
extern "C" int uvm_swap_stats(user_ptr<char>, int misc, void (*convert)(void *, const swapent *),
                              std::size_t length, register_t *count);
