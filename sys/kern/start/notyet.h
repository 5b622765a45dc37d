/* What the debugger wants to show of rooms that are not built yet. Each goes there, in the end. */
#pragma once

extern "C" {
void aio_print_jobs(void (*print)(const char *, ...));
void mqueue_print_list(void (*print)(const char *, ...));
}
