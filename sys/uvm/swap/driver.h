/* The drum in the tables of devices: block major 1, character major 3. */
#pragma once

struct bdevsw;
struct cdevsw;

extern const bdevsw swap_bdevsw;
extern const cdevsw swap_cdevsw;
