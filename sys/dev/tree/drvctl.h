/* Through this device programs ask what hangs on a device, and for its properties. */
#pragma once

struct cdevsw;

extern const cdevsw drvctl_cdevsw;
