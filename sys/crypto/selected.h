/* Tells programs which implementation of a cipher the kernel uses. */
#pragma once

#include "kern/sysctl/sysctl.h"

/* Create kern.crypto.CIPHER.selected, a string that the handler gives with the next function. */
void crypto_create_selected(const char *cipher, sysctl_handler *);
int crypto_report_selected(const sysctl_request *, const sysctlnode *, const char *name);
