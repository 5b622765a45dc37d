/*
 * A hash map whose lookups take no lock and write nothing.
 *
 * It is a trie over the bits of a key's hash: a root array, then nodes of 16 slots, each
 * with a child or a leaf. Writers lock only the node they change. What they take out stays
 * readable: it is staged, and the owner frees it once no reader can still see it:
 *
 *     value = thmap_del(map, key, length);
 *     staged = thmap_stage_gc(map);
 *     pserialize_perform(...);
 *     thmap_gc(map, staged);
 *
 * Everything is referred to by its offset from a base address.
 */
#pragma once

#include <cstddef>
#include <cstdint>

struct thmap;

struct thmap_ops {
    std::uintptr_t (*alloc)(std::size_t length); /* 0: no memory */
    void (*free)(std::uintptr_t offset, std::size_t length);
};

enum : unsigned {
    THMAP_NOCOPY = 0x1,  /* keep the caller's key; with base 0 only */
    THMAP_SETROOT = 0x2, /* the root array comes with thmap_setroot() */
};

extern "C" {
/* Null for a base that is not a multiple of 4, or without memory. */
thmap *thmap_create(std::uintptr_t base, const thmap_ops *, unsigned flags);
int thmap_setroot(thmap *, std::uintptr_t root); /* -1: there is one */
std::uintptr_t thmap_getroot(const thmap *);
void thmap_destroy(thmap *); /* the owner has emptied it */

void *thmap_get(thmap *, const void *key, std::size_t length);

/* What is stored now: the value, or the one that the key has already. Null: no memory. */
void *thmap_put(thmap *, const void *key, std::size_t length, void *value);
void *thmap_del(thmap *, const void *key, std::size_t length);

void *thmap_stage_gc(thmap *);
void thmap_gc(thmap *, void *staged);
}
