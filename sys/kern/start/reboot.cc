/* The orderly stop. */
#include "kern/auth/kauth.h"
#include "kern/base/system.h"
#include "kern/hook/hooks.h"
#include "kern/sched/switch.h"
#include "kern/start/syscalls.h"
#include "kern/thread/head.h"
#include "machine/atomic.h"
#include "machine/copy.h"
#include "machine/machdep.h"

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
    docritpollhooks(); /* the program that keeps a watchdog quiet does not run any more */
    cpu_reboot(howto, bootstr);
}

int sys_reboot(lwp *l, const sys_reboot_args *args, register_t *)
{
    int error = kauth_authorize_system(cred_of(l), KAUTH_SYSTEM_REBOOT);
    if (error)
        return error;

    char text[128];
    char *bootstr = nullptr;
    if ((args->opt & HOWTO_STRING) && copyinstr(args->bootstr, text, sizeof(text), nullptr) == 0)
        bootstr = text;
    kern_reboot(args->opt, bootstr);
}
