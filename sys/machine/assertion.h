/* ASSERTION_FAILED(text, file, line): report it, and go on if that does not stop the kernel. */
#pragma once

#include "arch/mips/trap/assertion.h"
