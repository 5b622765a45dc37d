/* How the debugger resets the board: set at start-up. */
#pragma once

using reset_function = void();

extern "C" reset_function *cpu_reset_address;
