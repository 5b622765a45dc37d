/* The end of a process. */
#pragma once

struct lwp;

/* By its last thread, with p_lock held. */
extern "C" [[noreturn]] void exit1(lwp *, int code, int sig);
