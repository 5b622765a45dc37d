/* This and machine/pmap_md.h are the places that say which processor this kernel is built for. */
#pragma once

#include "arch/mips/mips/interrupts_off.h"
#include "arch/mips/mips/md_records.h"
