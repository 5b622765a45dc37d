/* What physical maps need of the processor; see machine/md.h. */
#pragma once

#include "arch/mips/mmu/pmap_md.h"
