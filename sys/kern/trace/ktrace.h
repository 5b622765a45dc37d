/* Tracing of processes: records of what they do, written to a file. */
#pragma once

#include "kern/hook/tracer.h"

struct iovec;

extern "C" {
void ktrinit();

/* Does the current process record any of these? To be asked when ktrace_on is set. */
bool ktr_point(unsigned facilities);

/* A path is looked up; the second is for one that is tried below another root first. */
void ktr_namei(const char *path, std::size_t length);
void ktr_namei2(const char *root, std::size_t root_length, const char *path, std::size_t length);

/* Data that went to (0) or came from (1) the current process by a descriptor. */
void ktr_genio(int descriptor, int direction, user_ptr<const void>, std::size_t length, int error);
void ktr_geniov(int descriptor, int direction, const iovec *, std::size_t length, int error);

/* The current process runs a new program: a string of its arguments or its environment. */
void ktr_execarg(const char *, std::size_t length, bool environment);
void ktr_execfd(int descriptor, unsigned type); /* a descriptor that stays open, and its file's */

/* Other data, named by whoever has them recorded. More than 2048 bytes are left out: ENOSPC. */
void ktr_kuser(const char *name, const void *, std::size_t length);
int ktruser(const char *name, user_ptr<const void>, std::size_t length);
}
