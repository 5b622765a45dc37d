/* The registers of the stopped thread, as the trap frame has them. It goes on with what is here. */
#pragma once

#include "arch/mips/cpu/md_records.h"
#include "ddb/variable.h"

inline constexpr int DDB_REGISTERS = TF_PC + 1;

extern "C" int ddb_regs[DDB_REGISTERS];

extern const db_var_entry db_regs[DDB_REGISTERS - 1]; /* all but the one that is always 0 */
