/*
 * The extensions model: policies that are all off at first, each with a switch in the sysctl tree.
 * Some give ordinary users more rights, to mount and to choose CPUs; others take some, to see what
 * others do and to link to their files. Above securelevel 0 the curtain is only switched on, and
 * the others only off.
 */
#pragma once

#include "kern/hook/module.h"

extern const modinfo extensions_modinfo;

extern "C" {
extern int dovfsusermount; /* users may mount on directories of their own */
extern int curtain;        /* users see no processes and sockets of others */
extern int user_set_cpu_affinity;
extern int hardlink_check_uid; /* users link only to files of their own, */
extern int hardlink_check_gid; /* or of their groups */

int extensions_modcmd(modcmd_t, void *);
}
