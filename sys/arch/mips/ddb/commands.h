/* The commands behind "machine". */
#pragma once

#include "kern/base/debugger.h"

db_command_function db_cp0dump_cmd, db_cpuinfo_cmd, db_kvtophys_cmd, db_reset_cmd, db_tlbdump_cmd,
    db_watch_cmd, db_unwatch_cmd;
