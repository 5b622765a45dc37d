/* The processor's name, as start-up found it; reported at start and through sysctl. */
#pragma once

#include "kern/base/printf.h"

extern "C" {
void cpu_setmodel(const char *format, ...) PRINTF_LIKE(1, 2);
const char *cpu_getmodel();
}
