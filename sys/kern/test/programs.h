/* User programs that the test images carry in their own data; the root file system has them in /bin. */
#pragma once

#ifdef __ASSEMBLER__

#define PROGRAM(name, file) program name, file

    .macro program name, file
    .section .rodata.programs, "a"
1:  .asciz  "\name"
    .balign 8
2:  .incbin "\file"
3:  .section programs, "a"
    .word   1b, 2b, 3b - 2b
    .endm

#else

#include <cstdint>
#include <span>

struct program {
    const char *name;
    const char *contents;
    std::uint32_t size;
};

const program *find_program(const char *name); /* null: there is none */
std::span<const program> all_programs();

/*
 * Run a program with the console as its descriptors 0 to 2 until it ends; arguments and
 * environment end with a null. Returns what wait() tells of it, or minus an error number.
 */
int run_program(const program *, const char *const *argv, const char *const *envp);

#endif
