/* Threads of programs. */
#pragma once

/* Flags of _lwp_create(). */
enum : unsigned {
    LWP_DETACHED = 0x40,  /* nobody will wait for it */
    LWP_SUSPENDED = 0x80, /* runs once it is continued */
};
