/* The current thread stands in a register for as long as the kernel runs. */
#pragma once

struct lwp;

extern "C" {
register lwp *curlwp asm("$24");
}
