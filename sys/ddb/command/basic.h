/* The commands that belong to the interpreter itself. */
#pragma once

#include "kern/base/debugger.h"

db_command_function db_help_cmd, db_fncall, db_reboot_cmd, db_sync_cmd, db_kill_proc;

void db_kill_init(); /* once there are soft interrupts */
