#include "cli/options.h"

/* `./run --help` prints this text too, straight from this file. */
const char board::help_text[] = R"(Usage: board IMAGE [OPTION]...

Runs a kernel image on a simulated router board, with its console on this terminal.

Options:
  --board ri120|rb433uah  the board; otherwise the image's name tells
  --memory 64|128         MiB of RAM
  --limit N               stop after N instructions, idle cycles included
  --seed N                seed of everything random; the same seed gives the same run
  --reboots N             when the kernel resets the board, boot again, up to N times,
                          with the contents of RAM kept

  --expect TEXT           wait until the console prints TEXT ...
  --send TEXT             ... then type TEXT; \n, \r, \t, \e and \xNN are understood.
                          A last TEXT to expect ends the run with success
  --script FILE           the same from a file: lines `expect TEXT`, `send TEXT`, `break`

  --gdb PORT|stdio        wait for gdb-multiarch, which then controls the kernel
  --trace[=FILE]          every call of a function: cycle, name and arguments
  --profile               at the end, the functions by instructions spent
  --help

Keys: Ctrl-A, then x to quit, b to send a break, r to reset the board, h for help,
Ctrl-A for itself.

Exit status: 0 when the kernel resets the board after a halt or a reboot, or the user
quits; 1 when the kernel panics, hangs or does what a real board would not forgive, or an
expected text never comes; 2 for a wrong command line or image; 3 when the limit is
reached; 4 when a disk loses its power on request.
)";
