/*
 * Joins the strings from literals at compile time, so BOARD_NAME must itself be a string literal.
 */
#include "kern/base/version.h"

#define OSTYPE    "Quarix"
#define OSRELEASE "1.0"

const char copyright[] = "Copyright (c) 2026 The Quarix project.\n\n";
const char kernel_ident[] = BOARD_NAME;
const char version[] = OSTYPE " " OSRELEASE " (" BOARD_NAME ")\n";
const char ostype[] = OSTYPE;
const char osrelease[] = OSRELEASE;
