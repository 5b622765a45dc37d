/*
 * What stands where an assertion failed: an instruction that traps, then what to say. It takes no
 * register from the function around it, and is no call, so that assertions cost next to nothing.
 * When the kernel is already about to stop, trap() goes on behind it.
 */
#pragma once

#define ASSERTION_TRAP_CODE 0x2a5
#define ASSERTION_FAILED(text, file, line)                                                         \
    ({                                                                                             \
        asm volatile("teq $0, $0, %3\n\t.word %0, %1, %2" ::"i"(text), "i"(file), "i"(line),       \
                     "i"(ASSERTION_TRAP_CODE)                                                      \
                     : "memory");                                                                  \
    })

/* The same, as trap() finds it. */
struct failed_assertion {
    unsigned instruction;
    const char *text;
    const char *file;
    int line;
};
inline constexpr unsigned ASSERTION_INSTRUCTION = 0x34 | ASSERTION_TRAP_CODE << 6;
