/*
 * What stands where an assertion failed: an instruction that traps, then what to say. It takes no
 * register from the function around it, and is no call, so that assertions cost next to nothing.
 * The words behind the instruction are `failed_assertion`; trap() goes on after them when the
 * kernel is already about to stop.
 */
#pragma once

#define ASSERTION_FAILED(text, file, line)                                                         \
    ({                                                                                             \
        asm volatile("teq $0, $0, 0x2a5\n\t.word %0, %1, %2" ::"i"(text), "i"(file), "i"(line)     \
                     : "memory");                                                                  \
    })
