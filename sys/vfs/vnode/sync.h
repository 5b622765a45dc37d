/* Writing everything back. */
#pragma once

struct lwp;

extern "C" {
void do_sys_sync(lwp *); /* begins */
int vfs_syncwait();      /* waits; how many buffers are still busy in the end */
}
