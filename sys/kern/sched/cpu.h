/* The CPUs of this machine. */
#pragma once

#include "kern/sched/cpu_model.h"

extern "C" {
extern int ncpu;       /* attached */
extern int ncpuonline; /* taking threads */
}
