/* `interrupts_off`: keeps every interrupt out for a scope of a few instructions. */
#pragma once

#include "arch/mips/trap/interrupts_off.h"
