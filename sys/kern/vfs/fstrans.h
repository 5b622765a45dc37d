/* Operations on file systems, which a suspension of the file system waits for. */
#pragma once

struct lwp;

extern "C" void fstrans_lwp_dtor(lwp *);
