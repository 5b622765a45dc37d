/* Terminals, as far as those who print on them need them. */
#pragma once

#include "abi/types.h"
#include "kern/sync/mutex.h"

struct pgrp;
struct session;

struct tty {
    dev_t t_dev;
    pgrp *t_pgrp;       /* in the foreground, or null */
    session *t_session; /* that it controls, or null; holds a reference to it */
};

extern "C" {
int ttywait(tty *); /* until its output is out */
/* A character to the terminal's output; negative when it takes none. */
int tputchar(int c, int flags, tty *);
/* Whether the output queue has room, if need be after waiting for it. */
int ttycheckoutq(tty *, int wait);
}
