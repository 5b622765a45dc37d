/* Reading files before they are asked for. */
#pragma once

#include "uvm/object/object.h"

extern "C" {
/* Begin to read a part of an object, at most 1 MiB of it. Always 0. */
int uvm_readahead(uvm_object *, voff_t offset, std::size_t size);
}
