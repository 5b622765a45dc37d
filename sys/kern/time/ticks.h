/* The clock tick as a unit of time: `hz` a second, counted since the clock started. */
#pragma once

extern "C" {
extern int hz;
unsigned getticks();
}
