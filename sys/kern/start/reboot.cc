/* The orderly stop. */
#include "kern/process/lwp.h"
#include "kern/sched/switch.h"
#include "kern/start/start.h"
#include "machine/atomic.h"
#include "machine/machdep.h"

constinit int shutting_down = 0;

static constinit lwp *volatile rebooter = nullptr;

void kern_reboot(int howto, char *bootstr)
{
    lwp *self = curlwp;
    auto *owner = static_cast<lwp *>(atomic_cas_ptr(&rebooter, nullptr, self));

    if (owner && owner != self) {
        /* Nothing else runs during a panic, so the thread that was rebooting never ends. */
        if (!panicstr)
            for (;;)
                kpause("reboot", false, 1, nullptr);
        rebooter = self;
    }
    shutting_down = 1;
    cpu_reboot(howto, bootstr);
}
