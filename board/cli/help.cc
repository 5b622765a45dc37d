#include "cli/options.h"

/* `./run --help` prints this text too, straight from this file. */
const char board::help_text[] = R"(Usage: board IMAGE [OPTION]...

Runs a kernel image on a simulated router board, with its console on this terminal.

Options:
  --board ri120|rb433uah  the board; otherwise the image's name tells
  --memory 64|128         MiB of RAM; an RB433UAH always has 128
  --limit N               stop after N instructions, idle cycles included
  --seed N                seed of everything random: when interrupts come, how long disks
                          take; the same seed gives the same run
  --reboots N             when the kernel resets the board, boot again, up to N times,
                          with the contents of RAM kept. At a terminal it always does,
                          unless the kernel has panicked
  --pulses PPM            an exact clock on the serial port's carrier line: a pulse a second.
                          The board's own clock runs PPM millionths too fast
  --real-line             the console's line has its real speed, 115200 baud, instead of 16
                          times as much, and what the serial port has no room for is lost
  --incoherent-caches     caches that keep what they have until the kernel writes it back
                          or invalidates it: what a bus master needs and nobody synced
                          shows at once. ./test runs with them

  --expect TEXT           wait until the console prints TEXT ...
  --send TEXT             ... then type TEXT; \n, \r, \t, \e and \xNN are understood.
                          A last TEXT to expect ends the run with success
  --script FILE           the same from a file: lines `expect TEXT`, `send TEXT`, `break`,
                          `pause MILLISECONDS`, `usb unplug N|echo`, `usb plug N|echo`,
                          `usb fault ...` and `usb power-cut ...` with values as below, counted
                          from then on

  --disk FILE[,size=64M][,sector=4096][,speed=full][,cbi[=plain]][,removable][,behind-hub]
         [,record=FILE]   a USB disk kept in FILE, which is made when a size is given; the other
                          file gets its writes and flushes: see tests/promises_test
  --fault WHAT[,disk=N][,read|write|command=CODE][,sectors=A-B][,n=N][,times=N|always]
                          what goes wrong with the N-th such command, and how often:
                          io-error, stall, stalled-status, phase-error, short-status,
                          wrong-signature, wrong-tag, short-data, no-data, empty-sense,
                          hang, no-answer, unplug, write-protected, no-medium,
                          getting-ready, false-residue, empty-packet or shy. Only
                          command=3 strikes the REQUEST SENSE after a failure. Or with the
                          USB controller: controller-reset, controller-error,
                          controller-stray; on the RI120 controller-start, on the RB433UAH
                          controller-firmware
  --power-cut write=N|end[,disk=N][,seed=N][,keep=all|none|3+5+6]
                          the power fails after this write, or when the run is over; the seed
                          or a list of writes tells which of the unflushed ones survive
  --usb-echo full|high[,behind-hub]
                          a USB device for tests, which sends back the isochronous packets
                          that it gets
  --usb-capture FILE      the USB traffic, for tshark or Wireshark
  --pci PART[,PART]...    a PCI card for tests: card, or one with a fault: looping-list,
                          odd-list, no-product-data; bus-errors: absent devices end in
                          bus errors instead of reading as ones

  --gdb PORT|stdio        wait for gdb-multiarch, which then controls the kernel
  --trace[=FILE]          every call of a function: cycle, name and arguments
  --profile               at the end, the functions by instructions spent; behind --expect
                          and --send it counts from that point of the dialogue on
  --help

Keys: Ctrl-A, then x to quit, b to send a break, r to reset the board, h for help,
Ctrl-A for itself.

Exit status: 0 when the kernel resets the board after a halt or a reboot, or the user
quits; 1 when the kernel panics, hangs or does what a real board would not forgive, or an
expected text never comes; 2 for a wrong command line or image; 3 when the limit is
reached, or the kernel waits for somebody to type; 4 when a disk loses its power on request.
)";
