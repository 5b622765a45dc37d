/* The random devices, and what the entropy pool answers to them. */
#pragma once

#include "kern/module/hook.h"

struct cdevsw;
struct knote;
struct uio;

extern const cdevsw rnd_cdevsw; /* minor 0 waits for entropy, 1 never */

extern "C" {
void random_device_init();
int dogetrandom(uio *, unsigned flags); /* the bytes for getrandom() */
}

/* Commands of older programs, for a module that knows them. */
extern module_hook<int(unsigned long command, void *data)> rnd_ioctl_50_hook;

int entropy_ioctl(unsigned long command, void *data); /* ENOTTY */
int entropy_poll(int events);
int entropy_kqfilter(knote *);
void entropy_control_init();
