/*
 * Builds the table of system calls at compile time from abi/syscalls.def, which is included once
 * to declare the handlers, once to fill `sysent` and once to mark the slots of modules. The text
 * of a call's arguments becomes its word count and flags, and a text that breaks the rules stops
 * the build. `sysent` stays writable, because modules store their handlers there; the bits are
 * constant and tell which default belongs back.
 */
#include "kern/syscall/sysent.h"
#include <array>
#include <string_view>

/* The handlers have records of arguments of their own; here they all look the same. */
extern "C" {
#define CALL(number, name, handler, arguments) sy_call_t handler;
#define SLOT(number, name, arguments)
#include "abi/syscalls.def"
#undef CALL
#undef SLOT
}

/* Cannot be called at compile time, so that reaching it stops the compiler. */
void not_a_call(const char *why);

static consteval struct sysent sysent_entry(std::string_view arguments, sy_call_t *handler)
{
    struct sysent entry = {.sy_call = handler};
    bool wide = false;

    // `i` counts arguments and `sy_narg` words. In "fd, pad, offset:64" the offset has place 2 and
    // brings the words from 2 to 4.
    for (unsigned i = 0; !arguments.empty(); i++) {
        std::size_t end = arguments.find(", ");
        std::string_view argument = arguments.substr(0, end);
        arguments.remove_prefix(end == arguments.npos ? arguments.size() : end + 2);

        if (argument.ends_with("[8]"))
            entry.sy_narg += 7;
        if (argument.starts_with('*'))
            entry.sy_flags |= SYCALL_ARG_PTR;
        if (argument.ends_with(":64")) {
            wide = true;
            if (entry.sy_narg++ % 2 != 0)
                not_a_call("a 64-bit argument needs a word of padding before it");
            // Added, not or'ed, because this is a counter: two wide arguments give 0x2000.
            entry.sy_flags += SYCALL_NARGS64;
            entry.sy_flags |= SYCALL_ARG0_64 << i;
        }
        entry.sy_narg++;
    }
    if (wide) /* a record with one is aligned to it */
        entry.sy_narg += entry.sy_narg % 2;
    if (entry.sy_narg > SYS_MAXARGS)
        not_a_call("too many arguments");
    entry.sy_argsize = entry.sy_narg * 4;
    return entry;
}

static consteval auto all_calls()
{
    std::array<struct sysent, SYS_NSYSENT> table;

    // Numbers that the list leaves out keep this entry.
    table.fill(sysent_entry("", sys_nosys));
#define CALL(number, name, handler, arguments) table[number] = sysent_entry(arguments, handler);
#define SLOT(number, name, arguments)          table[number] = sysent_entry(arguments, sys_nomodule);
#include "abi/syscalls.def"
#undef CALL
#undef SLOT
    table[SYS_syscall].sy_flags |= SYCALL_INDIRECT;
    table[SYS___syscall].sy_flags |= SYCALL_INDIRECT;
    table[SYS_lseek].sy_flags |= SYCALL_RET_64;
    return table;
}

static consteval auto slots()
{
    std::array<std::uint32_t, SYS_NSYSENT / 32> bits = {};

#define CALL(number, name, handler, arguments)
#define SLOT(number, name, arguments) bits[number / 32] |= 1u << number % 32;
#include "abi/syscalls.def"
#undef CALL
#undef SLOT
    return bits;
}

constinit std::array<struct sysent, SYS_NSYSENT> sysent = all_calls();
constinit const std::array<std::uint32_t, SYS_NSYSENT / 32> sysent_nomodbits = slots();

int sys_nomodule(lwp *l, const void *arguments, register_t *results)
{
    return sys_nosys(l, arguments, results);
}
