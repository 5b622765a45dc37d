/* The device through which the time can be set. */
#pragma once

struct cdevsw;
struct modinfo;

extern const cdevsw clockctl_cdevsw;
extern const modinfo clockctl_modinfo;
