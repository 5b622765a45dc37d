/* How the debugger resets the board: set at start-up. */
#pragma once

extern "C" void (*cpu_reset_address)();
