/* How instructions are encoded: the fields that name an operation. */
#pragma once

#include <cstdint>

/* Bits 26 to 31. */
enum mips_opcode : std::uint32_t {
    OP_SPECIAL = 0, /* bits 0 to 5 say which */
    OP_REGIMM = 1,  /* bits 16 to 20 do */
    OP_J = 2,
    OP_JAL = 3,
    OP_BEQ = 4,
    OP_BNE = 5,
    OP_BLEZ = 6,
    OP_BGTZ = 7,
    OP_ORI = 13,
    OP_LUI = 15,
    OP_COP0 = 16,
    OP_COP1 = 17,
    OP_BEQL = 20,
    OP_BNEL = 21,
    OP_BLEZL = 22,
    OP_BGTZL = 23,
    OP_LW = 35,
    OP_SW = 43,
};

/* Bits 0 to 5 of OP_SPECIAL. */
enum mips_function : std::uint32_t {
    FN_SLL = 0,
    FN_JR = 8,
    FN_JALR = 9,
    FN_AND = 36,
};
