/*
 * Stops the system after a fatal error: one CPU claims the machine, the message goes to console
 * and log, the debugger gets its turn, and kern_reboot ends it. Both panic and kern_assert funnel
 * into vpanic, which may be entered again while it is still at work. The shared panicstr,
 * doing_shutdown and paniccpu tell a first panic from a later one.
 */
#include "kern/start/panic.h"
#include "kern/base/debugger.h"
#include "kern/base/system.h"
#include "kern/print/kprintf.h"
#include "kern/print/message.h"
#include "kern/print/msgbuf.h"
#include "kern/sched/preempt.h"
#include "kern/start/start.h"
#include "kern/thread/lwp.h"
#include "machine/atomic.h"
#include "machine/machdep.h"

constinit int dumponpanic = 1;
constinit int panicstart = 0;
constinit int panicend = 0;

static constinit cpu_info *volatile paniccpu = nullptr;
static constinit char scratchstr[384] = {};

/* One CPU reports; it stays with the thread that panicked, and no other thread runs. */
static void claim_system()
{
    // Early in start-up there is no current CPU or thread to claim with.
    if (!lwp0.l_cpu || !curlwp)
        return;

    cpu_info *self = curcpu();
    kpreempt_disable();
    // The swap yields null to the winner and self to a CPU that panics again; both go on. Any
    // other CPU spins here for good.
    auto *first = static_cast<cpu_info *>(atomic_cas_ptr(&paniccpu, nullptr, self));
    while (first && first != self)
        delay(10);
    curlwp->l_pflag |= LP_BOUND;
    self->ci_schedstate.spc_flags |= SPCF_OFFLINE;
}

static int reboot_flags()
{
    if (doing_shutdown) {
        printf("Skipping crash dump on recursive panic\n");
        return HOWTO_NOSYNC;
    }
    return HOWTO_NOSYNC | (dumponpanic ? HOWTO_DUMP : 0);
}

static void print_flags(const char *format, ...)
{
    FORWARD(kprintf, format, KPR_CONS | KPR_LOG, nullptr, nullptr);
}

static void panic_report(const char *format, va_list args)
{
    message whole;

    print_flags("panic: ");
    if (panicstr) {
        /* The first message stays: it is nearer to the cause. */
        kprintf(format, KPR_CONS | KPR_LOG, nullptr, nullptr, args);
    } else {
        // The bare format stands in while the text is built, so a panic inside vsnprintf already
        // counts as a second one.
        panicstr = format;
        vsnprintf(scratchstr, sizeof(scratchstr), format, args);
        print_flags("%s", scratchstr);
        panicstr = scratchstr;
    }
    print_flags("\n");
}

/* The debugger looks at things that may be damaged: then a command ends, and not the system. */
static void panic_in_debugger(const char *format, va_list args)
{
    db_printf("panic: ");
    db_vprintf(format, args);
    db_error("\nFaulted in DDB; continuing...\n");
}

void vpanic(const char *format, va_list args)
{
    if (db_recover)
        panic_in_debugger(format, args);
    claim_system();
    // Must precede the next line, or a first panic would take itself for a recursive one and skip
    // its dump.
    int howto = reboot_flags();
    doing_shutdown = 1;

    if (msgbuf_usable())
        panicstart = msgbufp->mb_write;
    panic_report(format, args);
    if (msgbuf_usable())
        panicend = msgbufp->mb_write;

    db_panic();
    kern_reboot(howto, nullptr);
}

void panic(const char *format, ...)
{
    va_list args;
    va_start(args, format);
    vpanic(format, args);
}

void kern_assert(const char *format, ...)
{
    if (panicstr)
        return;
    va_list args;
    va_start(args, format);
    vpanic(format, args);
}
