/* The kernel's own symbols, by name and by address. */
#pragma once

/* How to search. */
enum : int {
    KSYMS_GLOBAL = 0,
    KSYMS_NEAREST = 0x1, /* by address: the nearest one below */
    KSYMS_EXACT = 0x2,
    KSYMS_FUNC = 0x40,
    KSYMS_ANYTYPE = 0x80,
};

extern "C" {
/* The value of a symbol, of one module or of any (null). ENOENT. */
int ksyms_getval(const char *module, const char *symbol, unsigned long *value, int flags);
}
