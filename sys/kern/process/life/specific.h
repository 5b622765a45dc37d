/* Specific data of processes. */
#pragma once

#include "lib/container/specificdata.h"

struct proc;

extern "C" {
/* Null until procinit_specificdata has run. There is one domain for all processes, so a key that
   is created once works with each of them. */
extern specificdata_domain *proc_specificdata_domain;

int proc_specific_key_create(specificdata_key_t *, specificdata_dtor_t);
void proc_specific_key_delete(specificdata_key_t);
void proc_initspecific(proc *);
void proc_finispecific(proc *);
void *proc_getspecific(proc *, specificdata_key_t);
void proc_setspecific(proc *, specificdata_key_t, void *data);
}

void procinit_specificdata();
