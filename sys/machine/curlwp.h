/* `curlwp`, the current thread, stands in a register for as long as the kernel runs. */
#pragma once

#include "arch/mips/cpu/curlwp.h"
