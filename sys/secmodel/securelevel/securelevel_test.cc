/*
 * Runs a table of requests through the levels -1 to 2 and expects EPERM as soon as a row's level
 * is reached, and 0 before. Small wrappers give the different kauth calls one signature, so that a
 * row can name the call it needs. Every request is made with cred0, so that a refusal comes from
 * the level and not from a lack of privilege.
 */
#include "secmodel/securelevel/securelevel.h"

#include "abi/errno.h"
#include "kern/auth/kauth.h"
#include "kern/process/proc.h"
#include "kern/test/ktest.h"
#include "secmodel/secmodel.h"

static int ask_system(int action, int request)
{
    return kauth_authorize_system(cred0, action, request);
}

// The number goes into argument 2, behind the process and a null pointer, because
// writes_to_first_process looks for it there.
static int ask_first_process(int action, int argument)
{
    return kauth_authorize_process(cred0, action, initproc, nullptr, KAUTH_ARG(argument));
}

static int ask_network(int action, int request)
{
    return kauth_authorize_network(cred0, action, request);
}

static int ask_machdep(int action, int)
{
    return kauth_authorize_machdep(cred0, action);
}

static int ask_device(int action, int argument)
{
    return kauth_authorize_device(cred0, action, KAUTH_ARG(argument));
}

static int ask_passthru(int, int bits)
{
    return kauth_authorize_device_passthru(cred0, 0, bits, nullptr);
}

/* What programs cannot ask for, or would not hear the answer to. */
KTEST(levels_forbid_more_and_more)
{
    // Higher than each level that the loop tries, so such a row has to give 0 throughout.
    constexpr int NEVER = 100;
    static constexpr struct {
        int (*ask)(int action, int request);
        int action, request, level;
    } cases[] = {
        {ask_system, 3, 0, 1},
        {ask_system, KAUTH_SYSTEM_SETIDCORE, 0, 1},
        {ask_system, KAUTH_SYSTEM_SYSCTL, KAUTH_REQ_SYSTEM_SYSCTL_DESC, 1},
        {ask_system, KAUTH_SYSTEM_SYSCTL, KAUTH_REQ_SYSTEM_SYSCTL_MODIFY, NEVER},
        {ask_system, KAUTH_SYSTEM_TIME, KAUTH_REQ_SYSTEM_TIME_RTCOFFSET, 1},
        {ask_system, KAUTH_SYSTEM_TIME, KAUTH_REQ_SYSTEM_TIME_ADJTIME, NEVER},
        {ask_system, KAUTH_SYSTEM_MOUNT, KAUTH_REQ_SYSTEM_MOUNT_UNMOUNT, NEVER},
        {ask_first_process, 7, 9, 0},
        {ask_first_process, 7, 10, 0},
        {ask_first_process, 7, 8, NEVER},
        {ask_network, 3, 15, 2},
        {ask_network, 3, 16, 2},
        {ask_machdep, 2, 0, 2},
        {ask_machdep, 3, 0, NEVER},
        {ask_machdep, 4, 0, 1},
        {ask_machdep, 5, 0, 1},
        {ask_machdep, KAUTH_MACHDEP_DEVMEM, 0, 1},
        {ask_machdep, 13, 0, 1},
        {ask_passthru, 0, 0x4, NEVER},
        {ask_passthru, 0, 0x6, 1},
        {ask_device, KAUTH_DEVICE_ENTROPY_ADD_CREDIT, 0, 2},
        {ask_device, KAUTH_DEVICE_ENTROPY_ADD, 0, NEVER},
        {ask_device, 13, 0, 1},
    };

    const int before = securelevel;
    // The level is written directly, because the sysctl would refuse to lower it again. The loop
    // starts below 0 to see the rows of level 0 pass once: action 7 with request 9 gives 0 at -1,
    // and EPERM from 0 on.
    for (securelevel = -1; securelevel <= 2; securelevel++) {
        bool above = false;
        // The capitals check that case does not matter in a question. Above 0 is false at -1 and
        // 0, and true at 1 and 2.
        KCHECK_EQ(secmodel_eval("org.quarix.secmodel.securelevel", "Is-Securelevel-Above",
                                KAUTH_ARG(0), &above),
                  0);
        KCHECK_EQ(above, securelevel > 0);
        for (const auto &c : cases)
            KCHECK_EQ(c.ask(c.action, c.request), securelevel >= c.level ? EPERM : 0);
    }
    securelevel = before;
}
