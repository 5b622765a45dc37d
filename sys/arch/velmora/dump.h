/* Crash dumps. */
#pragma once

extern "C" void dumpsys(); /* to the dump device, if there is one */
