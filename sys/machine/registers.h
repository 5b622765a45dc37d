/* The registers of a program, as debuggers and core files have them. */
#pragma once

#include "arch/velmora/process_machdep.h"
