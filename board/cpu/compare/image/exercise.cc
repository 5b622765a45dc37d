/*
 * Every instruction group with many operands; each line printed is a name and a checksum
 * of all results, exceptions included. Two processors agree when their output does.
 */
#include "console.h"

// Handed to exception_taken, which reads only refill: when that is set, a bad address in the
// mapped range is supplied instead of reported.
struct registers {
    u32 general[32], lo, hi, refill;
};

extern "C" {
int main();
void exception_taken(registers *);
// run_user passes a start address and two operands, and mixes what comes back.
u32 enter_user(u32 pc, u32 a, u32 b);
// Where the handler continues, in kernel mode, after a system call from user code.
void user_done();
}

/* What the exception handler shares with the code that it interrupts is volatile. */
static volatile u32 sum;

// Adds one value to the checksum so that order counts. The factor is odd and the shifted xor can
// be undone, so two different sums stay different when the same values follow. From a sum of 0,
// the value 1 gives 0x01000193 and then 0x01000393.
static void mix(u32 value)
{
    const u32 mixed = (sum ^ value) * 0x01000193;
    sum = mixed ^ mixed >> 15;
}

// A shift-and-xor generator with a fixed start, so both machines draw the same operands. The state
// must not be zero, or it would stay zero. Groups share the sequence: one more or one fewer call
// changes the operands of those that follow.
static u32 random_word()
{
    static u32 state = 2463534242u;
    state ^= state << 13;
    state ^= state >> 17;
    state ^= state << 5;
    return state;
}

static void report(const char *name)
{
    put(name);
    put(" ");
    put_hex(sum);
    put("\n");
    // Starting afresh keeps a difference in one group out of the sums of the next.
    sum = 0;
}

#define READ(number)                                                                               \
    ({                                                                                             \
        u32 value;                                                                                 \
        asm volatile("mfc0 %0, " number : "=r"(value));                                            \
        value;                                                                                     \
    })
// The ehb makes the new value count for the instruction that follows, and the memory clobber keeps
// the compiler from moving loads and stores across the write.
#define WRITE(number, value) asm volatile("mtc0 %0, " number "; ehb" : : "r"(u32(value)) : "memory")

/* ---- Exceptions: the handler notes everything that is defined, then goes on. ---- */

static volatile u32 resume_at; /* 0: behind the instruction */
// Refills that the handler supplies are not counted, since their number depends on which entries
// tlbwr happens to replace.
static volatile u32 exceptions;

/* Pages that the refill handler supplies, and the frames behind them. */
static volatile u32 mapped_from, mapped_to, frames_from;

// Takes one of four ways out. A refill in the mapped range gets its entry and the access is
// repeated. A system call from user mode goes on at user_done. An interrupt returns to where it
// struck. Anything else continues at resume_at or, if that is 0, one instruction after EPC. Except
// for the refill, the state is mixed into the checksum first.
extern "C" void exception_taken(registers *r)
{
    // The exception code is in bits 2 to 6 of Cause: 0x20 gives 8, a system call.
    const u32 cause = READ("$13"), code = cause >> 2 & 31;
    const u32 epc = READ("$14"), address = READ("$8");
    // This comes before any mixing: tlbwr picks its entry at random, so machines may differ in how
    // often they get here.
    if (r->refill && address >= mapped_from && address < mapped_to) {
        // An entry maps a pair of 4 KB pages, hence the rounding to 8 KB. For address 0x00803456
        // and frames from 0x00800000, the pair starts at 0x00802000 and lo is 0x2009e: cached,
        // writable, valid, not global. Adding 0x40 moves one frame on, for the odd page.
        const u32 lo = (frames_from + ((address - mapped_from) & ~0x1fffu)) >> 6 | 0x1e;
        WRITE("$2", lo);
        WRITE("$3", lo + 0x40);
        // EntryHi needs no write, because the exception itself has put the missing page there.
        asm volatile("tlbwr; ehb");
        return;
    }
    exceptions = exceptions + 1;
    mix(r->refill);
    // Keeps the delay slot bit and the code. Bits 28 and 29, the number of the coprocessor, mean
    // something only for code 11, coprocessor unusable.
    mix(cause & (code == 11 ? 0xb000007c : 0x8000007c));
    mix(epc);
    // Leaves the interrupt mask, the mode and the exception and interrupt enable bits, and drops
    // those that may differ between processors.
    mix(READ("$12") & 0xff1f);
    // Only address and TLB exceptions set the bad address; for others it is a leftover.
    if (code >= 1 && code <= 5)
        mix(address);
    // TLB exceptions also set EntryHi and Context.
    if (code >= 1 && code <= 3) {
        mix(READ("$10"));
        mix(READ("$4"));
    }
    if (code == 8 && (READ("$12") & 0x10)) {
        /* The end of user code. */
        WRITE("$12", READ("$12") & ~0x10);
        // The user bit is already clear, so the return from the exception lands here in kernel
        // mode.
        WRITE("$14", reinterpret_cast<u32>(user_done));
        return;
    }
    if (code == 0) {
        // Takes back the software requests. Without this and the write to Compare below, which
        // acknowledges the timer, the same interrupt would strike again on return. EPC stays, as
        // the interrupted instruction has yet to run.
        WRITE("$13", 0);
        WRITE("$11", READ("$11"));
        return;
    }
    // EPC + 4 is enough outside delay slots. For a fault in a slot EPC names the branch, and
    // adding 4 would lead to the slot again, so such tests set resume_at.
    WRITE("$14", resume_at ? resume_at : epc + 4);
}

/* ---- Arithmetic: c is read and written, so partial updates show. ---- */

struct operation {
    const char *name;
    // c goes in as the old content of the destination register, and the result is what the
    // register holds afterwards.
    u32 (*run)(u32 a, u32 b, u32 c);
};

// Makes a table entry whose function runs the text with %0 as c, %1 as a and %2 as b. noreorder
// leaves delay slots as they are written. The early clobber keeps c out of the registers of a and
// b, which longer texts still read after writing c. $31 is free as a scratch register.
#define INSTRUCTION(name, text)                                                                    \
    {name, [](u32 a, u32 b, u32 c) -> u32 {                                                        \
         asm volatile(".set push; .set noreorder; .set noat; .set nomacro\n" text "\n.set pop"     \
                      : "+&r"(c)                                                                   \
                      : "r"(a), "r"(b)                                                             \
                      : "hi", "lo", "memory", "$31");                                              \
         return c;                                                                                 \
     }}
#define THREE(name)    INSTRUCTION(name, name " %0, %1, %2")
#define TWO(name)      INSTRUCTION(name, name " %0, %1")
// The immediate becomes part of the name, so several entries of one instruction can be told apart
// in the output.
#define IMM(name, imm) INSTRUCTION(name " " imm, name " %0, %1, " imm)
/* The accumulator starts from both operands; its halves are folded into one result. */
#define MULTIPLY(name)                                                                             \
    INSTRUCTION(name, "mtlo %0; mthi %1; " name " %1, %2; mfhi $31; mflo %0; rotr $31, $31, 7; "   \
                      "xor %0, %0, $31")
// Setting bit 1 keeps the divisor from being zero, for which hi and lo would be undefined: 0
// becomes 2 and 5 becomes 7. With $0 as destination the assembler emits the bare division, without
// checks of its own.
#define DIVIDE(name)                                                                               \
    INSTRUCTION(name, "ori $31, %2, 2; " name                                                      \
                      " $0, %1, $31; mfhi $31; mflo %0; rotr $31, $31, 7; xor %0, %0, $31")
// The addition runs whether it traps or not, because the handler resumes right behind the trap.
// What tells the cases apart is the state that the handler mixes in and the count of exceptions.
#define TRAP(name)     INSTRUCTION(name, name " %1, %2; addiu %0, %0, 1")
#define TRAP_IMM(name) INSTRUCTION(name, name " %1, -2; " name " %1, 5; addiu %0, %0, 1")
/* Which way it goes, and that the slot runs or not; then with a slot that changes operands. */
#define BRANCH(name, operands)                                                                     \
    INSTRUCTION(name, name " " operands ", 1f; addiu %0, %0, 1; addiu %0, %0, 16; 1: sll %0, %0, " \
                           "1")
// The slot overwrites $31, which the branch compares. The result therefore shows whether the
// branch decided on the old value, as it must.
#define BRANCH_CHANGED(name, operands)                                                             \
    INSTRUCTION(name " changed", "move $31, %1; " name " " operands                                \
                                 ", 1f; addu $31, %0, %2; xori %0, %0, 3; 1: addu %0, %0, $31")
// $31 starts at zero and is added both in the slot and at the target, so the sum shows whether the
// link was written, and that this happened before the slot ran.
#define BRANCH_LINK(name)                                                                          \
    INSTRUCTION(name, "move $31, $0; " name " %1, 1f; addu %0, %0, $31; addiu %0, %0, 5; "         \
                      "1: addu %0, %0, $31")

// With c = 1, a BRANCH entry gives 4 if taken, 36 if not, and 34 if a likely branch is not taken
// and skips its slot, so the three cases cannot be confused.
static const operation arithmetic[] = {
    THREE("addu"),
    THREE("subu"),
    THREE("and"),
    THREE("or"),
    THREE("xor"),
    THREE("nor"),
    THREE("slt"),
    THREE("sltu"),
    THREE("sllv"),
    THREE("srlv"),
    THREE("srav"),
    THREE("rotrv"),
    THREE("movn"),
    THREE("movz"),
    THREE("mul"),
    THREE("add"),
    THREE("sub"),
    TWO("clz"),
    TWO("clo"),
    TWO("seb"),
    TWO("seh"),
    TWO("wsbh"),
    IMM("addiu", "-3"),
    IMM("addi", "32767"),
    IMM("addi", "-32768"),
    IMM("slti", "-1"),
    IMM("sltiu", "-1"),
    IMM("sltiu", "32767"),
    IMM("andi", "0xff0f"),
    IMM("ori", "0x8001"),
    IMM("xori", "0xffff"),
    IMM("sll", "0"),
    IMM("sll", "31"),
    IMM("srl", "1"),
    IMM("srl", "31"),
    IMM("sra", "7"),
    IMM("sra", "31"),
    IMM("rotr", "13"),
    INSTRUCTION("lui", "lui %0, 0x8765; addu %0, %0, %1"),
    INSTRUCTION("register 0", "addu $0, %1, %2; lw $0, 0($29); addu %0, $0, %1"),
    INSTRUCTION("ext", "ext %0, %1, 5, 17; ext $31, %2, 0, 32; addu %0, %0, $31"),
    INSTRUCTION("ext top", "ext %0, %1, 31, 1"),
    INSTRUCTION("ins", "ins %0, %1, 5, 17"),
    INSTRUCTION("ins all", "ins %0, %1, 0, 32; ins %0, %2, 31, 1"),
    MULTIPLY("mult"),
    MULTIPLY("multu"),
    MULTIPLY("madd"),
    MULTIPLY("maddu"),
    MULTIPLY("msub"),
    MULTIPLY("msubu"),
    DIVIDE("div"),
    DIVIDE("divu"),
    TRAP("tge"),
    TRAP("tgeu"),
    TRAP("tlt"),
    TRAP("tltu"),
    TRAP("teq"),
    TRAP("tne"),
    TRAP_IMM("tgei"),
    TRAP_IMM("tgeiu"),
    TRAP_IMM("tlti"),
    TRAP_IMM("tltiu"),
    TRAP_IMM("teqi"),
    TRAP_IMM("tnei"),
    BRANCH("beq", "%1, %2"),
    BRANCH("bne", "%1, %2"),
    BRANCH("blez", "%1"),
    BRANCH("bgtz", "%1"),
    BRANCH("bltz", "%1"),
    BRANCH("bgez", "%1"),
    BRANCH("beql", "%1, %2"),
    BRANCH("bnel", "%1, %2"),
    BRANCH("blezl", "%1"),
    BRANCH("bgtzl", "%1"),
    BRANCH("bltzl", "%1"),
    BRANCH("bgezl", "%1"),
    BRANCH_CHANGED("beq", "$31, %2"),
    BRANCH_CHANGED("bne", "%2, $31"),
    BRANCH_CHANGED("blez", "$31"),
    BRANCH_CHANGED("bgtz", "$31"),
    BRANCH_CHANGED("bltz", "$31"),
    BRANCH_CHANGED("bgez", "$31"),
    BRANCH_CHANGED("beql", "$31, %2"),
    BRANCH_CHANGED("bgezl", "$31"),
    BRANCH_LINK("bltzal"),
    BRANCH_LINK("bgezal"),
    BRANCH_LINK("bltzall"),
    BRANCH_LINK("bgezall"),
    INSTRUCTION("jal", "jal 1f; addu %0, %0, $31; xor %0, %0, %1; 1: addu %0, %0, $31"),
    INSTRUCTION("jalr", "lui $25, %%hi(1f); addiu $25, $25, %%lo(1f); jalr $24, $25; "
                        "addu $25, $24, %1; addu %0, %0, %2; 1: addu %0, %0, $25"),
    INSTRUCTION("jr", "lui $31, %%hi(1f); addiu $31, $31, %%lo(1f); jr $31; "
                      "move $31, %1; addu %0, %0, %2; 1: addu %0, %0, $31"),
};

// Runs each operation on the 361 pairs of edge values and then on 500 random ones. In the first
// part c is derived from a but always differs from it, so an instruction that leaves its
// destination alone does not look like a move.
static void run_arithmetic()
{
    static const u32 edges[] = {0,          1,          2,          5,          0x1f,
                                0x80,       0xff,       0x7fff,     0x8000,     0xffff,
                                0x10000,    0x7fffffff, 0x80000000, 0x80000001, 0xffff8000,
                                0xfffffffe, 0xffffffff, 0x12345678, 0xdeadbeef};
    for (const operation &o : arithmetic) {
        for (u32 a : edges) {
            for (u32 b : edges)
                mix(o.run(a, b, a ^ 0x5a5a5a5a));
        }
        for (int i = 0; i < 500; i++) {
            const u32 a = random_word();
            // Every fifth time b equals a, since random words would hardly ever meet and the equal
            // case of compares and traps would go untested.
            mix(o.run(a, i % 5 ? random_word() : a, random_word()));
        }
        // The count runs on from group to group, so a trap too many or too few shows here as well.
        mix(exceptions);
        report(o.name);
    }
}

/* ---- Memory, aligned or not; `a` is an offset, b a value. ---- */

static u32 words[20];

// The displacement of -5 and the 16 bytes in front make the real place words + 11 + a. For a from
// 0 to 31 that is byte 11 to 42, inside the 80 bytes of the array, and a = 5 gives the aligned
// byte 16. c is the value to store or the old content of the register, part of which lwl and lwr
// keep.
#define ACCESS(name)                                                                               \
    {name, [](u32 a, u32 b, u32 c) -> u32 {                                                        \
         const u32 address = reinterpret_cast<u32>(words) + 16 + a;                                \
         asm volatile(".set push; .set noreorder; " name " %0, -5(%1); .set pop"                   \
                      : "+r"(c)                                                                    \
                      : "r"(address), "r"(b)                                                       \
                      : "memory");                                                                 \
         return c;                                                                                 \
     }}

static const operation accesses[] = {
    ACCESS("lb"),  ACCESS("lbu"), ACCESS("lh"), ACCESS("lhu"), ACCESS("lw"),
    ACCESS("lwl"), ACCESS("lwr"), ACCESS("sb"), ACCESS("sh"),  ACCESS("sw"),
    ACCESS("swl"), ACCESS("swr"), ACCESS("ll"),
};

// Tries the accesses at 32 neighbouring offsets. A misaligned one that is not allowed raises an
// exception, is skipped by the handler and leaves c as it was.
static void run_accesses()
{
    for (const operation &o : accesses) {
        // New contents for each instruction, so that what one stored is not taken for the work of
        // the next.
        for (u32 &w : words)
            w = random_word();
        for (int i = 0; i < 200; i++)
            mix(o.run(i % 32, 0, random_word()));
        // Stores return nothing new in c; their effect shows only in memory.
        for (u32 w : words)
            mix(w);
        report(o.name);
    }

    u32 value, stored;
    asm volatile("ll %0, 0(%2); addiu %1, %0, 7; sc %1, 0(%2)"
                 : "=&r"(value), "=&r"(stored)
                 : "r"(words)
                 : "memory");
    // If the link holds, the difference is 7 and stored is 1.
    mix(words[0] - value);
    mix(stored);
    /* An exception in between breaks the link. */
    asm volatile("ll %0, 0(%2); addiu %1, %0, 7; teq $0, $0; sc %1, 0(%2)"
                 : "=&r"(value), "=&r"(stored)
                 : "r"(words)
                 : "memory");
    // teq of $0 with itself always traps, and the return from the handler clears the link. sc then
    // stores nothing: the difference and stored are both 0.
    mix(words[0] - value);
    mix(stored);
    report("ll sc");
}

/* ---- Exceptions of every kind, in a delay slot and out of it. ---- */

#define FAULT(name, text)                                                                          \
    do {                                                                                           \
        u32 a = 0x80000001, b = 0x12345, c = 0x7fffffff;                                           \
        asm volatile(".set push; .set noreorder; .set noat; .set mips32r2\n"                       \
                     "lui $25, %%hi(9f); addiu $25, $25, %%lo(9f); sw $25, 0(%3)\n" text           \
                     "\n9: nop; .set pop"                                                          \
                     : "+r"(a), "+r"(b), "+r"(c)                                                   \
                     : "r"(&resume_at)                                                             \
                     : "$24", "$25", "$31", "hi", "lo", "memory");                                 \
        resume_at = 0;                                                                             \
        mix(a);                                                                                    \
        mix(b);                                                                                    \
        mix(c);                                                                                    \
        report(name);                                                                              \
    } while (0)

// FAULT puts the address of the next label 9 into resume_at before its text runs, so the handler
// can leave even a delay slot. Afterwards it mixes a, b and c, which show how far the text got.
// The operands are chosen to fail: a is odd, hence misaligned, and c is the largest positive
// number.
static void run_exceptions()
{
    // Only the first addition counts, since the handler goes on at label 9: b ends as 0x12346.
    FAULT("syscall", "addiu %1, %1, 1; syscall; addiu %1, %1, 1");
    FAULT("break", "break 7");
    FAULT("reserved", ".word 0x7c000007; addiu %1, %1, 1");
    FAULT("reserved opcode", ".word 0xfc000000");
    FAULT("fpu", ".word 0x44020000");
    FAULT("fpu load", ".word 0xc4820000");
    FAULT("fpu move", ".word 0x00821001");
    FAULT("load misaligned", "lw %1, 0(%0)");
    FAULT("store misaligned", "sh %1, 0(%0)");
    FAULT("pref", "pref 0, 0(%0)");
    // The sum does not fit, so b must keep its old value.
    FAULT("overflow", "add %1, %2, %2");
    // The jump itself succeeds and its slot runs; the exception belongs to the fetch at
    // 0x80000002, and that is the address in EPC.
    FAULT("fetch misaligned", "lui $24, 0x8000; ori $24, $24, 2; jr $24; addiu %1, %1, 1");
    FAULT("slot load taken", "b 1f; lw %1, 0(%0); 1: addiu %1, %1, 1");
    // $24 equals a, so the branch is not taken, but its slot still runs and faults.
    FAULT("slot load not taken", "move $24, %0; bne %0, $24, 1f; lw %1, 0(%0); 1: addiu %1, %1, 1");
    FAULT("slot load after condition", "bne %0, %1, 1f; lh %1, 0(%0); 1: addiu %1, %1, 1");
    FAULT("slot overflow", "bgtz %1, 1f; add %1, %2, %2; 1: addiu %1, %1, 1");
    FAULT("slot syscall", "b 1f; syscall; 1: addiu %1, %1, 1");
    // The text brings its own label 9, which is the next one and so becomes resume_at. There $31
    // is copied to a, to show that the call had written its link although its slot trapped. The
    // branch then leaves for the outer 9.
    FAULT("slot trap of a call", "move $31, $0; jal 1f; teq $0, $0; 1: addiu %1, %1, 1; 9: move "
                                 "%0, $31; b 9f; nop");
    FAULT("slot of jalr", "lui $24, %%hi(1f); addiu $24, $24, %%lo(1f); jalr $24; "
                          "lw $24, 0(%0); 1: addiu %1, %1, 1; 9: move %0, $31; b 9f; nop");
    FAULT("slot of likely taken", "beql $0, $0, 1f; break; 1: addiu %1, %1, 1");
    // The slot of a likely branch that is not taken is skipped: no exception, and b becomes
    // 0x12346. In the test above the break does strike, and b stays 0x12345.
    FAULT("slot of likely not taken", "bnel $0, $0, 1f; break; 1: addiu %1, %1, 1");
    // No entry matches 0x12340678, and the mapped range is still empty, so the handler reports
    // this refill instead of supplying it.
    FAULT("tlb refill load", "lui $24, 0x1234; lw %1, 0x678($24)");
    FAULT("tlb refill store", "lui $24, 0xc234; b 1f; sw %1, 0x678($24); 1: nop");
    FAULT("tlb refill fetch", "lui $24, 0x0234; ori $24, $24, 0x5678; jr $24; addiu %1, %1, 1");
}

/* ---- The TLB: all combinations of valid, dirty and global, and of address spaces. ---- */

static u32 pages[4][1024] __attribute__((aligned(8192)));

// Writes one entry: lo0 is for the even page of the pair that hi names, lo1 for the odd one.
// EntryHi keeps hi afterwards, so this also changes the current address space.
static void set_entry(u32 index, u32 hi, u32 lo0, u32 lo1)
{
    WRITE("$0", index);
    WRITE("$10", hi);
    WRITE("$2", lo0);
    WRITE("$3", lo1);
    asm volatile("tlbwi; ehb" : : : "memory");
}

// Fills the 16 entries with pages of the unmapped segment, which no access looks up in the TLB.
// The pages differ, because two entries for the same page are not allowed: entry 3 gets
// 0x80006000.
static void clear_tlb()
{
    for (u32 i = 0; i < 16; i++)
        set_entry(i, 0x80000000 + i * 0x2000, 0, 0);
}

static void run_tlb()
{
    // The physical address, shifted to where EntryLo has its frame number. The array is aligned to
    // 8 KB, so the low bits are free for the flags and adding 0x40 gives the next page.
    const u32 frame = (reinterpret_cast<u32>(pages) & 0x1fffffff) >> 6;
    volatile u32 *const page = reinterpret_cast<u32 *>(0x00404000);

    // A zero page mask means 4 KB pages; the zero in Wired below lets tlbwr use any entry.
    WRITE("$5", 0);
    WRITE("$6", 0);
    // The low three bits are the flags of the even page and the next three those of the odd page:
    // 1 is global, 2 valid, 4 dirty. For bits = 14 the even page gets 6, valid and writable, and
    // the odd one gets 1, global but not valid.
    for (u32 bits = 0; bits < 64; bits++) {
        // The entry belongs to address space 1. From space 2 it matches only if both halves have
        // the global bit.
        for (u32 asid = 1; asid < 3; asid++) {
            set_entry(3, 0x00404001, frame | (bits & 7) | 0x18, (frame + 0x40) | bits >> 3 | 0x18);
            // Needed in each round, as set_entry and the tlbr below both overwrite EntryHi.
            WRITE("$10", 0x00404000 | asid);
            // Counted in words: 1024 of them lead to the odd page.
            for (u32 odd = 0; odd < 2048; odd += 1024) {
                mix(page[odd + 5]);
                page[odd + 5] = bits * 7 + asid;
                // Tells whether the store above got through.
                mix(page[odd + 5]);
            }
            asm volatile("tlbp; ehb");
            // On a miss only the top bit of Index is defined, so a fixed number stands for it.
            mix(READ("$0") >> 31 ? 99 : READ("$0"));
            asm volatile("tlbr; ehb");
            mix(READ("$10"));
            mix(READ("$2"));
            mix(READ("$3"));
        }
    }
    // Read through the unmapped segment, to show in which frames the stores really arrived.
    for (auto &p : pages)
        mix(p[5]);
    report("tlb permissions");

    volatile u32 *const moving = reinterpret_cast<u32 *>(0x00600000);
    /* One virtual page moves from frame to frame, without any other sign of it. */
    for (u32 i = 0; i < 16; i++) {
        // The entry number goes round three entries and the frame round four, so the two do not
        // move in step. The odd page is not valid but has the global bit, because an entry is
        // global only if both halves are.
        set_entry(2 + i % 3, 0x00600000, (frame + 0x40 * (i & 3)) | 0x1f, 1);
        *moving = i;
        // The next round uses another entry for the same page, and two matching entries must not
        // exist together.
        set_entry(2 + i % 3, 0x80000000 + 0x2000 * (2 + i % 3), 0, 0);
    }
    // The last four stores remain, so the pages hold 12, 13, 14 and 15.
    for (auto &p : pages)
        mix(p[0]);
    report("tlb remapping");

    /* More pages than entries, supplied by the refill handler. */
    clear_tlb();
    // The supplied entries are not global, so they belong to this address space, which has to stay
    // current for the loop.
    WRITE("$10", 5);
    // The range is 1 MB, or 128 pairs of pages for 16 entries, so entries are replaced again and
    // again.
    mapped_from = 0x00800000;
    mapped_to = 0x00900000;
    frames_from = 0x00800000;
    for (u32 i = 0; i < 3000; i++) {
        volatile u32 *const at =
            reinterpret_cast<u32 *>(mapped_from + random_word() % 0x100000 / 4 * 4);
        *at = *at + i;
    }
    // The same frames seen without the TLB: an access that went to a wrong frame changes what is
    // read here.
    for (u32 at = 0x80800000; at < 0x80900000; at += 4)
        mix(*reinterpret_cast<u32 *>(at));
    clear_tlb();
    report("tlb refills");
}

/* ---- User mode: what is allowed there, and code in mapped pages. ---- */

#define USER_CODE(name, text)                                                                      \
    extern "C" const u32 name[], name##_end[];                                                     \
    asm(".text; .balign 4; .globl " #name ", " #name "_end\n.set push; .set noreorder; "           \
        ".set noat; .set mips32r2\n" #name ": " text "\n" #name "_end: .set pop")

// The slot counts $4 up even in the last round. From 3 to 1000 the sum in $2 is 500497.
USER_CODE(user_loop, "move $2, $0; 1: addu $2, $2, $4; bne $4, $5, 1b; addiu $4, $4, 1; syscall");
// Mostly things that user mode forbids. None stands in a delay slot, so the handler can step over
// each fault and the code gets to its final system call. The last load is misaligned as well: 1000
// + 1.
USER_CODE(user_faults, "lui $8, 0x8000; lw $2, 0($8); mfc0 $2, $12; sw $2, 0($8); tlbwr; eret; "
                       "di; cache 0, 0($8); rdhwr $2, $3; addu $2, $2, $4; lw $9, 1($5); syscall");

// Copies each program into the two pages, runs it in user mode at their mapped address and mixes
// the result, along with the exceptions on the way.
static void run_user()
{
    struct {
        const char *name;
        const u32 *from, *to;
    } const programs[] = {{"user loop", user_loop, user_loop_end},
                          {"user faults", user_faults, user_faults_end}};
    const u32 frame = (reinterpret_cast<u32>(pages) & 0x1fffffff) >> 6;
    const u32 size = 2 * 4096;

    // One global entry maps both pages, valid and writable, so no refill disturbs the run.
    set_entry(0, 0x00402000, frame | 0x1f, (frame + 0x40) | 0x1f);
    for (const auto &p : programs) {
        /* At every place around the page boundary, so that a slot stands in the next page. */
        const u32 length = (p.to - p.from) * 4;
        // At first the program ends right at the boundary, at last it starts there. The loop is 20
        // bytes long and so starts at 4076 to 4096; from 4084 its delay slot is the first word of
        // the second page.
        for (u32 start = 4096 - length; start <= 4096; start += 4) {
            u32 *const copy = reinterpret_cast<u32 *>(reinterpret_cast<u32>(pages) + start);
            for (u32 i = 0; i < length / 4; i++)
                copy[i] = p.from[i];
            // The processor may still hold instructions of the previous copy. The step must not be
            // longer than a cache line, or some of them would survive.
            for (u32 i = 0; i < size; i += 16)
                asm volatile("synci 0(%0)" : : "r"(reinterpret_cast<u32>(pages) + i) : "memory");
            // Allows rdhwr in user mode for every other start and forbids it for the rest, so both
            // outcomes are covered.
            WRITE("$7", start % 8 ? 0xf : 0);
            mix(enter_user(0x00402000 + start, 3, 1000));
        }
        report(p.name);
    }
    clear_tlb();
}

/* ---- Code that changes, and interrupts. ---- */

static void run_changing_code()
{
    // The alignment keeps the three instructions in one cache line, so a single synci reaches
    // them.
    static u32 code[64] __attribute__((aligned(64)));
    // Each round rewrites the function and calls it at once. The third instruction is the delay
    // slot of the return, so the result is 4i: for i = 10 it is 10 + 30 = 40. If old code ran, an
    // earlier result would show. The largest immediate, 897, is still positive.
    for (u32 i = 0; i < 300; i++) {
        code[0] = 0x24020000 | i;       /* li v0, i */
        code[1] = 0x03e00008;           /* jr ra */
        code[2] = 0x24420000 | (i * 3); /* addiu v0, v0, 3i */
        asm volatile("sync; synci 0(%0); sync; ehb" : : "r"(code) : "memory");
        mix(reinterpret_cast<u32 (*)()>(code)());
    }
    report("changing code");
}

static void run_interrupts()
{
    const u32 before = exceptions;
    // Requests software interrupt 0 while Status does not allow it, so the count must not move
    // yet.
    WRITE("$13", 0x100);
    mix(exceptions - before);
    WRITE("$12", 0x101); /* pending before it was allowed */
    asm volatile("nop; nop");
    mix(exceptions - before);
    // Software interrupt 1, while the mask allows only number 0.
    WRITE("$13", 0x200); /* masked */
    asm volatile("nop; nop");
    mix(exceptions - before);
    WRITE("$12", 0);
    // Replaces the checksum, because the handler has mixed in an EPC. One interrupt prints as
    // 00000001.
    WRITE("$13", 0);
    /* Where an interrupt falls is up to each machine: only that it comes is compared. */
    sum = exceptions - before;
    report("software interrupts");

    const u32 count = READ("$9");
    // Setting Compare also withdraws a timer interrupt that is still pending from before.
    WRITE("$11", count + 200000);
    WRITE("$12", 0x8001);
    const u32 seen = exceptions;
    while (exceptions == seen)
        asm volatile("wait");
    WRITE("$12", 0);
    // Unsigned subtraction stays right if the counter wraps: from 0xffffff00 to 0x00030c40 are
    // exactly 200000 steps.
    const bool in_time = READ("$9") - count >= 200000;
    // One interrupt that did not come early gives 2.
    sum = exceptions - seen + in_time;
    report("timer");

    WRITE("$12", 1);
    u32 value;
    // di and ei return Status as it was before them. The interrupt enable bit therefore reads 1
    // and then 0 around di, and 0 and then 1 around ei.
    asm volatile("di %0; ehb" : "=r"(value));
    mix(value);
    mix(READ("$12"));
    asm volatile("ei %0; ehb" : "=r"(value));
    mix(value);
    mix(READ("$12"));
    WRITE("$12", 0);
    report("di ei");
}

int main()
{
    // The refill tests need a TLB in which none of their addresses matches, whatever it held at
    // the start.
    clear_tlb();
    run_arithmetic();
    run_accesses();
    run_exceptions();
    run_tlb();
    run_user();
    run_changing_code();
    run_interrupts();
    // Compared as the last line, to show that the run did not stop halfway.
    put("end\n");
    return 0;
}
