/*
 * Declares priorities and limits. A priority can itself be -1, so that result alone proves no
 * error.
 */
#pragma once

#include "abi/resource.h"

extern "C" {
int getpriority(int which, int who);
int setpriority(int which, int who, int nice);
int getrlimit(int resource, rlimit *);
int setrlimit(int resource, const rlimit *);
}
