/*
 * Keeps the current thread's pointer in a register, readable without a load.
 */
#pragma once

struct lwp;

extern "C" {
register lwp *curlwp asm("$24");
}
