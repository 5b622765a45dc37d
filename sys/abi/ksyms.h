/* The symbol device: an ELF file with the kernel's symbols, and questions about single ones. */
#pragma once

#include "abi/elf.h"
#include "kern/base/user_ptr.h"

/* Any symbol, of which a global one is preferred. Only of global ones the value alone is told. */
struct ksyms_gsymbol {
    user_ptr<const char> kg_name;
    elf32_symbol kg_sym; /* out */
};

struct ksyms_gvalue {
    user_ptr<const char> kv_name;
    std::uint64_t kv_value; /* out */
};

/* The older form: the result goes to an address. */
struct ksyms_ogsymbol {
    user_ptr<const char> kg_name;
    user_ptr<void> kg_result; /* a symbol, or a word */
};

enum : std::uint32_t {
    KSYMS_GETSYMBOL_OLD = 0x80086c01,
    KSYMS_GETVALUE_OLD = 0x80086c02,
    KSYMS_GETSIZE = 0x40046c03, /* int: of the file */
    KSYMS_GETVALUE = 0xc0106c04,
    KSYMS_GETSYMBOL = 0xc0146c05,
};

static_assert(sizeof(ksyms_gsymbol) == 0x14 && sizeof(ksyms_gvalue) == 0x10);
