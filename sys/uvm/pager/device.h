/* The pager of devices whose memory can be mapped. */
#pragma once

#include "uvm/object/object.h"

extern "C" const uvm_pagerops uvm_deviceops;
