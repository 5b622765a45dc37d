/* Process accounting: a record for each process that ends, in a file. */
#pragma once

struct lwp;

/* `p_acflag`. */
enum : unsigned {
    AFORK = 0x1,  /* has not run a program of its own */
    ACORE = 0x8,  /* left a core file */
    AXSIG = 0x10, /* ended by a signal */
};

extern "C" int acct_process(lwp *);
