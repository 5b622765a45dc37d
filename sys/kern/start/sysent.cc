/*
 * Builds the system call table while compiling, from the one list in abi/syscalls.def. The list is
 * included several times, each time with other meanings for CALL and SLOT: to declare the
 * handlers, to check their argument types, to fill the table and to mark the slots kept for
 * modules. A new call therefore needs its line in the list and a handler declared in one of the
 * headers below.
 */
#include "kern/syscall/sysent.h"
#include "dev/random/syscalls.h"
#include "io/descriptor/syscalls.h"
#include "io/event/syscalls.h"
#include "io/socket/calls/syscalls.h"
#include "kern/entropy/syscalls.h"
#include "kern/exec/syscalls.h"
#include "kern/futex/syscalls.h"
#include "kern/module/syscalls.h"
#include "kern/process/syscalls.h"
#include "kern/sched/syscalls.h"
#include "kern/signal/syscalls.h"
#include "kern/start/syscalls.h"
#include "kern/syscall/record.h"
#include "kern/syscall/syscalls.h"
#include "kern/sysctl/syscalls.h"
#include "kern/thread/syscalls.h"
#include "kern/time/syscalls.h"
#include "kern/trace/syscalls.h"
#include "machine/syscalls.h"
#include "uvm/mman/syscalls.h"
#include "uvm/swap/syscalls.h"
#include "vfs/calls/syscalls.h"
#include <array>

/* A misspelt handler, or one that no `syscalls.h` declares, must not build. */
extern "C" {
/* The same functions once more, as the table has them: without the types of their arguments. */
#define CALL(number, name, handler, arguments) sy_call_t entry_of_##handler asm(#handler);
#define SLOT(number, name, arguments)
#include "abi/syscalls.def"
#undef CALL
#undef SLOT
}

// The size is in bytes of 4-byte words, so 3 words make 12.
static consteval struct sysent sysent_entry(const call_arguments &arguments, sy_call_t *handler)
{
    struct sysent entry = {
        .sy_narg = std::uint16_t(arguments.words),
        .sy_argsize = std::uint16_t(arguments.words * 4),
        .sy_call = handler,
    };

    for (unsigned i = 0; i < arguments.count; i++) {
        if (arguments.kinds[i] == call_arguments::ADDRESS)
            entry.sy_flags |= SYCALL_ARG_PTR;
        if (arguments.kinds[i] == call_arguments::WIDE) {
            // Added and not or-ed: this part of the flags is a counter of wide arguments. The next
            // line marks which ones, by their place among the arguments and not by word.
            entry.sy_flags += SYCALL_NARGS64;
            entry.sy_flags |= SYCALL_ARG0_64 << i;
        }
    }
    return entry;
}

/* What each handler takes is what the list says. */
#define CALL(number, name, handler, arguments)                                                     \
    static_assert(takes<call_arguments(arguments)>(handler),                                       \
                  #handler " does not take what abi/syscalls.def says");
#define SLOT(number, name, arguments)
#include "abi/syscalls.def"
#undef CALL
#undef SLOT

static consteval auto all_calls()
{
    std::array<struct sysent, SYS_NSYSENT> table;

    // Numbers that the list leaves out keep this entry, so calling them ends in sys_nosys.
    table.fill(sysent_entry({""}, sys_nosys));
#define CALL(number, name, handler, arguments)                                                     \
    table[number] = sysent_entry({arguments}, entry_of_##handler);
#define SLOT(number, name, arguments) table[number] = sysent_entry({arguments}, sys_nomodule);
#include "abi/syscalls.def"
#undef CALL
#undef SLOT
    // These flags must follow the list, whose assignments replace whole entries.
    table[SYS_syscall].sy_flags |= SYCALL_INDIRECT;
    table[SYS___syscall].sy_flags |= SYCALL_INDIRECT;
    table[SYS_lseek].sy_flags |= SYCALL_RET_64;
    return table;
}

static consteval auto slots()
{
    std::array<std::uint32_t, SYS_NSYSENT / 32> bits = {};

#define CALL(number, name, handler, arguments)
// Number 70 sets bit 6 of word 2.
#define SLOT(number, name, arguments) bits[number / 32] |= 1u << number % 32;
#include "abi/syscalls.def"
#undef CALL
#undef SLOT
    return bits;
}

// The table stays writable at run time, while the map of module slots is const.
constinit std::array<struct sysent, SYS_NSYSENT> sysent = all_calls();
constinit const std::array<std::uint32_t, SYS_NSYSENT / 32> sysent_nomodbits = slots();

// Answers like sys_nosys, but its own address tells a module's empty slot from a number without
// any call.
int sys_nomodule(lwp *l, const void *arguments, register_t *results)
{
    return sys_nosys(l, arguments, results);
}
