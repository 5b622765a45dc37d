/* A share of something in percent, which can be set through a node below `vm`. */
#pragma once

struct uvm_pctparam {
    int pct;
    int scaled;                                 /* in parts of 256 */
    int (*check)(uvm_pctparam *, int proposed); /* may be null; an error refuses the value */
};

extern "C" {
void uvm_pctparam_init(uvm_pctparam *, int pct, int (*check)(uvm_pctparam *, int));
void uvm_pctparam_set(uvm_pctparam *, int pct);
int uvm_pctparam_get(const uvm_pctparam *);
int uvm_pctparam_check(uvm_pctparam *, int pct);
int uvm_pctparam_createsysctlnode(uvm_pctparam *, const char *name, const char *description);
}

inline int UVM_PCTPARAM_APPLY(const uvm_pctparam *param, int total)
{
    return int((long long)total * param->scaled >> 8);
}
