/*
 * Gives the debugger names for the stopped thread's registers. Each entry of the table leads to
 * its slot in ddb_regs, and one function reads or writes through that pointer, so a value set by
 * name lands in the very array from which the thread goes on.
 */
#include "arch/mips/ddb/registers.h"

constinit int ddb_regs[DDB_REGISTERS] = {};

static int db_mips_variable_func(const db_var_entry *variable, db_value *value, int operation)
{
    if (operation == DB_VAR_GET)
        *value = *variable->valuep;
    else if (operation == DB_VAR_SET)
        *variable->valuep = *value;
    // Any other operation changes nothing and gets 0 as well.
    return 0;
}

// The index is the register's place in the trap frame, so names and places must stay paired.
#define REGISTER(name, index) {name, &ddb_regs[index], db_mips_variable_func}
constinit const db_var_entry db_regs[] = {
    REGISTER("at", 1),    REGISTER("v0", 2),    REGISTER("v1", 3),   REGISTER("a0", 4),
    REGISTER("a1", 5),    REGISTER("a2", 6),    REGISTER("a3", 7),   REGISTER("t0", 8),
    REGISTER("t1", 9),    REGISTER("t2", 10),   REGISTER("t3", 11),  REGISTER("t4", 12),
    REGISTER("t5", 13),   REGISTER("t6", 14),   REGISTER("t7", 15),  REGISTER("s0", 16),
    REGISTER("s1", 17),   REGISTER("s2", 18),   REGISTER("s3", 19),  REGISTER("s4", 20),
    REGISTER("s5", 21),   REGISTER("s6", 22),   REGISTER("s7", 23),  REGISTER("t8", 24),
    REGISTER("t9", 25),   REGISTER("k0", 26),   REGISTER("k1", 27),  REGISTER("gp", 28),
    REGISTER("sp", 29),   REGISTER("fp", 30),   REGISTER("ra", 31),  REGISTER("sr", 32),
    REGISTER("mdlo", 33), REGISTER("mdhi", 34), REGISTER("bad", 35), REGISTER("cs", 36),
    REGISTER("pc", 37),
};
#undef REGISTER
