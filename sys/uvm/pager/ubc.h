/* The buffer cache's windows: parts of files, mapped into the kernel. */
#pragma once

#include "uvm/object/object.h"

extern "C" {
extern const uvm_pagerops ubc_pager;
extern int ubc_nwins;
extern int ubc_winshift; /* a window's size, as a power of two */

void ubc_purge(uvm_object *); /* forget the windows of an object that goes */
}
