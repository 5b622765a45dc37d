/*
 * The numbers of the system calls.
 *
 * A program puts the number into register v0 and the arguments into a0 to a3, the rest from
 * the sixteenth byte of its stack on. Afterwards a3 tells whether the call failed: then v0
 * has the error number, otherwise v0 and v1 have the results.
 */
#pragma once

enum : int {
#define CALL(number, name, handler, arguments) SYS_##name = number,
#define SLOT(number, name, arguments)          SYS_##name = number,
#include "abi/syscalls.def"
#undef CALL
#undef SLOT
    SYS_NSYSENT = 512,
};
