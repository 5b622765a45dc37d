/*
 * Authorisation. Code that is about to do something privileged asks with the credentials of
 * who wants it; listeners decide. 0 or an error number.
 */
#pragma once

struct kauth_cred;

/* Actions of the system scope, and what exactly is asked. */
enum kauth_system_action : int {
    KAUTH_SYSTEM_REBOOT = 10,
    KAUTH_SYSTEM_SYSCTL = 13,
    KAUTH_SYSTEM_TIME = 14,
};

enum kauth_system_req : int {
    KAUTH_REQ_SYSTEM_SYSCTL_ADD = 12,
    KAUTH_REQ_SYSTEM_SYSCTL_DELETE = 13,
    KAUTH_REQ_SYSTEM_SYSCTL_DESC = 14,
    KAUTH_REQ_SYSTEM_SYSCTL_MODIFY = 15,
    KAUTH_REQ_SYSTEM_SYSCTL_PRVT = 16,
    KAUTH_REQ_SYSTEM_TIME_TIMECOUNTERS = 21,
};

extern "C" {
int kauth_authorize_system(kauth_cred *, int action, int request, void *, void *, void *);
}
