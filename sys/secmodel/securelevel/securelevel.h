/*
 * The securelevel model: a router can be sealed after it has started. The level only rises, but for
 * process 1, and at each level more is forbidden even to the superuser: a table says what. The
 * model allows nothing.
 */
#pragma once

#include "kern/hook/module.h"

extern const modinfo securelevel_modinfo;

extern "C" {
extern int securelevel; /* 0 at first; below that nothing is forbidden */

int securelevel_modcmd(modcmd_t, void *);
int securelevel_eval(const char *question, void *level, void *result); /* "is-securelevel-above" */
}
