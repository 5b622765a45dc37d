/*
 * Where the compiler's checks for undefined behaviour end in the test image. The first one
 * that strikes stops the system; the trace of the panic shows how it came there.
 */
#include "kern/base/assert.h"
#include "kern/base/system.h"

/* Every description of a check starts with the place. */
struct checked_place {
    const char *file;
    std::uint32_t line;
    std::uint32_t column;
};

[[gnu::cold, gnu::no_sanitize_undefined]] static void report(const checked_place *place,
                                                             const char *kind)
{
    if (!panicstr)
        panic("undefined behaviour: %s at %s:%u:%u", kind, place->file, place->line, place->column);
}

/* The compiler passes the values that were checked as well; nobody needs them. */
#define HANDLER(name, kind)                                                                        \
    extern "C" void __ubsan_handle_##name(const checked_place *place)                              \
    {                                                                                              \
        report(place, kind);                                                                       \
    }

HANDLER(add_overflow, "signed addition overflows")
HANDLER(sub_overflow, "signed subtraction overflows")
HANDLER(mul_overflow, "signed multiplication overflows")
HANDLER(negate_overflow, "negation overflows")
HANDLER(divrem_overflow, "division by zero or overflow")
HANDLER(shift_out_of_bounds, "shift by more than the type has bits")
HANDLER(out_of_bounds, "index outside the array")
HANDLER(pointer_overflow, "pointer arithmetic wraps")
HANDLER(type_mismatch_v1, "null or misaligned pointer, or too small an object")
HANDLER(load_invalid_value, "a value that its type does not have")
HANDLER(vla_bound_not_positive, "array length not positive")
HANDLER(nonnull_arg, "null argument where none is allowed")
HANDLER(invalid_builtin, "zero argument of a bit count")
HANDLER(builtin_unreachable, "unreachable code reached")
HANDLER(missing_return, "function ends without a result")

extern "C" void __ubsan_handle_nonnull_return_v1(const void *, const checked_place *place)
{
    report(place, "null result where none is allowed");
}
