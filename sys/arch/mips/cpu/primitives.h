/* Small routines that want assembler. */
#pragma once

extern "C" {
/* One whole page, aligned. */
void mips_pagecopy(void *to, const void *from);
void mips_pagezero(void *);

void mips_wait_idle(); /* the idle step: until an interrupt came */
void stacktrace();     /* of the caller, on the console */
}
