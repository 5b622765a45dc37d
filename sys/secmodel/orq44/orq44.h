/* The traditional model: the other models together, and nothing of its own. */
#pragma once

#include "kern/hook/module.h"

extern const modinfo secmodel_orq44_modinfo;

extern "C" int secmodel_orq44_modcmd(modcmd_t, void *);
