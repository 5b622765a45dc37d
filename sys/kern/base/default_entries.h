/*
 * Routines for slots and entry points behind which there is nothing: each gives one answer,
 * whatever it is asked. Many more names are bound to them, so that a caller finds the name
 * of its own interface; a feature that is built brings its own routine, which wins.
 */
#pragma once

#include <cstdint>

extern "C" {
int enodev();
int enxio();
int enoioctl(); /* the device does not know the request */
int enosys();
int eopnotsupp();
void voidop();
int nullop();
void *nullret();

/* This processor's port never preempts the kernel at an arbitrary point. */
bool cpu_kpreempt_enter(std::uintptr_t where, int level);
void cpu_kpreempt_exit(std::uintptr_t where);
bool cpu_kpreempt_disabled();
}
