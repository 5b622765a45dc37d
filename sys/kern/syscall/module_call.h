/*
 * The calls that a module brings along, checked against the list of all calls like those of the
 * table itself.
 *
 *     static constexpr syscall_patch lease_calls[] = {module_call<SYS_lease, sys_lease>, {}};
 */
#pragma once

#include "kern/syscall/record.h"

/* As abi/syscalls.def has them. */
consteval call_arguments arguments_of_slot(unsigned number)
{
    switch (number) {
#define CALL(number, name, handler, arguments)
#define SLOT(number, name, arguments)                                                              \
    case number:                                                                                   \
        return {arguments};
#include "abi/syscalls.def"
#undef CALL
#undef SLOT
    }
    not_a_call("no module brings a call of this number");
    return {""};
}

template <auto handler, class Record>
int enter_module_call(lwp *l, const void *arguments, register_t *results)
{
    return handler(l, static_cast<const Record *>(arguments), results);
}

template <auto handler, class Record>
consteval sy_call_t *without_record(int (*)(lwp *, const Record *, register_t *))
{
    return enter_module_call<handler, Record>;
}

template <unsigned number, auto handler>
    requires(takes<arguments_of_slot(number)>(handler))
constexpr syscall_patch module_call = {number, 0, without_record<handler>(handler)};
