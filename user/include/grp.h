/*
 * Declares the call that replaces the process's whole list of supplementary groups.
 */
#pragma once

#include "abi/types.h"

extern "C" int setgroups(int count, const gid_t *);
