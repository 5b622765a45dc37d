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
    OP_ADDI = 8,
    OP_ADDIU = 9,
    OP_SLTI = 10,
    OP_SLTIU = 11,
    OP_ANDI = 12,
    OP_ORI = 13,
    OP_XORI = 14,
    OP_LUI = 15,
    OP_COP0 = 16,
    OP_COP1 = 17, /* floating point */
    OP_BEQL = 20,
    OP_BNEL = 21,
    OP_BLEZL = 22,
    OP_BGTZL = 23,
    OP_SPECIAL2 = 28, /* bits 0 to 5 */
    OP_SPECIAL3 = 31,
    OP_LB = 32,
    OP_LH = 33,
    OP_LWL = 34,
    OP_LW = 35,
    OP_LBU = 36,
    OP_LHU = 37,
    OP_LWR = 38,
    OP_SB = 40,
    OP_SH = 41,
    OP_SWL = 42,
    OP_SW = 43,
    OP_SWR = 46,
    OP_LL = 48,
    OP_LWC1 = 49,
    OP_PREF = 51,
    OP_LDC1 = 53,
    OP_SC = 56,
    OP_SWC1 = 57,
    OP_SDC1 = 61,
};

/* Bits 0 to 5 of OP_SPECIAL. */
enum mips_function : std::uint32_t {
    FN_SLL = 0,
    FN_SRL = 2,
    FN_SRA = 3,
    FN_SLLV = 4,
    FN_SRLV = 6,
    FN_SRAV = 7,
    FN_JR = 8,
    FN_JALR = 9,
    FN_MOVZ = 10,
    FN_MOVN = 11,
    FN_SYNC = 15,
    FN_MFHI = 16,
    FN_MTHI = 17,
    FN_MFLO = 18,
    FN_MTLO = 19,
    FN_MULT = 24,
    FN_MULTU = 25,
    FN_DIV = 26,
    FN_DIVU = 27,
    FN_ADD = 32,
    FN_ADDU = 33,
    FN_SUB = 34,
    FN_SUBU = 35,
    FN_AND = 36,
    FN_OR = 37,
    FN_XOR = 38,
    FN_NOR = 39,
    FN_SLT = 42,
    FN_SLTU = 43,
    FN_TGE = 48,
    FN_TGEU = 49,
    FN_TLT = 50,
    FN_TLTU = 51,
    FN_TEQ = 52,
    FN_TNE = 54,
};

/* The same of OP_SPECIAL2 and OP_SPECIAL3. */
enum mips_function2 : std::uint32_t {
    FN2_MADD = 0,
    FN2_MADDU = 1,
    FN2_MUL = 2,
    FN2_MSUB = 4,
    FN2_MSUBU = 5,
    FN2_CLZ = 32,
    FN2_CLO = 33,
};

enum mips_function3 : std::uint32_t {
    FN3_EXT = 0,
    FN3_INS = 4,
    FN3_LX = 10,
    FN3_BSHFL = 32,
    FN3_RDHWR = 59,
};

/* The register that RDHWR is asked for most. */
inline constexpr std::uint32_t HWR_THREAD_POINTER = 29;
