/*
 * The calls that led somewhere, found by reading code: where does the function begin, how much
 * stack does it take, and where did it put its return address?
 */
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/primitives.h"
#include "arch/mips/cpu/routines.h"
#include "arch/mips/ddb/machine.h"
#include "arch/mips/ddb/prologue.h"
#include "arch/mips/ddb/registers.h"
#include "arch/mips/trap/vectors.h"
#include "ddb/access.h"
#include "ddb/show/show.h"
#include "kern/base/printf.h"
#include "kern/ksyms/ksyms.h"
#include "kern/process/proc.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/string.h"
#include "machine/thread.h"
#include <climits>

// Bounds the program counter in unwind_frame(): an address from here on is not taken for code.
extern "C" char edata[];

// Ends a walk through a damaged stack that would otherwise go on: the message comes once frame 101
// has been printed, when count is 100.
static constexpr int MAX_FRAMES = 101;

constinit int stacktrace_frames = INT_MAX;

// One step of the walk. The caller fills in pc, sp and what it knows of the registers;
// read_frame() adds start and size and replaces ra and a[] by what the function has saved on its
// stack.
struct call_frame {
    std::uint32_t pc;
    std::uint32_t sp;
    std::uint32_t ra; /* 0: nobody called, or nobody knows */
    std::uint32_t t9; /* as the innermost function has it */
    std::uint32_t a[4];
    std::uint32_t start; /* of the function; 0: unknown */
    int size;
    bool returns; /* the pc is where a call comes back to; else it was interrupted there */
};

// A refused address leaves *word as it was, so callers have to look at the result first.
static bool kdbpeek(std::uint32_t address, std::uint32_t *word, db_printer print)
{
    if (address % 4 != 0) {
        print("kdbpeek: unaligned address %#x\n", address);
        return false;
    }
    if (address == 0) {
        print("kdbpeek: NULL\n");
        return false;
    }
    *word = *reinterpret_cast<const std::uint32_t *>(address);
    return true;
}

// Has no way to report failure but its value. Neither substitute is a multiple of 4, so if it is
// taken for a return address, is_kernel_place() refuses it at the next frame and the trace says
// so, while 0 would have ended it silently.
static std::uint32_t kdbrpeek(std::uint32_t address, db_printer print)
{
    if (address % 4 != 0) {
        print("kdbrpeek: unaligned address %#x\n", address);
        return UINT32_MAX;
    }
    if (address == 0) {
        print("kdbrpeek: NULL\n");
        return 0xdeadfeed;
    }
    return *reinterpret_cast<const std::uint32_t *>(address);
}

/* Where the function that has the address begins; 0: nobody knows. */
static std::uint32_t function_by_symbol(const call_frame &frame, db_printer print)
{
    const std::uint32_t pc = frame.pc;
    std::uint32_t offset, call;
    std::uint32_t start = db_search_symbol(pc, DB_STGY_XTRN, &offset);

    // An interrupted pc may well be the first instruction of a function, but a return address is
    // not expected there: it lies behind a call. That case is looked into below.
    if (start == 0 || offset != 0 || !frame.returns)
        return start;
    /* The call before it never returns: then its function ends there. */
    if (kdbpeek(pc - 8, &call, print) && call >> 26 == 3) {
        // The call is at pc - 8 and its delay slot at pc - 4, still in the caller. For a pc of
        // 0x80012340 the symbol is therefore looked up at 0x8001233c.
        start = db_search_symbol(pc - 4, DB_STGY_XTRN, &offset);
        return start == 0 || offset != 0 ? start : pc;
    }
    return pc;
}

/* Without symbols: behind the end of the function before. */
static std::uint32_t function_by_code(std::uint32_t pc, db_printer print)
{
    constexpr std::uint32_t eret = 0x42000018, jump_to_k0 = 0x03400008;
    std::uint32_t word;

    // Goes back word by word to the nearest instruction that ends a function. cpu_switchto is the
    // lower limit, where the search gives up.
    for (std::uint32_t at = pc - 4;; at -= 4) {
        if (at <= reinterpret_cast<std::uint32_t>(cpu_switchto) || !kdbpeek(at, &word, print))
            return 0;
        if (word != eret && !inst_return(word) && word != jump_to_k0)
            continue;
        // eret has no delay slot, the two jumps have one. Zero words behind it are padding: with
        // jr ra at 0x80020010 and zeros at 0x80020018 and 0x8002001c, the function begins at
        // 0x80020020.
        at += word == eret ? 4 : 8;
        while (at < pc && kdbpeek(at, &word, print) && word == 0)
            at += 4;
        return at;
    }
}

static bool read_frame(call_frame *frame, db_printer print)
{
    function_frame found;
    prologue_reader prologue;
    std::uint32_t word;

    frame->start =
        ksyms_available() ? function_by_symbol(*frame, print) : function_by_code(frame->pc, print);
    if (frame->start == 0)
        return false;
    // Reading stops at the pc, since what lies behind it has not run yet. Stopped right after a
    // first addiu sp,sp,-32, a function has a size of 32 but nothing saved, and ra still holds its
    // return address.
    for (std::uint32_t at = frame->start; at < frame->pc; at += 4)
        if (!kdbpeek(at, &word, print) || !prologue.take(word, &found))
            break;
    // If the instruction just before the pc gave the stack back, sp is the caller's already and
    // the offsets no longer fit. Forgetting the frame leaves a size of 0 and the return address in
    // ra.
    if (frame->pc > frame->start && kdbpeek(frame->pc - 4, &word, print) &&
        is_end_of_frame(word, found))
        found = {};
    for (int i = 0; i < 4; i++)
        if (found.saved >> (TF_A0 + i) & 1)
            frame->a[i] = kdbrpeek(frame->sp + found.offset[TF_A0 + i], print);
    // If ra was not saved, the value that came with the frame stays: the register for the
    // innermost function, or 0 further out, which ends the walk.
    if (found.saved >> TF_RA & 1)
        frame->ra = kdbrpeek(frame->sp + found.offset[TF_RA], print);
    else if (frame->returns && frame->start == reinterpret_cast<std::uint32_t>(kcopy))
        frame->ra = frame->t9; /* copyin() and copyout() end there, too */
    frame->size = found.size;
    return true;
}

static void print_frame(const call_frame &frame, db_printer print)
{
    const char *name = nullptr;
    char number[17];

    // Without a known start there is no name to look for. The number 0 stands in its place, and
    // the offset printed behind it is then the whole pc.
    if (frame.start != 0)
        db_symbol_values(frame.start, &name, nullptr);
    if (!name) {
        snprintf(number, sizeof(number), "%#x", frame.start);
        name = number;
    }
    print("%#x: %s+%#x (%#x,%#x,%#x,%#x) ra %#x sz %d\n", frame.sp, name, frame.pc - frame.start,
          frame.a[0], frame.a[1], frame.a[2], frame.a[3], frame.ra, frame.size);
}

// Instructions and stack frames are aligned to words, so a stray value often fails here before it
// is read through.
static bool is_kernel_place(std::uint32_t address)
{
    return address % 4 == 0 && address >= MIPS_KSEG0_START;
}

/* From the code that an exception runs to what it interrupted, whose registers it has saved. */
static bool leave_exception(call_frame *frame)
{
    if (frame->start != reinterpret_cast<std::uint32_t>(kernel_exception) &&
        frame->start != reinterpret_cast<std::uint32_t>(kernel_interrupt))
        return false;
    // The trap frame lies KERNFRAME_CALL above the stack pointer, and the stack of the interrupted
    // code begins KERNFRAME_SIZE above it.
    const auto *tf = reinterpret_cast<const trapframe *>(frame->sp + KERNFRAME_CALL);
    frame->pc = tf->tf_regs[TF_PC];
    frame->sp += KERNFRAME_SIZE;
    frame->ra = tf->tf_regs[TF_RA];
    frame->t9 = tf->tf_regs[TF_T9];
    // The pc is the interrupted instruction itself, and ra is a live register again, so a function
    // that has not saved it can still be followed.
    frame->returns = false;
    for (int i = 0; i < 4; i++)
        frame->a[i] = tf->tf_regs[TF_A0 + i];
    return true;
}

/* False: there is nothing behind it. */
static bool unwind_frame(call_frame *frame, db_printer print)
{
    bool known = false;

    // Cleared first, because a frame that is refused is printed as well and must not show the
    // values of the one before.
    frame->start = 0;
    frame->size = 0;
    if (!is_kernel_place(frame->sp))
        print("SP 0x%x: not in kernel\n", frame->sp);
    else if (!is_kernel_place(frame->pc) || frame->pc >= reinterpret_cast<std::uint32_t>(edata))
        print("PC 0x%x: not in kernel space\n", frame->pc);
    else
        known = read_frame(frame, print);
    if (!known)
        frame->ra = 0;
    print_frame(*frame, print);
    return frame->ra != 0;
}

static void print_calls(call_frame frame, db_printer print)
{
    for (int count = 0; count < stacktrace_frames && unwind_frame(&frame, print); count++) {
        // Such a frame would lead to itself: the same pc and the same stack pointer again.
        if (frame.ra == frame.pc && frame.size == 0) {
            print("stacktrace: loop!\n");
            return;
        }
        if (count == MAX_FRAMES - 1) {
            print("\nstackframe count exceeded\n");
            break;
        }
        // The trap frame has supplied pc, sp and ra together; the step to a caller below would
        // overwrite them.
        if (leave_exception(&frame))
            continue;
        // Out to the caller: with sp 0x80401fc0 and a size of 32 it goes on at 0x80401fe0. Its ra
        // is unknown until read_frame() finds it on the stack.
        frame.pc = frame.ra;
        frame.sp += frame.size;
        frame.ra = 0;
        frame.returns = true;
    }
    print("User-level: pid %d.%d\n", curlwp->l_proc->p_pid, curlwp->l_lid);
}

void stacktrace_subr(std::uint32_t a0, std::uint32_t a1, std::uint32_t a2, std::uint32_t a3,
                     std::uint32_t pc, std::uint32_t sp, std::uint32_t, std::uint32_t ra,
                     db_printer print)
{
    // returns stays false, so ra counts as the register's value at the pc.
    print_calls({.pc = pc, .sp = sp, .ra = ra, .a = {a0, a1, a2, a3}}, print);
}

/* Where the debugger has stopped the system. */
static call_frame stopped_frame()
{
    const auto r = [](int number) { return std::uint32_t(ddb_regs[number]); };

    return {.pc = r(TF_PC),
            .sp = r(TF_SP),
            .ra = r(TF_RA),
            .t9 = r(TF_T9),
            .a = {r(TF_A0), r(TF_A1), r(TF_A2), r(TF_A3)}};
}

// A printer for db_find_return(), which looks for a place and must not print on the way.
static void say_nothing(const char *, ...) {}

/* A kernel thread never returns from its first function: there is nothing behind it. */
static bool is_end_of_thread(std::uint32_t place)
{
    std::uint32_t offset;

    return (curlwp->l_flag & LW_SYSTEM) &&
           db_search_symbol(place, DB_STGY_XTRN, &offset) ==
               reinterpret_cast<std::uint32_t>(mips32r2_lwp_trampoline);
}

bool db_find_return(unsigned outwards, db_return_place *place)
{
    call_frame frame = stopped_frame();

    // One more round than `outwards`: 0 reads the stopped function alone and gives its return
    // place, 1 goes on through its caller. *place is written only on success.
    for (unsigned frames = 0; frames <= outwards; frames++) {
        if (!read_frame(&frame, say_nothing) || frame.ra == 0 || is_end_of_thread(frame.ra))
            return false;
        frame = {.pc = frame.ra, .sp = frame.sp + frame.size, .t9 = frame.t9, .returns = true};
    }
    *place = {frame.pc, frame.sp};
    return true;
}

/* From where the thread was switched away from, or where the debugger has stopped it. */
static void trace_thread(const lwp *l, db_printer print)
{
    const auto *pcb_ = static_cast<const pcb *>(db_read(&l->l_addr));
    std::uint32_t word[14];

    print("at %p\n", static_cast<const void *>(pcb_));
    // The stopped thread's registers are in ddb_regs; its pcb still has those of an earlier
    // switch.
    if (db_active && l == curlwp)
        return db_stack_trace_print(0, false, 0, "", print);
    db_read_bytes(reinterpret_cast<std::uintptr_t>(pcb_->pcb_context.val), sizeof(word),
                  reinterpret_cast<char *>(word));
    // A thread that was switched away appears as if stopped at the first instruction of
    // cpu_switchto: no prologue has run there, so the saved ra leads straight to its caller.
    stacktrace_subr(0, 0, 0, 0, reinterpret_cast<std::uint32_t>(cpu_switchto), word[L_SP],
                    word[L_S8], word[L_RA], print);
}

void db_stack_trace_print(std::uint32_t address, bool have_address, std::uint32_t,
                          const char *modifier, db_printer print)
{
    if (!have_address)
        return print_calls(stopped_frame(), print);
    // With 'a' the address is that of an lwp, which is read through db_read(). Without it, the
    // address is a process number, and the first thread in the list of that process is traced.
    if (strchr(modifier, 'a')) {
        const auto *l = reinterpret_cast<const lwp *>(address);
        print("pid %d.%d ", db_read(&db_read(&l->l_proc)->p_pid), db_read(&l->l_lid));
        return trace_thread(l, print);
    }
    print("pid %d ", int(address));
    const proc *p = db_proc_find(int(address));
    const lwp *l = p ? db_first(p->p_lwps) : nullptr;
    if (!l)
        print("not found\n");
    else
        trace_thread(l, print);
}

/* trace[/a][/l] [address] */
void db_stack_trace_cmd(std::uint32_t address, bool have_address, std::uint32_t count,
                        const char *modifier)
{
    // The modifier 'l' sends the trace through the kernel's printf() instead of the debugger's own
    // printer.
    db_stack_trace_print(address, have_address, count, modifier,
                         strchr(modifier, 'l') ? static_cast<db_printer>(printf) : db_printf);
}
