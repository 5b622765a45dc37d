/* The one place that says which processor this kernel is built for. */
#pragma once

#include "arch/mips/mips/interrupts_off.h"
#include "arch/mips/mips/md_records.h"
