/*
 * What programs see of this processor: how calls are made, what each trap is told as, and
 * which registers are theirs to keep.
 */
#include "children.h"
#include <abi/clone.h>
#include <abi/syscall.h>
#include <abi/ucontext.h>
#include <errno.h>
#include <initializer_list>
#include <signal.h>
#include <stdlib.h>
#include <string.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/sysctl.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

extern "C" {
int getcontext(ucontext_t *);
int setcontext(const ucontext_t *);
// As used below, operation 0 makes the sequence one that begins again when it is interrupted, and
// 1 takes that back.
int rasctl(const void *address, unsigned length, int operation);
int sysarch(int operation, void *argument);

/*
 * Load every register that a program has from its word in the row, with hi and lo at 26 and 27,
 * count at down to 0, and store them all in the next row.
 */
void hold_registers(unsigned (*rows)[32]);

/*
 * An atomic sequence, from its first label to the second. It takes many rounds to get through,
 * unless it begins a second time. Returns how often it began.
 */
int run_sequence(unsigned rounds);
// Labels in the assembly below; declared as arrays, their names are the addresses.
extern const char sequence[], sequence_end[];
}

// hold_registers keeps the caller's $sp in word 0 of the first row and uses $sp as pointer to the
// rows, so that all other registers are free for patterns. $2 and $3 carry hi and lo before they
// get their own values, and again after they are stored. The second row begins at 128, which is 32
// words. In run_sequence $2 counts the beginnings and $4 the rounds; a second beginning makes
// sltiu give 0 and leaves at once, so the result is 1 or 2.
asm(R"(
    .pushsection .text.hold_registers, "ax", @progbits
    .set    push
    .set    noreorder
    .set    noat
hold_registers:
    addiu   $sp, $sp, -40
    .irp    n, 16, 17, 18, 19, 20, 21, 22, 23
    sw      $\n, (\n - 16) * 4($sp)
    .endr
    sw      $30, 32($sp)
    sw      $31, 36($sp)
    sw      $sp, 0($4)
    move    $sp, $4
    lw      $2, 26 * 4($sp)
    lw      $3, 27 * 4($sp)
    mthi    $2
    mtlo    $3
    .irp    n, 1,2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20,21,22,23,24,25,28,30,31
    lw      $\n, \n * 4($sp)
    .endr
1:  bnez    $1, 1b
    addiu   $1, $1, -1
    .irp    n, 2,3,4,5,6,7,8,9,10,11,12,13,14,15,16,17,18,19,20,21,22,23,24,25,28,30,31
    sw      $\n, 128 + \n * 4($sp)
    .endr
    mfhi    $2
    mflo    $3
    sw      $2, 128 + 26 * 4($sp)
    sw      $3, 128 + 27 * 4($sp)
    lw      $sp, 0($sp)
    .irp    n, 16, 17, 18, 19, 20, 21, 22, 23
    lw      $\n, (\n - 16) * 4($sp)
    .endr
    lw      $30, 32($sp)
    lw      $31, 36($sp)
    jr      $ra
    addiu   $sp, $sp, 40

run_sequence:
    move    $2, $0
sequence:
    addiu   $2, $2, 1
1:  sltiu   $3, $2, 2
    beqz    $3, sequence_end
    addiu   $4, $4, -1
    bnez    $4, 1b
    nop
sequence_end:
    jr      $ra
    nop
    .set    pop
    .popsection
)");

struct call_result {
    // What the kernel leaves in v0 and a3: when failed is not 0, the value is the error number.
    unsigned value, failed;
};

/* Calls as no compiler makes them: number and arguments as given, the rest from the stack. */
static call_result raw_call(unsigned number, unsigned a, unsigned b, unsigned c, unsigned d,
                            const unsigned *stack)
{
    // Each variable is tied to the register where the kernel expects it; a3 is an argument first,
    // and tells of failure afterwards.
    register unsigned v0 asm("$2") = number;
    register unsigned a0 asm("$4") = a, a1 asm("$5") = b, a2 asm("$6") = c, a3 asm("$7") = d;
    register const unsigned *t0 asm("$8") = stack;

    // The stack pointer is exchanged just around the call and waits in $16, which the kernel
    // preserves. So the given stack is read by the kernel alone, and may be an address that would
    // trap here.
    asm volatile("move $16, $sp; move $sp, %[t0]; syscall; move $sp, $16"
                 : "+r"(v0), "+r"(a3)
                 : "r"(a0), "r"(a1), "r"(a2), [t0] "r"(t0)
                 : "$3", "$16", "memory");
    return {v0, a3};
}

/*
 * The instruction stands in the delay slot of a branch, which is taken or not. True when the
 * program goes on where it should. v0 is the number of a call, and then its result.
 */
#define IN_DELAY_SLOT(instruction, taken, v0)                                                      \
    [](int is_taken, unsigned &number) {                                                           \
        register unsigned call asm("$2") = number;                                                 \
        int way;                                                                                   \
        asm volatile(".set push; .set noreorder\n li %[way], 1\n bnez %[taken], 1f\n " instruction \
                     "\n li %[way], 0\n1: .set pop"                                                \
                     : "+r"(call), [way] "=&r"(way)                                                \
                     : [taken] "r"(is_taken)                                                       \
                     : "$3", "$7", "memory");                                                      \
        number = call;                                                                             \
        return way == is_taken;                                                                    \
    }(taken, v0)

/* The last argument of lseek() decides: a bad one is told before a descriptor that is not open. */
static unsigned seek_error(const void *stack)
{
    // The offset takes the last two registers, so the last argument is word 4 of the stack, behind
    // the four words that belong to the registers. There 0 is valid and leads to EBADF, while 99
    // gives EINVAL.
    const call_result r = raw_call(SYS_lseek, 77, 0, 0, 0, static_cast<const unsigned *>(stack));
    CHECK(r.failed);
    return r.value;
}

static void use_stack_arguments()
{
    // A page of its own that nothing has written to: the kernel itself must be able to bring it
    // in, and finds 0 there.
    alignas(8192) static char untouched[8192];
    static char odd[32];
    unsigned stack[6] = {};

    CHECK(seek_error(stack) == EBADF);
    stack[4] = 99;
    CHECK(seek_error(stack) == EINVAL);
    CHECK(seek_error(untouched) == EBADF);
    // The stack begins at odd + 2, which is not aligned for words. Its word 4 covers the bytes 16
    // to 19, and the last is the lowest one on this big-endian processor, so the word is 99.
    odd[2 + 19] = 99;
    CHECK(seek_error(odd + 2) == EINVAL);
    // Word 4 lies 16 bytes further: from 0x7ffffff0 that is the first address of the kernel, and
    // from 0xfffffff0 it wraps around to 0.
    for (unsigned bad : {0x7ffffff0u, 0x80000000u, 0xfffffff0u})
        CHECK(seek_error(reinterpret_cast<void *>(bad)) == EFAULT);
}

static void make_calls()
{
    sigset_t old = {}, set = {{1, 2, 3, 4}};
    const unsigned new_set = unsigned(&set), old_set = unsigned(&old);
    alignas(8) unsigned stack[16] = {};

    /* Through number 0 the third argument is the last in a register; through 198 the second. */
    stack[4] = old_set;
    call_result r = raw_call(SYS_syscall, SYS_sigprocmask, SIG_SETMASK, new_set, old_set, stack);
    CHECK(!r.failed);
    // The number takes two registers here, 0 and the number itself, which leaves the old set to
    // word 4 of the stack. The new set is null, so the call only asks, and must find the words 1
    // and 2 that the call before has set.
    r = raw_call(SYS___syscall, 0, SYS_sigprocmask, SIG_BLOCK, 0, stack);
    CHECK(!r.failed && old.bits[0] == 1 && old.bits[1] == 2);
    // Signals blocked above would otherwise stay blocked for all later tests.
    set = {};
    CHECK(sigprocmask(SIG_SETMASK, &set, nullptr) == 0);

    use_stack_arguments();

    /* Arguments that cannot be read, and a call that does not exist. */
    r = raw_call(SYS___syscall, 0, SYS_sigprocmask, SIG_BLOCK, 0,
                 reinterpret_cast<unsigned *>(0x80000000));
    CHECK(r.failed && r.value == EFAULT);

    for (int taken : {0, 1}) {
        // Set anew in each round, as the result of the call replaces it.
        unsigned v0 = SYS_getpid;
        CHECK(IN_DELAY_SLOT("syscall", taken, v0));
        CHECK(pid_t(v0) == getpid());
    }
}

/* A child has none of the pages yet, and the kernel carries out the branch and what is behind it.
 */
static void run_what_nobody_may_read()
{
    constexpr unsigned PAGE = 8192;
    static constexpr unsigned code[] = {
        0x45000002, /* bc1f 1f, the last of its page */
        0x24020005, /* li $2, 5 */
        0x24020006, /* li $2, 6 */
        0x03e00008, /* 1: jr $31 */
        0,
    };
    void *pages =
        mmap(nullptr, 2 * PAGE, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    // Random access is advised so that touching the first page is no reason to bring in the second
    // along with it.
    CHECK(pages != MAP_FAILED && madvise(pages, 2 * PAGE, POSIX_MADV_RANDOM) == 0);
    // The branch is the last word of the first page, and its delay slot the first word of the
    // second.
    char *start = static_cast<char *>(pages) + PAGE - 4;
    memcpy(start, code, sizeof(code));
    // Neither page can be read as data any more, only executed.
    CHECK(mprotect(pages, 2 * PAGE, PROT_EXEC) == 0);

    const pid_t pid = started(fork());
    if (pid == 0)
        _exit(reinterpret_cast<int (*)()>(start)());
    int status = -1;
    // The condition is clear in the child, so the branch is taken: the slot sets 5, the 6 is
    // skipped, and the child exits with 5. A kernel that lost the branch would give 6, one that
    // lost the slot neither.
    CHECK(waitpid(pid, &status, 0) == pid && status == 5 << 8);
    CHECK(munmap(pages, 2 * PAGE) == 0);
}

// Written by step_over() and read after the trap, hence volatile.
static volatile int last_signal, last_code;
static volatile vaddr_t last_address;

/* Note what was told, and go on behind the instruction. */
static void step_over(int signal, siginfo_t *info, void *context)
{
    auto *uc = static_cast<ucontext_t *>(context);

    last_signal = signal;
    last_code = info->_info._code;
    last_address = info->si_addr;
    // TRAPS has put the address of its label 2 there. Without a new address the same instruction
    // would trap again, without end.
    uc->uc_mcontext.__gregs[_REG_EPC] = uc->uc_mcontext.__gregs[15]; /* t7 */
}

/* An instruction that traps; the handler finds in t7 where to go on. */
#define TRAPS(instruction, value)                                                                  \
    [] {                                                                                           \
        register unsigned t0 asm("$8") = value;                                                    \
        asm volatile(".set push; .set noreorder; .set noat\n"                                      \
                     "la $15, 2f\n" instruction "\n nop\n2: .set pop"                              \
                     : "+r"(t0)                                                                    \
                     :                                                                             \
                     : "$9", "$15", "memory");                                                     \
    }

// The processor has no unit for these instructions as far as the rest of the program is concerned,
// so the assembler is allowed them just here.
#define FP_TRAPS(instruction, value)                                                               \
    TRAPS(".set hardfloat; .set fp=32\n1: " instruction "\n .set softfloat\n", value)

// It lies in memory that can only be read, so storing to it is refused though the page exists.
// Adding 2 makes its address bad for a word, and setting bit 2 makes it bad for a double.
static const int constant = 1;

static void take_traps()
{
    // Misaligned ldc1 and swc1 to a constant are expected as SEGV_MAPERR, unlike their integer
    // counterparts above, which tell BUS_ADRALN and SEGV_ACCERR.
    struct {
        const char *what;
        void (*deed)();
        int signal, code;
    } const traps[] = {
        {"load from page 0", TRAPS("lw $9, 0($8)", 8), SIGSEGV, SEGV_MAPERR},
        {"store to a constant", TRAPS("sw $9, 0($8)", unsigned(&constant)), SIGSEGV, SEGV_ACCERR},
        {"load from the kernel", TRAPS("lw $9, 0($8)", 0x80001000), SIGSEGV, SEGV_MAPERR},
        {"store to mapped kernel memory", TRAPS("sw $9, 0($8)", 0xc0000000), SIGSEGV, SEGV_MAPERR},
        {"misaligned load", TRAPS("lw $9, 0($8)", unsigned(&constant) + 2), SIGBUS, BUS_ADRALN},
        {"overflow", TRAPS("add $9, $8, $8", 0x7fffffff), SIGFPE, FPE_FLTOVF},
        {"checked division by 0", TRAPS("teq $0, $0, 7", 0), SIGFPE, FPE_INTDIV},
        {"break for division by 0", TRAPS("break 7", 0), SIGFPE, FPE_INTDIV},
        {"break for overflow", TRAPS("break 6", 0), SIGFPE, FPE_INTOVF},
        {"break", TRAPS("break 5", 0), SIGTRAP, TRAP_TRACE},
        {"no instruction", TRAPS(".word 0x7c00003c", 0), SIGILL, ILL_ILLOPC},
        {"floating point of later processors", FP_TRAPS("madd.s $f2, $f4, $f6, $f8", 0), SIGILL,
         ILL_ILLOPC},
        {"a second condition", FP_TRAPS("bc1t $fcc1, 2f", 0), SIGILL, ILL_ILLOPC},
        {"floating load from page 0", FP_TRAPS("lwc1 $f2, 0($8)", 8), SIGSEGV, SEGV_MAPERR},
        {"misaligned floating load", FP_TRAPS("ldc1 $f2, 0($8)", unsigned(&constant) | 4), SIGSEGV,
         SEGV_MAPERR},
        {"floating store to a constant", FP_TRAPS("swc1 $f2, 0($8)", unsigned(&constant)), SIGSEGV,
         SEGV_MAPERR},
    };

    struct sigaction action = {};
    action.sa_sigaction = step_over;
    for (int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGTRAP, SIGILL})
        CHECK(sigaction(signal, &action, nullptr) == 0);
    for (const auto &trap : traps) {
        // Cleared each time, so that an instruction which does not trap is not taken for the one
        // before it.
        last_signal = 0;
        trap.deed();
        if (last_signal != trap.signal || last_code != trap.code) {
            print(trap.what, ": signal ", last_signal, ", code ", last_code);
            failed_checks++;
        }
    }
}

/* A handler that changes nothing goes on behind a check of the compiler's. */
static void return_from_checks()
{
    static volatile int checks;

    checks = 0;
    signal(SIGFPE, [](int) { checks = checks + 1; });
    for (int taken : {0, 1}) {
        unsigned v0 = 0;
        CHECK(IN_DELAY_SLOT("break 7", taken, v0));
        CHECK(IN_DELAY_SLOT("teq $0, $0, 7", taken, v0));
    }
    asm volatile("break 6");
    // Two in each of the two rounds, and the break 6 behind them. Had the kernel gone on at the
    // wrong place after a delay slot, IN_DELAY_SLOT would have told.
    CHECK(checks == 5);
}

// Overwrites registers that a function need not save, so the compiler adds nothing to restore
// them: only the kernel can.
static void clobber(int)
{
    asm volatile("li $8, -1; li $9, -1; li $10, -1; li $25, -1; mthi $0; mtlo $0" ::
                     : "$8", "$9", "$10", "$25", "hi", "lo");
}

/* A signal in the middle of a computation leaves no trace in it. */
static void keep_registers()
{
    unsigned t1, t9, hi, lo, failed;
    // Asked before the registers below are filled, because a call in between could change them.
    const unsigned self = getpid();

    signal(SIGUSR1, clobber);
    register unsigned v0 asm("$2") = SYS_kill;
    register unsigned a0 asm("$4") = self, a1 asm("$5") = SIGUSR1;
    // The signal is sent to the process itself and handled before kill() returns to it. $7 starts
    // as 15 to show that the kernel really sets it to 0 for success.
    asm volatile("li $9, 11; li $25, 12; li $10, 13; mthi $10; li $10, 14; mtlo $10\n"
                 "li $7, 15; syscall\n"
                 "move %0, $9; move %1, $25; mfhi %2; mflo %3; move %4, $7"
                 : "=&r"(t1), "=&r"(t9), "=&r"(hi), "=&r"(lo), "=&r"(failed), "+r"(v0)
                 : "r"(a0), "r"(a1)
                 : "$3", "$7", "$8", "$9", "$10", "$25", "hi", "lo", "memory");
    // Each value differs from the others, and from the -1 and 0 of clobber(), so a lost or
    // exchanged register is noticed.
    CHECK(t1 == 11 && t9 == 12 && hi == 13 && lo == 14 && failed == 0 && v0 == 0);
}

/* A context may ask for any mode; the program stays in its own. */
static void ask_for_kernel_mode()
{
    // Static, so that it is not part of what setcontext() brings back: getcontext() returns twice,
    // and the count tells which time it is.
    static volatile int rounds;
    ucontext_t context = {};

    rounds = 0;
    CHECK(getcontext(&context) == 0);
    rounds = rounds + 1;
    if (rounds == 1) {
        context.uc_mcontext.__gregs[_REG_SR] = 0;
        // The context goes on right behind the system call in getcontext(), where a3 is looked at
        // to see whether it failed.
        context.uc_mcontext.__gregs[7] = 0; /* a3: getcontext() has succeeded */
        setcontext(&context);
        CHECK(!"setcontext() returns");
    }
    // The load from the kernel must trap as before. This relies on step_over(), which take_traps()
    // has left installed for SIGSEGV.
    last_signal = 0;
    TRAPS("lw $9, 0($8)", 0x80001000)();
    CHECK(last_signal == SIGSEGV);

    // A context that does not include the registers of the processor is refused.
    context.uc_flags &= ~_UC_CPU;
    CHECK(setcontext(&context) == -1 && errno == EINVAL);
}

// Returns the status as wait reports it: 0 if the deed came back, the number of the signal if one
// ended the child.
static int status_of_child(void (*deed)())
{
    int status = -1;
    const pid_t pid = started(fork());
    if (pid == 0) {
        deed();
        _exit(0);
    }
    CHECK(waitpid(pid, &status, 0) == pid);
    return status;
}

/* Where no frame fits, the handler cannot run: the process ends. */
template <unsigned Stack>
static void signal_on_bad_stack()
{
    // The signal is delivered while $sp is the given value, so its frame would have to go there.
    // keep_registers() must have installed the handler: by default SIGUSR1 would end the process
    // itself, and the status would not be SIGILL.
    raw_call(SYS_kill, getpid(), SIGUSR1, 0, 0, reinterpret_cast<unsigned *>(Stack));
}

// Below 0 the frame wraps to the top of the address space, below 100 there is no room for it, and
// the others are at or behind the border of the kernel's addresses.
static void use_bad_stacks()
{
    CHECK(status_of_child(signal_on_bad_stack<0>) == SIGILL);
    CHECK(status_of_child(signal_on_bad_stack<100>) == SIGILL);
    CHECK(status_of_child(signal_on_bad_stack<0x80000000>) == SIGILL);
    CHECK(status_of_child(signal_on_bad_stack<0x80000100>) == SIGILL);
    CHECK(status_of_child(signal_on_bad_stack<0xffffffff>) == SIGILL);
}

/* Only the AR9344 has the DSP extension. */
static bool has_accumulators()
{
    std::size_t size = 0;
    auto *model = static_cast<char *>(read_setting("hw.model", &size));

    CHECK(model);
    const bool is_ar9344 = strcmp(model, "Atheros AR9344") == 0;
    // The text was allocated for the caller, so it is compared first and then released.
    free(model);
    return is_ar9344;
}

// Mask 1 selects just the lowest small field of the control register, so only small values such as
// 5, 6 and 7 can be read back from it.
static void set_accumulator(unsigned value)
{
    asm volatile(".set push; .set dsp; mtlo %0, $ac2; wrdsp %0, 1; .set pop" : : "r"(value));
}

static bool accumulator_is(unsigned value)
{
    unsigned low, control;
    asm volatile(".set push; .set dsp; mflo %0, $ac2; rddsp %1, 1; .set pop"
                 : "=r"(low), "=r"(control));
    return low == value && control == value;
}

/* Where there are accumulators, they belong to each process, too. */
static void keep_accumulators()
{
    // step_over() is still installed for SIGILL, and would catch what is to end the child.
    signal(SIGILL, SIG_DFL);
    if (!has_accumulators()) {
        CHECK(status_of_child([] { set_accumulator(5); }) == SIGILL);
        return;
    }
    set_accumulator(5);
    // The child starts with the 5 of its parent, then sets 6 in its own copy. That the parent
    // still has 5 shows that the two are switched with the processes.
    CHECK(status_of_child([] {
              const bool inherited = accumulator_is(5);
              set_accumulator(6);
              _exit(inherited ? 0 : 1);
          }) == 0);
    CHECK(accumulator_is(5));
    // The 7 belongs to the handler alone; on return from the signal the 5 must be back.
    signal(SIGUSR1, [](int) { set_accumulator(7); });
    CHECK(kill(getpid(), SIGUSR1) == 0);
    CHECK(accumulator_is(5));
}

constexpr unsigned LONG_TIME = 40000000; /* rounds of two instructions: some tenths of a second */

// Register n holds n times the pattern. With an odd pattern these all differ, so a value from
// another register is noticed as well as one from another process.
static bool registers_stay(unsigned pattern, unsigned rounds)
{
    static unsigned rows[2][32];

    for (unsigned n = 2; n < 32; n++)
        rows[0][n] = pattern * n;
    // Word 1 is $1, which hold_registers() counts down while the others hold their patterns.
    rows[0][1] = rounds;
    hold_registers(rows);
    // Word 29 is left out, since $sp points to the rows; 26 and 27 stand for hi and lo.
    for (unsigned n = 2; n < 32; n++)
        if (n != 29 && rows[1][n] != pattern * n)
            return false;
    return true;
}

/* Take the processor away from whoever computes, again and again, and use all registers. */
[[noreturn]] static void interfere()
{
    for (unsigned pattern = 1;; pattern++) {
        // Sleeping for a millisecond gives the processor back to the one who computes, and waking
        // up takes it away again.
        const timespec moment = {0, 1000000};
        nanosleep(&moment, nullptr);
        registers_stay(~pattern, 100);
    }
}

static void compute_beside_others()
{
    const pid_t pid = in_child(interfere);

    CHECK(registers_stay(0x12345679, LONG_TIME));

    // Not registered yet, so it begins once.
    CHECK(run_sequence(1000) == 1);
    CHECK(rasctl(sequence, sequence_end - sequence, 0) == 0);
    // So many rounds do not pass without an interruption. The kernel then goes back to the first
    // label, the second beginning is counted, and the sequence leaves at once: 2.
    CHECK(run_sequence(LONG_TIME) == 2);
    CHECK(rasctl(sequence, sequence_end - sequence, 1) == 0);
    // It is interrupted as before, but is no longer registered, and so goes on where it was.
    CHECK(run_sequence(LONG_TIME) == 1);

    end_child(pid);
}

// More than the processor's table of translations is likely to keep at once; nothing touches them
// before look_for_kernel_addresses().
static char memory[64][8192]; /* a page each */

/* What the kernel uses for itself, and a program can look at all the same. */
#define LEFT_BY(instruction)                                                                       \
    [](unsigned address) {                                                                         \
        register unsigned a0 asm("$4") = address;                                                  \
        unsigned k0, k1;                                                                           \
        asm volatile(".set push; .set noreorder; .set noat\n" instruction                          \
                     "\n move %0, $26; move %1, $27; .set pop"                                     \
                     : "=&r"(k0), "=&r"(k1), "+r"(a0)                                              \
                     :                                                                             \
                     : "$2", "$3", "$5", "$6", "$7", "$8", "memory");                              \
        return k0 > k1 ? k0 : k1;                                                                  \
    }

// The first round reaches pages that do not exist yet, the second finds them present, so both the
// long and the short way through the kernel are taken.
static void look_for_kernel_addresses()
{
    static constexpr struct {
        const char *after;
        unsigned (*left)(unsigned address);
    } ways[] = {
        {"a page fault or TLB refill", LEFT_BY("sb $0, 0($4)")},
        {"a system call", LEFT_BY("li $2, 20; syscall")},
        {"reading the thread pointer", LEFT_BY("rdhwr $3, $29")},
        {"floating point", LEFT_BY(".set hardfloat; mfc1 $3, $f0; .set softfloat")},
        {"interrupts", LEFT_BY("li $8, 200000; 1: bnez $8, 1b; addiu $8, $8, -1")},
    };

    for (const auto &way : ways)
        for (int round = 0; round < 2; round++)
            for (auto &page : memory) {
                const unsigned left = way.left(unsigned(page));
                // LEFT_BY gives the larger of the two registers, so one comparison finds an
                // address of the kernel in either. The first find ends the test and counts once.
                if (left >= 0x80000000) {
                    print("after ", way.after, ": ", left);
                    failed_checks++;
                    return;
                }
            }
}

extern "C" int clone_to(int flags, void *stack, void (*function)()) asm("clone_to");
// Flags and stack are already in $4 and $5, where call 287 wants them. Who gets 0 in $2 is the
// child: it runs the function from $6 on the new stack, and must not return, since the caller's
// frame is not on that stack; so it ends with call 1.
asm(R"(
    .pushsection .text.clone_to, "ax", @progbits
    .set    push
    .set    noreorder
clone_to:
    li      $2, 287
    syscall
    bnez    $2, 1f
    nop
    jalr    $6
    nop
    li      $2, 1
    syscall
1:  jr      $ra
    nop
    .set    pop
    .popsection
)");

/* What one process decides about a signal holds for all that share its actions. */
static void share_actions()
{
    // The stack grows downwards, so the child starts near its end, with 64 bytes left above for
    // the words that a called function may store its arguments in.
    alignas(8) static char stack[8192];
    int status = -1;

    signal(SIGSEGV, SIG_IGN);
    const pid_t pid = clone_to(CLONE_VM | CLONE_SIGHAND | SIGCHLD, stack + sizeof(stack) - 64, [] {
        const timespec moment = {0, 50000000};
        nanosleep(&moment, nullptr);
        asm volatile("sw $0, 16($0)");
    });
    CHECK(pid > 0);
    // Decided while the child still sleeps its 50 milliseconds. With actions of its own the child
    // would go on ignoring SIGSEGV; as they are shared, the store to address 16 ends it.
    signal(SIGSEGV, SIG_DFL);
    CHECK(waitpid(pid, &status, 0) == pid && status == SIGSEGV);
}

/* Short sleeps do not make up for a low priority. Returns the share in percent. */
static int share_of_sleeper()
{
    const timespec length = {2, 0}, moment = {0, 1000};
    pid_t rival = started(fork());
    if (rival == 0)
        for (;;)
            asm volatile("");
    const pid_t sleeper = started(fork());
    if (sleeper == 0) {
        CHECK(setpriority(0, 0, 20) == 0);
        for (;;) {
            nanosleep(&moment, nullptr);
            // Work between the sleeps, so that the sleeper would use a good share if sleeping
            // raised its priority. The empty asm keeps the compiler from removing the loop.
            for (int i = 0; i < 300000; i++)
                asm volatile("");
        }
    }
    nanosleep(&length, nullptr);
    timespec used = {};
    // The clock of another process, named by its number; it has to be read before end_child() ends
    // that process.
    CHECK(clock_gettime(CLOCK_PROCESS_CPUTIME_BIT + sleeper, &used) == 0);
    end_child(rival);
    end_child(sleeper);
    // The time is 2000 milliseconds, so a twentieth of those used is the percentage: 500 make 25.
    return (used.tv_sec * 1000 + used.tv_nsec / 1000000) / 20;
}

static void flush_caches()
{
    struct {
        const void *address;
        unsigned length;
        int which;
    } request = {&constant, 4, 0};

    // All of 1, 2 and 3 are accepted, and 4 is the first that is not.
    for (int which : {1, 2, 3}) {
        request.which = which;
        CHECK(sysarch(0, &request) == 0);
    }
    request.which = 4;
    CHECK(sysarch(0, &request) == -1 && errno == EINVAL);
    // Valid again, so that the next error can only come from the operation.
    request.which = 1;
    CHECK(sysarch(1, &request) == -1 && errno == EOPNOTSUPP);
    CHECK(sysarch(0, nullptr) == -1 && errno == EFAULT);
    CHECK(sysarch(2, &request) == -1 && errno == ENOSYS);
}

// The order matters: take_traps() leaves the handler that ask_for_kernel_mode() needs, and
// keep_registers() the one for use_bad_stacks().
int main()
{
    const rlimit no_cores = {};

    // A core dump would set another bit in the status of a child, and comparing it with the bare
    // number of a signal would fail.
    CHECK(setrlimit(RLIMIT_CORE, &no_cores) == 0);
    make_calls();
    run_what_nobody_may_read();
    take_traps();
    return_from_checks();
    keep_registers();
    ask_for_kernel_mode();
    use_bad_stacks();
    keep_accumulators();
    compute_beside_others();
    flush_caches();
    look_for_kernel_addresses();
    share_actions();
    const int share = share_of_sleeper();
    // Two processes compete, so an equal share would be near 50 percent.
    if (share > 25) {
        print("a process of low priority got ", share, " percent of the time");
        failed_checks++;
    }
    print("done");
    return failed_checks != 0;
}
