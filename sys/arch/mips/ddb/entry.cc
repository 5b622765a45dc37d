/* From a trap into the debugger, and back. */
#include "ddb/entry.h"
#include "arch/mips/ddb/registers.h"
#include "arch/mips/trap/trap.h"
#include "dev/switch/cons.h"
#include "kern/base/printf.h"
#include "lib/libkern/string.h"
#include "machine/ipl.h"

static constexpr unsigned KEYBOARD = ~0u; /* somebody asked for it at the console */

void cpu_Debugger()
{
    asm volatile(".word 0x0000000d"); /* break */
}

/* A fault inside a command is that command's end. */
static void announce(unsigned type)
{
    if (type == KEYBOARD) {
        printf("kernel: kdbint trap\n");
        return;
    }
    printf("kernel: %s trap\n", trap_names[type & 31]);
    if (type != T_BREAK && type != T_WATCH && db_recover)
        db_error("Faulted in DDB; continuing...\n");
}

int kdb_trap(unsigned type, trapframe *tf)
{
    announce(type);

    spl_guard closed(IPL_HIGH);
    memcpy(ddb_regs, tf->tf_regs, sizeof(ddb_regs));
    db_active++;
    cnpollc(1);
    db_trap(int(type & ~T_USER));
    cnpollc(0);
    db_active--;
    memcpy(tf->tf_regs, ddb_regs, sizeof(ddb_regs));
    return 1;
}
