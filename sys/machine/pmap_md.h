/* What physical maps need of the processor; see machine/md.h. */
#pragma once

#include "arch/mips/mips/pmap_md.h"
