/* Who may see and change a process. */
#pragma once

struct kauth_cred;

extern "C" {
void procinit_sysctl();

/* 0 when whoever has the credentials is the one that the process belongs to; or EPERM. */
int proc_uidmatch(kauth_cred *, kauth_cred *target);
}

/* The process scope's answers that need no security model. */
void proc_listen();
