/*
 * Finds test programs by a linear strcmp() search of the table between the linker's start and stop
 * symbols of section "programs".
 */
#include "kern/test/programs.h"
#include "lib/libkern/string.h"
#include <span>

extern const program __start_programs[], __stop_programs[];

std::span<const program> all_programs()
{
    return {__start_programs, __stop_programs};
}

const program *find_program(const char *name)
{
    for (const program &p : all_programs())
        if (strcmp(p.name, name) == 0)
            return &p;
    return nullptr;
}
