/* The device through which fingerprints of files are loaded; see abi/veriexec.h. */
#pragma once

struct cdevsw;

extern const cdevsw veriexec_cdevsw;
