/*
 * The superuser model: who acts with the effective user id 0 may do what is listed here. It
 * never denies anything, and has no opinion on other users.
 */
#pragma once

#include "kern/hook/module.h"

extern const modinfo suser_modinfo;

extern "C" {
int suser_modcmd(modcmd_t, void *);
int suser_eval(const char *question, void *cred, void *result); /* "is-root" */
}
