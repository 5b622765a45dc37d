/* Instructions as the processor's manual writes them, one form for each kind of operands. */
#include "arch/mips/ddb/machine.h"
#include "kern/base/printf.h"

// Indexed by the top six bits of the word, so each name must keep its place. Placeholders carry
// their number in octal: "op34" is entry 28.
static constexpr const char *op_name[64] = {
    "spec",  "regimm", "j",     "jal",    "beq",  "bne",  "blez", "bgtz", "addi", "addiu", "slti",
    "sltiu", "andi",   "ori",   "xori",   "lui",  "cop0", "cop1", "cop2", "cop3", "beql",  "bnel",
    "blezl", "bgtzl",  "daddi", "daddiu", "ldl",  "ldr",  "op34", "op35", "op36", "op37",  "lb",
    "lh",    "lwl",    "lw",    "lbu",    "lhu",  "lwr",  "lwu",  "sb",   "sh",   "swl",   "sw",
    "sdl",   "sdr",    "swr",   "cache",  "ll",   "lwc1", "lwc2", "lwc3", "lld",  "ldc1",  "ldc2",
    "ld",    "sc",     "swc1",  "swc2",   "swc3", "scd",  "sdc1", "sdc2", "sd",
};

// Indexed by the low six bits when the opcode is 0, with placeholders in octal again: "spec50" is
// entry 40. Rotations share their entries with the right shifts, and name_of_special() tells them
// apart.
static constexpr const char *spec_name[64] = {
    "sll",    "movc1",  "srl",  "sra",  "sllv",    "spec05", "srlv",   "srav",
    "jr",     "jalr",   "movz", "movn", "syscall", "break",  "spec16", "sync",
    "mfhi",   "mthi",   "mflo", "mtlo", "dsllv",   "spec25", "dsrlv",  "dsrav",
    "mult",   "multu",  "div",  "divu", "dmult",   "dmultu", "ddiv",   "ddivu",
    "add",    "addu",   "sub",  "subu", "and",     "or",     "xor",    "nor",
    "spec50", "spec51", "slt",  "sltu", "dadd",    "daddu",  "dsub",   "dsubu",
    "tge",    "tgeu",   "tlt",  "tltu", "teq",     "spec65", "tne",    "spec67",
    "dsll",   "spec71", "dsrl", "dsra", "dsll32",  "spec75", "dsrl32", "dsra32",
};

// Indexed by the rt field, which selects the operation under opcode 1. Entry 31 is not reached,
// because disassemble_regimm() deals with synci first.
static constexpr const char *regimm_name[32] = {
    "bltz",   "bgez",   "bltzl",   "bgezl",   "?",        "?", "?",    "?",
    "tgei",   "tgeiu",  "tlti",    "tltiu",   "teqi",     "?", "tnei", "?",
    "bltzal", "bgezal", "bltzall", "bgezall", "?",        "?", "?",    "?",
    "?",      "?",      "?",       "?",       "bposge32", "?", "?",    "?",
};

// Indexed by the low six bits. Placeholders here count in hexadecimal, unlike those above: "fop23"
// is entry 35.
static constexpr const char *cop1_name[64] = {
    "fadd",    "fsub",      "fmpy",     "fdiv",     "fsqrt",    "fabs",     "fmov",     "fneg",
    "fop08",   "fop09",     "fop0a",    "fop0b",    "fop0c",    "fop0d",    "fop0e",    "fop0f",
    "fop10",   "fop11",     "fop12",    "fop13",    "fop14",    "fop15",    "fop16",    "fop17",
    "fop18",   "fop19",     "fop1a",    "fop1b",    "fop1c",    "fop1d",    "fop1e",    "fop1f",
    "fcvts",   "fcvtd",     "fcvte",    "fop23",    "fcvtw",    "fop25",    "fop26",    "fop27",
    "fop28",   "fop29",     "fop2a",    "fop2b",    "fop2c",    "fop2d",    "fop2e",    "fop2f",
    "fcmp.f",  "fcmp.un",   "fcmp.eq",  "fcmp.ueq", "fcmp.olt", "fcmp.ult", "fcmp.ole", "fcmp.ule",
    "fcmp.sf", "fcmp.ngle", "fcmp.seq", "fcmp.ngl", "fcmp.lt",  "fcmp.nge", "fcmp.le",  "fcmp.ngt",
};

// Indexed by the low four bits of rs, which is 16 or more for arithmetic: 16 gives "s", 17 gives
// "d" and 20 gives "w".
static constexpr const char *fmt_name[16] = {
    "s",    "d",    "e",    "fmt3", "w",    "fmt5", "fmt6", "fmt7",
    "fmt8", "fmt9", "fmta", "fmtb", "fmtc", "fmtd", "fmte", "fmtf",
};

static constexpr const char *reg_name[32] = {
    "zero", "at", "v0", "v1", "a0", "a1", "a2", "a3", "t0", "t1", "t2",
    "t3",   "t4", "t5", "t6", "t7", "s0", "s1", "s2", "s3", "s4", "s5",
    "s6",   "s7", "t8", "t9", "k0", "k1", "gp", "sp", "s8", "ra",
};

// Indexed by the register number alone; the select number plays no part. Some names differ from
// those in the register dump: "tlbhi" here is "entryhi" there.
static constexpr const char *c0_reg[32] = {
    "index",    "random",  "tlblo0",  "tlblo1",   "context",  "pagemask", "wired",     "hwrena",
    "badvaddr", "count",   "tlbhi",   "compare",  "status",   "cause",    "epc",       "prid",
    "config",   "lladdr",  "watchlo", "watchhi",  "xcontext", "cp0r21",   "osscratch", "debug",
    "depc",     "perfcnt", "ecc",     "cacheerr", "taglo",    "taghi",    "errepc",    "desave",
};

// For groups with few members: a list of pairs instead of a table of 64 with gaps.
struct named_function {
    unsigned char function;
    const char *name;
};

static constexpr named_function c0_opname[] = {
    {1, "tlbr"}, {2, "tlbwi"}, {6, "tlbwr"}, {8, "tlbp"}, {16, "rfe"}, {24, "eret"},
};

static constexpr named_function spec2_name[] = {
    {0, "madd"}, {1, "maddu"}, {2, "mul"},   {4, "msub"},  {5, "msubu"},
    {32, "clz"}, {33, "clo"},  {36, "dclz"}, {37, "dclo"}, {63, "sdbbp"},
};

static constexpr named_function spec3_name[] = {
    {0, "ext"},    {1, "dextm"},   {2, "dextu"},  {3, "dext"},   {4, "ins"},     {5, "dinsm"},
    {6, "dinsu"},  {7, "dins"},    {25, "lwle"},  {26, "lwre"},  {27, "cachee"}, {28, "sbe"},
    {29, "she"},   {30, "sce"},    {31, "swe"},   {32, "bshfl"}, {33, "swle"},   {34, "swre"},
    {35, "prefe"}, {36, "dbshfl"}, {37, "cache"}, {40, "lbue"},  {41, "lhue"},   {44, "lbe"},
    {45, "lhe"},   {46, "lle"},    {47, "lwe"},   {59, "rdhwr"},
};

template <std::size_t N>
static const char *name_in(const named_function (&names)[N], unsigned function)
{
    // A plain search is enough for lists this short. Null means that the function is not listed,
    // and the callers then print its number.
    for (const named_function &n : names)
        if (n.function == function)
            return n.name;
    return nullptr;
}

/* An instruction's fields. */
struct fields {
    // Only word and address are given by the caller; the other members work themselves out from
    // them. Members are initialized in the order of declaration, so word must stay ahead of the
    // fields cut from it, and imm ahead of simm.
    std::uint32_t word;
    std::uint32_t address;
    unsigned op = word >> 26;
    unsigned rs = word >> 21 & 31;
    unsigned rt = word >> 16 & 31;
    unsigned rd = word >> 11 & 31;
    unsigned sa = word >> 6 & 31;
    unsigned function = word & 63;
    unsigned imm = word & 0xffff;
    // The same 16 bits with their sign: 0xfffc is 65532 as imm and -4 as simm.
    int simm = std::int16_t(imm);

    const char *s() const { return reg_name[rs]; }
    const char *t() const { return reg_name[rt]; }
    const char *d() const { return reg_name[rd]; }
};

/* What stands behind the operands: nothing, or the instruction that runs before the jump. */
enum class ending { plain, delay_slot };

// Used for the targets of jumps and branches only, which is why it can answer for the delay slot
// on behalf of its callers.
static ending print_addr(std::uint32_t address)
{
    std::uint32_t offset;
    const char *name;

    db_printf("%#x", address);
    db_symbol_values(db_search_symbol(address, DB_STGY_XTRN, &offset), &name, nullptr);
    if (name) {
        db_printf(" <%s", name);
        // An address right at the symbol is shown without "+0".
        if (offset != 0)
            db_printf("+%#lx", static_cast<unsigned long>(offset));
        db_printf(">");
    }
    return ending::delay_slot;
}

static ending print_target(const fields &i)
{
    // Branches count in instructions from the one in the delay slot. At 0x80001000 an immediate of
    // 0xffff is -1, so the target is 0x80001000 + 4 - 4, the branch itself. The unsigned sum may
    // wrap, which gives the right address for negative distances.
    return print_addr(i.address + 4 + std::uint32_t(i.simm) * 4);
}

// The form for register, register and signed immediate, such as slti; it also takes the opcodes
// for which disassemble() has no case.
static ending print_default(const fields &i)
{
    db_printf("%s\t%s,%s,%d", op_name[i.op], i.t(), i.s(), i.simm);
    return ending::plain;
}

static void print_nop(unsigned sa)
{
    // All of these are shifts of register zero into itself, which change nothing; the shift amount
    // alone tells the processor what is meant. Amounts without a name of their own show up as "nop
    // *".
    db_printf("%s", sa == 0   ? "nop"
                    : sa == 1 ? "ssnop"
                    : sa == 3 ? "ehb"
                    : sa == 5 ? "pause"
                              : "nop *");
}

/* A shift whose other operand has a bit set is a rotation. */
static const char *name_of_special(const fields &i)
{
    // The flag sits in whichever field the shift leaves free: rs when the amount is in the
    // instruction, sa when it comes from a register.
    if (i.function == 2 && i.rs == 1)
        return "rotr";
    if (i.function == 6 && i.sa == 1)
        return "rotrv";
    if (i.function == 58 && i.rs == 1)
        return "drotr";
    if (i.function == 22 && i.sa == 1)
        return "drotrv";
    if (i.function == 62 && i.rs == 1)
        return "drotr32";
    return spec_name[i.function];
}

static ending disassemble_special(const fields &i)
{
    const unsigned f = i.function;

    // The all-zero word is a shift, too, and would come out as "sll zero,zero,0" if this test did
    // not come first.
    if (i.rs == 0 && i.rt == 0 && i.rd == 0 && f == 0) {
        print_nop(i.sa);
        return ending::plain;
    }
    // Adding zero or or-ing with zero only copies rs, so addu and or are shown as a move when rt
    // is register zero.
    if ((f == 33 || f == 37) && i.rt == 0) {
        db_printf("move\t%s,%s", i.d(), i.s());
        return ending::plain;
    }
    db_printf("%s", name_of_special(i));
    switch (f) {
    case 0:
    case 2:
    case 3:
    case 56:
    case 58:
    case 59:
    case 60:
    case 62:
    case 63: /* shifts */
        // The amount is the raw five-bit field. For the forms whose names end in 32 the processor
        // adds 32: "dsll32" with 4 shifts by 36.
        db_printf("\t%s,%s,%d", i.d(), i.t(), i.sa);
        break;
    case 4:
    case 6:
    case 7:
    case 20:
    case 22:
    case 23: /* by a register */
        // The value to shift is in rt and the amount in rs, so the operands stand in another order
        // than in the default case.
        db_printf("\t%s,%s,%s", i.d(), i.t(), i.s());
        break;
    case 8:
    case 9: /* jr, jalr */
        // Bit 10 asks for a hazard barrier along with the jump: 0x03e00008 prints "ra" and
        // 0x03e00408 prints "ra.hb".
        db_printf("\t%s%s", i.s(), i.word & 0x400 ? ".hb" : "");
        return ending::delay_slot;
    case 12: /* syscall */
        break;
    case 13: /* break */
        db_printf("\t%d", i.word >> 16 & 0x3ff);
        break;
    case 15: /* sync */
        if (i.sa != 0)
            db_printf("\t%d", i.sa);
        break;
    case 16:
    case 18: /* mfhi, mflo */
        db_printf("\t%s", i.d());
        break;
    case 17:
    case 19: /* mthi, mtlo */
        db_printf("\t%s", i.s());
        break;
    case 24:
    case 25:
    case 26:
    case 27:
    case 28:
    case 29:
    case 30:
    case 31: /* mult, div */
        db_printf("\t%s,%s", i.s(), i.t());
        break;
    case 48:
    case 49:
    case 50:
    case 51:
    case 52:
    case 54: /* traps */
        // The ten bits between rt and the function are a code for the trap handler; the processor
        // itself ignores them.
        db_printf("\t%s,%s,%#x", i.s(), i.t(), i.word >> 6 & 0x3ff);
        break;
    default:
        db_printf("\t%s,%s,%s", i.d(), i.s(), i.t());
    }
    return ending::plain;
}

static ending disassemble_regimm(const fields &i)
{
    // synci shares the opcode with the branches but takes a base and an offset, and nothing runs
    // in a delay slot after it.
    if (i.rt == 31) {
        db_printf("synci\t%d(%s)", i.simm, i.s());
        return ending::plain;
    }
    db_printf("%s\t%s,", regimm_name[i.rt], i.s());
    // Traps that compare with an immediate. They do not jump, so the number is printed as it is
    // and no delay slot follows.
    if (i.rt >= 8 && i.rt <= 14) {
        db_printf("%d", i.simm);
        return ending::plain;
    }
    return print_target(i);
}

static bool is_conditional_branch(const fields &i)
{
    // Tested before anything else in all three coprocessor groups, since these values of rs mean a
    // branch whatever the function bits hold.
    return i.rs == 8 || i.rs == 12;
}

static ending print_coprocessor_branch(const fields &i)
{
    // The low two bits of the opcode are the coprocessor's number, and bit 16 says which outcome
    // is waited for: opcode 17 with the bit set gives "bc1t".
    db_printf("bc%d%c\t", i.op & 3, i.word & 0x10000 ? 't' : 'f');
    return print_target(i);
}

static ending disassemble_cop0(const fields &i)
{
    if (is_conditional_branch(i))
        return print_coprocessor_branch(i);
    switch (i.rs) {
    case 0:
    case 1:
        db_printf("%s\t%s,%s", i.rs ? "dmfc0" : "mfc0", i.t(), c0_reg[i.rd]);
        return ending::plain;
    case 4:
    case 5:
        db_printf("%s\t%s,%s", i.rs == 5 ? "dmtc0" : "mtc0", i.t(), c0_reg[i.rd]);
        return ending::plain;
    case 11:
        // di and ei have fixed bits besides rs: register 12 with select 0, which makes 0x180 in
        // bits 6 to 15, and zeros in the low five. Bit 5 is what tells them apart. Any other
        // pattern leaves the switch and is looked up by its function.
        if ((i.word >> 6 & 0x3ff) != 0x180 || (i.word & 31) != 0)
            break;
        db_printf("%s", i.word & 0x20 ? "ei" : "di");
        if (i.rt != 0)
            db_printf("\t%s", i.t());
        return ending::plain;
    }
    // eret ends up here and counts as plain, for it has no delay slot.
    if (const char *name = name_in(c0_opname, i.function))
        db_printf("%s", name);
    else
        db_printf("c0op%02o", i.function);
    return ending::plain;
}

/* Moves between the processor's registers and those of coprocessor 1 or 2; null: another thing. */
static const char *name_of_move(const fields &i)
{
    static constexpr const char *names[2][8] = {
        {"mfc1", "dmfc1", "cfc1", "mfhc1", "mtc1", "dmtc1", "ctc1", "mthc1"},
        {"mfc2", "dmfc2", "cfc2", "mfhc2", "mtc2", "dmtc2", "ctc2", "mthc2"},
    };
    // The first index is right only for opcodes 17 and 18, so only disassemble_cop1() and
    // disassemble_cop2() may call this.
    return i.rs < 8 ? names[i.op - 17][i.rs] : nullptr;
}

static ending disassemble_cop1(const fields &i)
{
    if (is_conditional_branch(i))
        return print_coprocessor_branch(i);
    // cfc1 and ctc1 name a control register, which is printed as a bare number; the other moves
    // name a floating-point register and get an "f".
    if (const char *name = name_of_move(i))
        db_printf(i.rs == 2 || i.rs == 6 ? "%s\t%s,%d" : "%s\t%s,f%d", name, i.t(), i.rd);
    else
        db_printf("%s.%s\tf%d,f%d,f%d", cop1_name[i.function], fmt_name[i.rs & 15], i.sa, i.rd,
                  i.rt);
    // The arithmetic form prints the destination from sa, then the sources from rd and rt:
    // 0x46220000 has rs 17, rt 2 and zeros elsewhere, and reads "fadd.d f0,f0,f2".
    return ending::plain;
}

static ending disassemble_cop2(const fields &i)
{
    if (is_conditional_branch(i))
        return print_coprocessor_branch(i);
    if (const char *name = name_of_move(i))
        db_printf("%s\t%s,f%d", name, i.t(), i.rd);
    else
        db_printf("cop2\t%s,%s,%d", i.t(), i.s(), i.simm);
    return ending::plain;
}

static ending disassemble_special2(const fields &i)
{
    // The operands depend on where the result goes: mul writes rd from two sources, the counts of
    // leading bits write rd from one, and the multiply-and-add family leaves its result in hi and
    // lo, so only the sources are shown.
    const char *name = name_in(spec2_name, i.function);

    if (!name)
        db_printf("spec2#%03o\t%s,%s", i.function, i.s(), i.t());
    else if (i.function == 2)
        db_printf("%s\t%s,%s,%s", name, i.d(), i.s(), i.t());
    else if (i.function >= 32 && i.function <= 37)
        db_printf("%s\t%s,%s", name, i.d(), i.s());
    else
        db_printf("%s\t%s,%s", name, i.s(), i.t());
    return ending::plain;
}

static void print_bit_field(const fields &i, const char *name)
{
    const bool extract = i.function < 4;
    // The "u" forms are for fields that start in the upper half of a 64-bit register, and their
    // instruction holds the position less 32.
    const int position = i.sa + (i.function == 2 || i.function == 6 ? 32 : 0);
    // Extraction stores the size less one: rd 3 means 4 bits. Insertion stores the last bit
    // instead: sa 8 with rd 11 is 11 - 8 + 1, again 4 bits. The "m" forms, functions 1 and 5, are
    // for sizes above 32 and hold 32 less: dinsm with sa 8 and rd 15 covers 40 bits.
    const int size = extract ? i.rd + 1 + (i.function == 1 ? 32 : 0)
                             : int(i.rd) - int(i.sa) + 1 + (i.function == 5 ? 32 : 0);

    db_printf("%s\t%s,%s,%d,%d", name, i.t(), i.s(), position, size);
}

/* Bytes that change places within a register. */
static void print_shuffle(const fields &i)
{
    // One function covers several operations, and sa picks among them; the same value may mean
    // another one in the 64-bit group. Without a match the group's name is printed with the raw
    // number.
    const bool wide = i.function == 36;
    const char *name = wide ? (i.sa == 2   ? "dsbh"
                               : i.sa == 5 ? "dshd"
                                           : nullptr)
                            : (i.sa == 2    ? "wsbh"
                               : i.sa == 16 ? "seb"
                               : i.sa == 24 ? "seh"
                                            : nullptr);
    if (name)
        db_printf("%s\t%s,%s", name, i.d(), i.t());
    else
        db_printf("%s\t%s,%s,%d", wide ? "dbshfl" : "bshfl", i.d(), i.t(), i.sa);
}

static ending disassemble_special3(const fields &i)
{
    // The last form below is for memory accesses, whose offset is only nine bits wide, at the top
    // of the immediate. Shifting the signed 16-bit value right by 7 keeps the sign: an upper part
    // of all ones gives -1.
    const char *name = name_in(spec3_name, i.function);

    if (!name)
        db_printf("spec3#%03o\t%s,%s", i.function, i.s(), i.t());
    else if (i.function < 8)
        print_bit_field(i, name);
    else if (i.function == 32 || i.function == 36)
        print_shuffle(i);
    else if (i.function == 59)
        db_printf("%s\t%s,$%d", name, i.t(), i.rd);
    else
        db_printf("%s\t%s,%d(%s)", name, i.t(), std::int16_t(i.imm) >> 7, i.s());
    return ending::plain;
}

static ending print_immediate(const fields &i)
{
    // Or-ing into register zero, by ori or xori, just loads the constant. An andi with zero gives
    // 0 whatever the immediate, so it must not be shown as a load of it.
    if (i.rs == 0 && i.op != 12)
        db_printf("li\t%s,0x%x", i.t(), i.imm);
    else
        db_printf("%s\t%s,%s,0x%x", op_name[i.op], i.t(), i.s(), i.imm);
    return ending::plain;
}

static ending print_access(const fields &i)
{
    // From opcode 48 on, rt names a coprocessor register, except in ld and sd, whose low three
    // bits are 7: opcode 53 prints "f4" where 55 prints "a0".
    const bool coprocessor = (i.op & 7) != 0 && i.op >= 48 && (i.op & 7) != 7;

    if (coprocessor)
        db_printf("%s\tf%d,", op_name[i.op], i.rt);
    else
        db_printf("%s\t%s,", op_name[i.op], i.t());
    db_printf("%d(%s)", i.simm, i.s());
    return ending::plain;
}

static ending disassemble(const fields &i)
{
    switch (i.op) {
    case 0:
        return disassemble_special(i);
    case 1:
        return disassemble_regimm(i);
    case 2:
    case 3:
    case 29: /* j, jal */
        db_printf("%s\t", op_name[i.op]);
        // The word holds 26 bits of the target, counted in instructions, and the top four bits
        // come from the address: 0x0c000500 at 0x80001000 leads to 0x500 * 4 = 0x1400 within the
        // segment, so to 0x80001400.
        return print_addr((i.address & 0xf0000000) | (i.word & 0x3ffffff) << 2);
    case 4:
    case 20: /* beq */
        // Register zero always equals itself, so this branch is unconditional and is shown as "b".
        // With other registers the case goes on into the form for two operands.
        if (i.rs == 0 && i.rt == 0) {
            db_printf("b\t");
            return print_target(i);
        }
        [[fallthrough]];
    case 5:
    case 21: /* bne */
        db_printf("%s\t%s,%s,", op_name[i.op], i.s(), i.t());
        return print_target(i);
    case 6:
    case 7:
    case 22:
    case 23: /* blez, bgtz */
        db_printf("%s\t%s,", op_name[i.op], i.s());
        return print_target(i);
    case 8:
    case 9:
    case 24:
    case 25: /* addi */
        // Adding to register zero loads the signed constant: an immediate of 0xffff reads "li"
        // with -1.
        if (i.rs != 0)
            return print_default(i);
        db_printf("li\t%s,%d", i.t(), i.simm);
        return ending::plain;
    case 12:
    case 13:
    case 14: /* andi, ori, xori */
        return print_immediate(i);
    case 15:
        db_printf("lui\t%s,0x%x", i.t(), i.imm);
        return ending::plain;
    case 16:
        return disassemble_cop0(i);
    case 17:
        return disassemble_cop1(i);
    case 18:
        return disassemble_cop2(i);
    case 28:
        return disassemble_special2(i);
    case 31:
        return disassemble_special3(i);
    case 32:
    case 33:
    case 35:
    case 36:
    case 37:
    case 39:
    case 40:
    case 41:
    case 43: /* bytes, words */
    case 49:
    case 50:
    case 53:
    case 54:
    case 55:
    case 57:
    case 58:
    case 61:
    case 62:
    case 63:
        return print_access(i);
    case 47:
        db_printf("cache\t0x%x,0x%x(%s)", i.rt, i.imm, i.s());
        return ending::plain;
    default:
        return print_default(i);
    }
}

static std::uint32_t instruction_at(std::uint32_t address)
{
    std::uint32_t word;
    // The bytes are copied in memory order into a word of the processor's own, so the shifts in
    // the fields apply whatever the byte order.
    db_read_bytes(address, sizeof(word), reinterpret_cast<char *>(&word));
    return word;
}

// Prints a given word as if it stood at the address and returns where the next one to print
// begins: 4 bytes on, or 8 after a jump or branch, whose delay slot is printed with it. Only that
// slot is read from memory.
std::uint32_t db_disasm_insn(std::uint32_t word, std::uint32_t address, bool)
{
    const ending end = disassemble({.word = word, .address = address});

    db_printf("\n");
    address += 4;
    if (end == ending::plain)
        return address;
    /* Where that is a jump, too, it ends here all the same. */
    db_printf("\t\tbdslot:\t");
    // The result is dropped on purpose: following it could run on through one jump after another.
    disassemble({.word = instruction_at(address), .address = address});
    db_printf("\n");
    return address + 4;
}

std::uint32_t db_disasm(std::uint32_t address, bool alternate)
{
    return db_disasm_insn(instruction_at(address), address, alternate);
}
