/* The console's redirection: `constty` (kern/print/kprintf.h) is read under this. */
#pragma once

struct pserialize;

extern pserialize *constty_psz;
