#pragma once

#include "abi/resource.h"

extern "C" {
int getrlimit(int resource, rlimit *);
int setrlimit(int resource, const rlimit *);
}
