/* The pager of devices whose memory can be mapped. */
#pragma once

#include "abi/types.h"
#include "uvm/object/object.h"

extern "C" {
extern const uvm_pagerops uvm_deviceops;
/* The object of a part of a device's memory. Null: it cannot be mapped so. */
uvm_object *udv_attach(dev_t, vm_prot_t, voff_t, vsize_t);
}
