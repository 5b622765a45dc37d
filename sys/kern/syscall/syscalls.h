/* The two calls that make another one, whose number is their first argument. */
#pragma once

#include "kern/syscall/sysent.h"

extern "C" sy_call_t sys_syscall, sys___syscall;
