/* How a time daemon reaches the clock's correction. */
#include "abi/timex.h"
#include "kern/auth/kauth.h"
#include "kern/sysctl/functions.h"
#include "kern/sysctl/sysctl.h"
#include "kern/thread/lwp.h"
#include "kern/time/clock/ntp.h"
#include "kern/time/syscalls.h"
#include "machine/copy.h"

// The daemon's structure goes in and comes back filled in; the clock's state, such as TIME_OK, is
// the system call's return value.
int sys_ntp_adjtime(lwp *l, const sys_ntp_adjtime_args *uap, register_t *state)
{
    timex clock;

    if (int error = copyin(uap->tp, &clock))
        return error;
    // Without modes the call just tells how things are, and needs no privilege.
    if (clock.modes != 0)
        if (int error = kauth_authorize_system(l->l_cred, KAUTH_SYSTEM_TIME,
                                               KAUTH_REQ_SYSTEM_TIME_NTPADJTIME))
            return error;
    ntp_adjtime1(&clock);
    // The modes are carried out by now: an error from here does not mean that nothing has changed.
    if (int error = copyout(clock, uap->tp))
        return error;
    *state = ntp_timestatus();
    return 0;
}

int sys___ntp_gettime50(lwp *, const sys___ntp_gettime50_args *uap, register_t *state)
{
    // A null pointer is allowed: the caller then learns just the state.
    if (uap->ntvp) {
        ntptimeval clock;
        ntp_gettime(&clock);
        if (int error = copyout(clock, uap->ntvp))
            return error;
    }
    *state = ntp_timestatus();
    return 0;
}

static int sysctl_kern_ntptime(const sysctl_request *r, const sysctlnode *node)
{
    ntptimeval clock;

    ntp_gettime(&clock);
    return sysctl_lookup_in(r, node, clock);
}

void sysctl_kern_ntptime_setup(sysctllog **)
{
    // The size must stay that of the structure which the handler fills in.
    sysctl_createv({.path = {CTL_KERN, 25},
                    .name = "ntptime",
                    .type = CTLTYPE_STRUCT,
                    .flags = CTLFLAG_PERMANENT,
                    .size = sizeof(ntptimeval),
                    .handler = sysctl_kern_ntptime});
}
