#pragma once

struct syncobj;

extern "C" {
extern const syncobj lwp_park_syncobj; /* of threads that are parked */
}
