/*
 * Adds error and signal texts and strdup(), whose copy the caller frees.
 */
#pragma once

#include "lib/libkern/string.h"

extern "C" {
const char *strerror(int error);
const char *strsignal(int signal);
char *strdup(const char *);
}
