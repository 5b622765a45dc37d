/*
 * The device /dev/console: whatever is the console. Its first minor follows a redirection by a
 * terminal, for all but reading; the second one does not.
 */
#pragma once

#include "dev/switch/devsw.h"
#include "kern/hook/module.h"

extern const cdevsw cons_cdevsw;
extern const modinfo cons_modinfo;
