/* The console as an open file, for programs that the tests run. */
#pragma once

/* Put the console behind descriptors 0 to 2 of the current process, which has none open. */
int open_console_files();
