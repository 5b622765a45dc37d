/* The pager of devices whose memory can be mapped. */
#pragma once

#include "uvm/uvm_object.h"

extern "C" const uvm_pagerops uvm_deviceops;
