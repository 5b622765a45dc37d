/*
 * Floating point on a processor without a unit for it. The same source runs on one that has it,
 * and must print the same: a checksum of all results, rounding modes and exceptions included, for
 * each instruction.
 */
#include "check.h"
#include <initializer_list>
#include <signal.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

// Everything mixed since the last report() goes into this one word, so a differing line of output
// points to the instruction or computation it names.
static unsigned sum;

// The multiplier is odd and the shift with exclusive or can be undone, so from the same sum two
// different values lead to different sums. The order of the values counts as well.
static void mix(unsigned value)
{
    const unsigned mixed = (sum ^ value) * 0x01000193;
    sum = mixed ^ mixed >> 15;
}

// Clearing the sum makes each printed line independent: a difference in one instruction does not
// spread to the lines behind it.
static void report(const char *name)
{
    print(name, " ", sum);
    sum = 0;
}

// A shift register that starts from a fixed state, so each run draws the same sequence. The state
// never becomes 0, since it begins otherwise and each step can be undone. All tests draw from it
// in turn: one call more or less, or a call that depended on a result, would change the checksums
// of all that follows.
static unsigned random_word()
{
    static unsigned state = 2463534242u;
    state ^= state << 13;
    state ^= state >> 17;
    state ^= state << 5;
    return state;
}

/* The processor's own words for it. */
constexpr unsigned INVALID = 0x10, CONDITION = 1 << 23, SIGN = 0x80000000;

/* Doubles, of which singles are the second halves; the third is the result. */
struct operands {
    // The offsets 0, 8, 16 and 24 are written into CODE, so order and size of the members must
    // stay. ldc1 and sdc1 need the alignment. The first word of a double is its high half.
    alignas(8) unsigned a[2], b[2], result[2];
    // Goes into the control and status register before the instruction, and takes what that
    // register holds afterwards.
    unsigned status;
};

// Tells mix_result() which part of the outcome can be compared between processors.
enum result_kind { SINGLE, DOUBLE, INTEGER, COMPARISON };

// of_doubles is about the operands, result about what comes out; for the conversions they differ,
// as in cvt.s.d, which takes a double and leaves a single.
struct operation {
    const char *name;
    void (*run)(operands &);
    bool of_doubles;
    result_kind result;
};

// Without captures the lambda becomes a plain function pointer for the table. $f6 is filled from
// the old result first, so that a half which the instruction leaves alone has a known value. The
// status is loaded last and read back right behind the instruction, before anything else can
// change it.
#define CODE(text)                                                                                 \
    [](operands &o) {                                                                              \
        asm volatile(".set push; .set noreorder; .set mips32r2; .set hardfloat; .set oddspreg\n"   \
                     "ldc1 $f2, 0(%0); ldc1 $f4, 8(%0); ldc1 $f6, 16(%0)\n"                        \
                     "lw $8, 24(%0); ctc1 $8, $31\n" text "\n"                                     \
                     "cfc1 $8, $31; sw $8, 24(%0); sdc1 $f6, 16(%0); .set pop"                     \
                     :                                                                             \
                     : "r"(&o)                                                                     \
                     : "$8", "$f2", "$f3", "$f4", "$f5", "$f6", "$f7", "memory");                  \
    }
// Makes two rows of the table, one for singles and one for doubles; the name is joined with its
// suffix both for the report and for the assembler.
#define ARITHMETIC(name)                                                                           \
    {name ".s", CODE(name ".s $f6, $f2, $f4"), false, SINGLE},                                     \
    {                                                                                              \
        name ".d", CODE(name ".d $f6, $f2, $f4"), true, DOUBLE                                     \
    }
#define ONE_OPERAND(name)                                                                          \
    {name ".s", CODE(name ".s $f6, $f2"), false, SINGLE},                                          \
    {                                                                                              \
        name ".d", CODE(name ".d $f6, $f2"), true, DOUBLE                                          \
    }
// The integer is one word whatever the operand was, and ends up in result[1] like a single.
#define TO_INTEGER(name)                                                                           \
    {name ".s", CODE(name ".s $f6, $f2"), false, INTEGER},                                         \
    {                                                                                              \
        name ".d", CODE(name ".d $f6, $f2"), true, INTEGER                                         \
    }
// Nothing is written to $f6: the answer is the condition bit in the status, and that is where
// mix_result() finds it.
#define COMPARE(name)                                                                              \
    {name ".s", CODE(name ".s $f2, $f4"), false, COMPARISON},                                      \
    {                                                                                              \
        name ".d", CODE(name ".d $f2, $f4"), true, COMPARISON                                      \
    }

// The names are more than labels: make_comparable() decides by their first letter, so a new or
// renamed row may have its NaNs treated differently.
static const operation operations[] = {
    ARITHMETIC("add"),
    ARITHMETIC("sub"),
    ARITHMETIC("mul"),
    ARITHMETIC("div"),
    ONE_OPERAND("sqrt"),
    ONE_OPERAND("abs"),
    ONE_OPERAND("mov"),
    ONE_OPERAND("neg"),
    TO_INTEGER("round.w"),
    TO_INTEGER("trunc.w"),
    TO_INTEGER("ceil.w"),
    TO_INTEGER("floor.w"),
    TO_INTEGER("cvt.w"),
    {"cvt.s.d", CODE("cvt.s.d $f6, $f2"), true, SINGLE},
    {"cvt.d.s", CODE("cvt.d.s $f6, $f2"), false, DOUBLE},
    {"cvt.s.w", CODE("cvt.s.w $f6, $f2"), false, SINGLE},
    {"cvt.d.w", CODE("cvt.d.w $f6, $f2"), false, DOUBLE},
    {"odd registers", CODE("mov.s $f7, $f2; mov.s $f6, $f4; add.s $f6, $f7, $f6"), false, SINGLE},
    COMPARE("c.f"),
    COMPARE("c.un"),
    COMPARE("c.eq"),
    COMPARE("c.ueq"),
    COMPARE("c.olt"),
    COMPARE("c.ult"),
    COMPARE("c.ole"),
    COMPARE("c.ule"),
    COMPARE("c.sf"),
    COMPARE("c.ngle"),
    COMPARE("c.seq"),
    COMPARE("c.ngl"),
    COMPARE("c.lt"),
    COMPARE("c.nge"),
    COMPARE("c.le"),
    COMPARE("c.ngt"),
};

// Without the sign, a NaN is whatever lies above infinity. For a double the high word can be
// equal, and the low one decides: 0x7ff00000 with 0 is infinity, with 1 it is a NaN. A single is
// looked for in value[1] only.
static bool is_nan(const unsigned *value, bool is_double)
{
    return is_double ? (value[0] & ~SIGN) > 0x7ff00000 ||
                           ((value[0] & ~SIGN) == 0x7ff00000 && value[1] != 0)
                     : (value[1] & ~SIGN) > 0x7f800000;
}

/* Anything, or something close to the other operand or to an end of the range. */
static void choose(unsigned *value, const unsigned *other, bool is_double)
{
    static constexpr unsigned edges[] = {0,          1,          0x007fffff, 0x00800000,
                                         0x3f800000, 0x7f7fffff, 0x7f800000, 0x7fbfffff,
                                         0x7fc00000, 0x000fffff, 0x00100000, 0x3ff00000,
                                         0x7fefffff, 0x7ff00000, 0x7ff7ffff, 0x7ff80000};
    // The word with sign and exponent: the first of a double, the second for a single, which is
    // the whole of it.
    unsigned *high = is_double ? &value[0] : &value[1];

    // Both words are drawn before the other operand is looked at. For the first operand, other is
    // value itself, and case 1 then changes nothing.
    value[0] = random_word();
    value[1] = random_word();
    // A remainder of 4 has no case, and leaves the random words as they are.
    switch (random_word() % 5) {
    case 0:
        *high = edges[random_word() % 16] | (*high & SIGN);
        // The low word becomes 0xffffffff, 0 or 1. With a high word of 0x7ff00000 that makes a
        // NaN, infinity, and another NaN.
        if (is_double)
            value[1] = random_word() % 3 - 1;
        break;
    // Sign and low bits stay random, the exponent is that of the other operand; for singles the
    // upper three bits of the fraction are taken over, too. Sums and differences then cancel many
    // digits.
    case 1:
        *high = (*high & 0x800fffff) | (*(is_double ? &other[0] : &other[1]) & 0x7ff00000);
        break;
    // Moderate sizes: the upper bits run from 0x3fc00000 to 0x41800000 in eight steps. As a single
    // that is 1.5 up to just below 24, as a double 0.125 up to just below 2 to the 29th.
    case 2:
        *high = (*high & 0x803fffff) + 0x3fc00000 + (random_word() & 0x01c00000);
        break;
    case 3: /* an integer, or nearly */
        *high = (*high & 0x80700000) | 0x41000000;
        // A single is now one of the integers 8 to 15, for instance 0x41700000 for 15. A double is
        // a power of two from 2 to the 17th to 2 to the 24th, and a low word of 1 puts it one unit
        // of the last place beside the integer.
        value[1] = is_double ? random_word() % 2 : value[1];
        break;
    }
}

/*
 * NaNs and integers that are out of range differ between processors: which NaN is the result, and
 * what a NaN is to an instruction that does not calculate.
 */
static void make_comparable(operands &o, const operation &op)
{
    // Besides all comparisons the first letters pick abs, mov, neg and "odd registers", and with
    // them add and mul.
    const bool copies = op.result == COMPARISON || op.name[0] == 'a' || op.name[0] == 'm' ||
                        op.name[0] == 'n' || op.name[0] == 'o';

    for (unsigned *value : {o.a, o.b}) {
        if (!is_nan(value, op.of_doubles))
            continue;
        // The sign of a NaN is dropped for every operation, not only for those that copy.
        value[op.of_doubles ? 0 : 1] &= ~SIGN;
        if (copies) { /* quietly */
            // On these processors a NaN is quiet when the top bit of its fraction is clear.
            value[op.of_doubles ? 0 : 1] &= op.of_doubles ? ~0x80000 : ~0x400000;
            // Clearing that bit may have left no fraction at all: the single 0x7fc00000 became
            // 0x7f800000, which is infinity. The lowest bit keeps it a NaN, 0x7f800001.
            value[1] |= 1;
        }
    }
}

static void mix_result(const operands &o, const operation &op)
{
    // The six cause bits tell about the last instruction alone.
    const unsigned cause = o.status >> 12 & 0x3f;

    // For an integer out of range, or a NaN, only the fact that it was invalid is counted; neither
    // the number delivered nor the rest of the status is.
    if (op.result == INTEGER && (cause & INVALID)) {
        mix(INVALID);
        return;
    }
    mix(o.status);
    if (op.result == COMPARISON)
        return;
    // Which NaN comes out may differ, so the status has to suffice.
    if (op.result != INTEGER && is_nan(o.result, op.result == DOUBLE))
        return;
    // Both words count for a single, too, so the half beside it is part of the checksum.
    mix(o.result[0]);
    mix(o.result[1]);
}

static void exercise_instructions()
{
    operands o;

    for (const auto &op : operations) {
        for (unsigned i = 0; i < 400; i++) {
            choose(o.a, o.a, op.of_doubles);
            choose(o.b, o.a, op.of_doubles);
            o.result[0] = random_word();
            o.result[1] = random_word();
            // The two lowest bits choose the rounding: to nearest, towards 0, up, down. Each mode
            // gets 100 of the 400 rounds, and no exception is enabled to trap.
            o.status = i % 4;
            // This must come after both operands are chosen, as the second may take its exponent
            // from the first.
            make_comparable(o, op);
            op.run(o);
            mix_result(o, op);
        }
        report(op.name);
    }
}

/* An instruction behind a branch: it is carried out whichever way that goes. */
struct slot {
    // The text of the instruction itself; exercise_delay_slots() looks at its first letter to find
    // divisions.
    const char *name;
    unsigned (*run)(unsigned a, unsigned b, unsigned *memory, unsigned condition);
};

// The words 0 to 3 of memory go to $f2 and $f4, a and b to hi and lo, and c starts as a ^ b. The
// xori is skipped when the branch is taken, so c also shows which way it went. At label 1 hi, lo,
// $f2 and the status are collected, the last two into words 4 to 6. With nomacro the assembler
// warns of an instruction that would become several, of which only the first would be in the slot.
#define SLOT(branch, text)                                                                         \
    {text, [](unsigned a, unsigned b, unsigned *memory, unsigned condition) {                      \
         unsigned c = a ^ b, hi, lo;                                                               \
         asm volatile(".set push; .set noreorder; .set mips32r2; .set hardfloat; .set "            \
                      "oddspreg; .set nomacro\n"                                                   \
                      "ldc1 $f2, 0(%5); ldc1 $f4, 8(%5); ctc1 %6, $31\n"                           \
                      "mthi %3; mtlo %4\n" branch "\n" text "\n"                                   \
                      "xori %0, %0, 0x5555\n"                                                      \
                      "1: mfhi %1; mflo %2; sdc1 $f2, 16(%5); cfc1 $8, $31; sw $8, 24(%5)\n"       \
                      ".set pop"                                                                   \
                      : "+&r"(c), "=&r"(hi), "=&r"(lo)                                             \
                      : "r"(a), "r"(b), "r"(memory), "r"(condition)                                \
                      : "$8", "$f2", "$f3", "$f4", "$f5", "hi", "lo", "memory");                   \
         mix(hi);                                                                                  \
         mix(lo);                                                                                  \
         return c;                                                                                 \
     }}
// Taken when the condition bit is set, which is in every second round.
#define BEHIND(text) SLOT("bc1t 1f", text)

// The likely branches are the exception to the rule above: when they are not taken, the
// instruction behind them is skipped, and c is still a ^ b when the xori comes.
static const slot slots[] = {
    SLOT("bc1f 1f", "addu %0, %3, %4"),
    SLOT("bc1tl 1f", "addu %0, %3, %4"),
    SLOT("bc1fl 1f", "addu %0, %3, %4"),
    BEHIND("nop"),
    BEHIND("subu %0, %3, %4"),
    BEHIND("and %0, %3, %4"),
    BEHIND("or %0, %3, %4"),
    BEHIND("xor %0, %3, %4"),
    BEHIND("nor %0, %3, %4"),
    BEHIND("slt %0, %3, %4"),
    BEHIND("sltu %0, %3, %4"),
    BEHIND("sllv %0, %3, %4"),
    BEHIND("srlv %0, %3, %4"),
    BEHIND("srav %0, %3, %4"),
    BEHIND("rotrv %0, %3, %4"),
    BEHIND("sll %0, %3, 5"),
    BEHIND("srl %0, %3, 6"),
    BEHIND("sra %0, %3, 7"),
    BEHIND("rotr %0, %3, 8"),
    BEHIND("movz %0, %3, %4"),
    BEHIND("movn %0, %3, %4"),
    BEHIND("movz %0, %3, $0"),
    BEHIND("mul %0, %3, %4"),
    BEHIND("clz %0, %3"),
    BEHIND("clo %0, %3"),
    BEHIND("ext %0, %3, 5, 9"),
    BEHIND("ext %0, %3, 0, 32"),
    BEHIND("ins %0, %3, 5, 9"),
    BEHIND("ins %0, %3, 0, 32"),
    BEHIND("seb %0, %3"),
    BEHIND("seh %0, %3"),
    BEHIND("wsbh %0, %3"),
    BEHIND("addiu %0, %3, -77"),
    BEHIND("slti %0, %3, -7"),
    BEHIND("sltiu %0, %3, -7"),
    BEHIND("andi %0, %3, 0xf00f"),
    BEHIND("ori %0, %3, 0xf00f"),
    BEHIND("xori %0, %3, 0xf00f"),
    BEHIND("lui %0, 0x8001"),
    BEHIND("mult %3, %4"),
    BEHIND("multu %3, %4"),
    BEHIND("madd %3, %4"),
    BEHIND("maddu %3, %4"),
    BEHIND("msub %3, %4"),
    BEHIND("msubu %3, %4"),
    BEHIND("div $0, %3, %4"),
    BEHIND("divu $0, %3, %4"),
    BEHIND("mfhi %0"),
    BEHIND("mflo %0"),
    BEHIND("mthi %4"),
    BEHIND("mtlo %3"),
    BEHIND("lb %0, 1(%5)"),
    BEHIND("lbu %0, 2(%5)"),
    BEHIND("lh %0, 2(%5)"),
    BEHIND("lhu %0, 4(%5)"),
    BEHIND("lw %0, 4(%5)"),
    BEHIND("lwl %0, 0(%5)"),
    BEHIND("lwl %0, 1(%5)"),
    BEHIND("lwl %0, 6(%5)"),
    BEHIND("lwl %0, 3(%5)"),
    BEHIND("lwr %0, 0(%5)"),
    BEHIND("lwr %0, 1(%5)"),
    BEHIND("lwr %0, 6(%5)"),
    BEHIND("lwr %0, 3(%5)"),
    BEHIND("sb %3, 1(%5)"),
    BEHIND("sh %3, 2(%5)"),
    BEHIND("sw %3, 4(%5)"),
    BEHIND("swl %3, 0(%5)"),
    BEHIND("swl %3, 1(%5)"),
    BEHIND("swl %3, 6(%5)"),
    BEHIND("swl %3, 3(%5)"),
    BEHIND("swr %3, 0(%5)"),
    BEHIND("swr %3, 1(%5)"),
    BEHIND("swr %3, 6(%5)"),
    BEHIND("swr %3, 3(%5)"),
    BEHIND("pref 0, 0(%5)"),
    BEHIND("tne $0, $0"),
    BEHIND("mfc1 %0, $f3"),
    BEHIND("mtc1 %3, $f3"),
    BEHIND("mov.d $f2, $f4"),
    BEHIND("c.f.d $f2, $f4"),
    BEHIND("c.eq.d $f4, $f4"),
    BEHIND("lwc1 $f2, 12(%5)"),
    BEHIND("ldc1 $f2, 8(%5)"),
    BEHIND("swc1 $f2, 4(%5)"),
    BEHIND("sdc1 $f4, 0(%5)"),
    /* The branch is decided before the register changes. */
    SLOT("bnez %0, 1f", "mfc1 %0, $f2"),
    SLOT("beqz %0, 1f", "mfc1 %0, $f2"),
    SLOT("bltz %0, 1f", "cfc1 %0, $31"),
    SLOT("bgez %0, 1f", "mov.s $f2, $f4"),
};

static void exercise_delay_slots()
{
    alignas(8) unsigned memory[8];

    for (const auto &s : slots) {
        for (unsigned i = 0; i < 40; i++) {
            for (unsigned &word : memory)
                word = random_word() & 0xbfffffff; /* no NaN */
            const unsigned a = random_word();
            // Mostly b is odd, hence not 0. In rounds 0, 16 and 32 it is 0, in rounds 8 and 24
            // equal to a, for movz, movn and the comparisons. Divisions always get the odd number,
            // since a quotient by 0 is not defined and could differ between processors.
            const unsigned b = i % 8 || s.name[0] == 'd' ? random_word() | 1 : i % 16 ? a : 0;
            mix(s.run(a, b, memory, i % 2 ? CONDITION : 0));
            for (unsigned word : memory)
                mix(word);
        }
        report(s.name);
    }
}

/* Code as the compiler writes it. */

static void mix_double(double value)
{
    unsigned words[2];
    // The bits themselves are compared, so a difference in the last place is seen.
    __builtin_memcpy(words, &value, sizeof(words));
    mix(words[0]);
    mix(words[1]);
}

// Adds x - x^3/3 + x^5/5 and so on, until the power is too small to matter; i & 2 is set for 3, 7,
// 11, whose terms are subtracted. x must lie strictly between -1 and 1, or the power does not
// shrink and the loop does not end.
[[gnu::noinline]] static double arctangent(double x)
{
    double result = 0, power = x;
    for (int i = 1; power > 1e-18 || power < -1e-18; i += 2) {
        result += i & 2 ? -power / i : power / i;
        power *= x * x;
    }
    return result;
}

// Newton's method for a positive x. For 39 the guesses are 19.5, 10.75, about 7.19, and so on
// towards 6.245; twelve rounds are enough for the small numbers used here.
[[gnu::noinline]] static float root(float x)
{
    float guess = x > 1 ? x / 2 : 1;
    for (int i = 0; i < 12; i++)
        guess = (guess + x / guess) * 0.5f;
    return guess;
}

static void compute()
{
    double matrix[6][7];

    // Machin's formula: with these small arguments the series ends after a few terms.
    const double pi = 16 * arctangent(1. / 5) - 4 * arctangent(1. / 239);
    mix_double(pi);
    // Shown as two integers, 3 and 141592653, so that a reader can judge the result without the
    // checksum.
    print("pi is ", int(pi), " and ", int((pi - int(pi)) * 1e9), " billionths");
    for (int i = 1; i < 40; i++)
        mix(unsigned(root(i) * 1000000));

    /* A system of equations, with a matrix that is nearly singular. */
    for (int row = 0; row < 6; row++)
        for (int column = 0; column < 7; column++)
            matrix[row][column] = column == 6 ? row : 1. / (row + column + 1);
    // Elimination above and below the diagonal at once, without exchanging rows. Rounding errors
    // grow a lot with this matrix, so a single wrong bit early on shows in the solutions.
    for (int i = 0; i < 6; i++)
        for (int row = 0; row < 6; row++) {
            // Taken before the row is changed, since the first subtraction clears matrix[row][i].
            // For the row of the pivot itself the inner loop does nothing.
            const double factor = matrix[row][i] / matrix[i][i];
            for (int column = i; row != i && column < 7; column++)
                matrix[row][column] -= factor * matrix[i][column];
        }
    for (int i = 0; i < 6; i++)
        mix_double(matrix[i][6] / matrix[i][i]);
    report("compiled code");
}

/* Handlers that compute, too, in the middle of a computation. */
static void compute_beside_signals()
{
    static volatile int handled;
    const itimerval often = {{0, 10000}, {0, 10000}}, off = {};
    // Computed before the timer starts, so no signal can have touched it.
    const double expected = arctangent(0.75);

    handled = 0;
    // The handler has to be there before the timer runs, as SIGALRM would otherwise end the
    // process.
    signal(SIGALRM, [](int) {
        volatile double own = arctangent(0.25);
        handled = handled + (own > 0);
    });
    CHECK(setitimer(ITIMER_REAL, &often, nullptr) == 0);
    // Goes on until 20 signals have arrived, which takes about 0.2 seconds at one each 10
    // milliseconds.
    while (handled < 20)
        if (arctangent(0.75) != expected) {
            CHECK(!"a signal has changed a result");
            break;
        }
    CHECK(setitimer(ITIMER_REAL, &off, nullptr) == 0);
}

// Each case has a process of its own, because the handler does not return: it ends the child with
// 0 for the expected code and with 2 for another.
static void trap_exceptions()
{
    static constexpr struct {
        const char *name;
        unsigned enable;
        double a, b; /* to be divided */
        int code;
    } cases[] = {
        {"inexact", 0x080, 1, 3, FPE_FLTRES},
        {"underflow", 0x100, 1e-300, 1e300, FPE_FLTUND},
        {"overflow", 0x200, 1e300, 1e-300, FPE_FLTOVF},
        {"division", 0x400, 1, 0, FPE_FLTDIV},
        {"invalid", 0x800, 0, 0, FPE_FLTINV},
    };
    // Static, for the handler can capture nothing; the child gets its copy with fork().
    static int expected;

    for (const auto &c : cases) {
        int status = -1;
        expected = c.code;
        const pid_t pid = started(fork());
        if (pid == 0) {
            struct sigaction action = {};
            action.sa_sigaction = [](int, siginfo_t *info, void *) {
                /* What has been trapped is still noted, and no reason to trap a copy. */
                double copy = 1;
                asm volatile("mov.d %0, %0; abs.d %0, %0; neg.d %0, %0" : "+f"(copy));
                _exit(info->si_code == expected ? 0 : 2);
            };
            action.sa_flags = SA_SIGINFO;
            sigaction(SIGFPE, &action, nullptr);
            // Volatile, or the compiler could divide in advance or drop a quotient that nobody
            // uses.
            volatile double a = c.a, b = c.b;
            // Enabled only when the handler is installed, and directly before the division.
            asm volatile(".set push; .set hardfloat; ctc1 %0, $31; .set pop" : : "r"(c.enable));
            a = a / b;
            // Reached only if the division did not trap.
            _exit(1);
        }
        CHECK(waitpid(pid, &status, 0) == pid);
        // The status is printed, not checked: 0 means that the right code arrived, and the
        // comparison of the outputs must find anything else.
        print(c.name, ": ", status);
    }
}

int main()
{
    exercise_instructions();
    exercise_delay_slots();
    compute();
    compute_beside_signals();
    trap_exceptions();
    // Only failed checks show here; a wrong checksum is seen in the output alone.
    return failed_checks != 0;
}

/* No function here takes or returns such a number, so the others need not know of them. */
asm(".gnu_attribute 4, 0");
