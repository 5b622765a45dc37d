/*
 * The console as an open file, for programs that run before there are terminals: output
 * appears as it is written, and a read waits for a line, with echo and editing.
 */
#pragma once

/* Put the console behind descriptors 0 to 2 of the current process, which has none open. */
int open_console_files();
