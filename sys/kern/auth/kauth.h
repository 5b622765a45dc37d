/*
 * Authorisation. Code that is about to do something privileged asks with the credentials of
 * who wants it; listeners decide. 0 or an error number.
 */
#pragma once

#include "abi/types.h"

struct kauth_cred;
struct proc;

/* Actions of the system scope, and what exactly is asked. */
enum kauth_system_action : int {
    KAUTH_SYSTEM_CPU = 4,
    KAUTH_SYSTEM_REBOOT = 10,
    KAUTH_SYSTEM_SYSCTL = 13,
    KAUTH_SYSTEM_TIME = 14,
};

enum kauth_system_req : int {
    KAUTH_REQ_SYSTEM_CPU_SETSTATE = 3,
    KAUTH_REQ_SYSTEM_SYSCTL_ADD = 12,
    KAUTH_REQ_SYSTEM_SYSCTL_DELETE = 13,
    KAUTH_REQ_SYSTEM_SYSCTL_DESC = 14,
    KAUTH_REQ_SYSTEM_SYSCTL_MODIFY = 15,
    KAUTH_REQ_SYSTEM_SYSCTL_PRVT = 16,
    KAUTH_REQ_SYSTEM_TIME_TIMECOUNTERS = 21,
};

/* Actions of the process scope. */
enum kauth_process_action : int {
    KAUTH_PROCESS_PTRACE = 8,
    KAUTH_PROCESS_RLIMIT = 9,
};

enum kauth_process_req : int {
    KAUTH_REQ_PROCESS_CPUTIME = 2,
    KAUTH_REQ_PROCESS_RLIMIT_EXCEED = 13,
};

/* A number in place of one of the pointers that an authorisation is asked with. */
inline void *KAUTH_ARG(unsigned long number)
{
    return reinterpret_cast<void *>(number);
}

extern "C" {
void kauth_cred_hold(kauth_cred *);
void kauth_cred_free(kauth_cred *);
uid_t kauth_cred_getuid(kauth_cred *);

int kauth_authorize_process(kauth_cred *, int action, proc *, void *, void *, void *);
int kauth_authorize_system(kauth_cred *, int action, int request, void *, void *, void *);
}
