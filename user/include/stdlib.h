/*
 * Declares the heap, sorting and exit; what malloc() gives goes back through free().
 */
#pragma once

#include <cstddef>

extern "C" {
void *malloc(std::size_t);
void free(void *);
void qsort(void *items, std::size_t count, std::size_t size,
           int (*compare)(const void *, const void *));
[[noreturn]] void exit(int status);
}
