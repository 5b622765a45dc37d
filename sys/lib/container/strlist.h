/*
 * Lists of strings in one piece of memory: each with its NUL, one behind the other. The
 * last one's NUL is the last byte. Null or no length: an empty list.
 */
#pragma once

#include <cstddef>

extern "C" {
/* The string at the offset, which moves to the next one. Null at the end. */
const char *strlist_next(const char *list, std::size_t length, std::size_t *offset);

std::size_t strlist_count(const char *list, std::size_t length);
const char *strlist_string(const char *list, std::size_t length, std::size_t index);
int strlist_index(const char *list, std::size_t length, const char *string); /* -1: none */

/* A score: the earlier the string, or the first that the pattern fits, the higher. 0: none. */
int strlist_match(const char *list, std::size_t length, const char *string);
int strlist_pmatch(const char *list, std::size_t length, const char *pattern);

/* The list is in memory from kmem_alloc() and moves. May sleep. */
bool strlist_append(char **list, std::size_t *length, const char *string);
}
