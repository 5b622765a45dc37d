/* Running programs. */
#pragma once

#include "kern/sync/rwlock.h"

extern "C" {
/* Read-held by every exec; what must not change under one takes it as a writer. */
extern krwlock exec_lock;
}
