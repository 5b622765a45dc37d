/*
 * Declares tracing of processes, into a path or an open descriptor, and user records.
 */
#pragma once

#include "abi/ktrace.h"

extern "C" {
int ktrace(const char *path, int operation, int facilities, pid_t);
int fktrace(int fd, int operation, int facilities, pid_t);
int utrace(const char *label, const void *, std::size_t);
}
