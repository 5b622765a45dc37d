/* The kernel's settings and what it tells of itself: a tree, whose nodes have names and numbers. */
#pragma once

#include "abi/sysctl.h"
#include <initializer_list>

extern "C" int sysctl(const int *path, unsigned length, void *value, std::size_t *size,
                      const void *new_value, std::size_t new_size) asm("__sysctl");

/* The children of a node. Gives their number, or -1. */
int list_settings(const int *path, unsigned length, sysctlnode *children, unsigned room);

/* From "kern.ostype" to the node and its numbers, whose count is the result; -1: there is none. */
int find_setting(const char *name, int *path, sysctlnode *found);

/* A list or text of any size, in memory from malloc(). Null: there is none, as errno tells. */
void *read_setting(const int *path, unsigned length, std::size_t *size);

/* The same by name; `more` are numbers behind those of the name. */
void *read_setting(const char *name, std::size_t *size, std::initializer_list<int> more = {});
