/* Kernel memory that is reached without translation: where it is in physical memory. */
#pragma once

#include "abi/types.h"

extern "C" std::uint64_t pmap_md_pool_vtophys(vaddr_t);
