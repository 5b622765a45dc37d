/* Process accounting, as the end of a process sees it. */
#pragma once

#include "abi/acct.h"

struct lwp;

extern "C" {
void acct_init();
int acct_process(lwp *); /* of the thread's process, which ends: its record */
}
