/*
 * One trie of routes for each address family that has any. An entry begins with its two nodes, so
 * that the leaf that a tree answers with is the entry. The leaves that every tree has of its own
 * are no routes, and stay in here.
 */
#pragma once

#include "net/route/route.h"

extern "C" {
void rtbl_init();

radix_node_head *rt_gettable(int family); /* null: it has no routes */

/* The best match, and the entry with exactly this key and mask. Null: none. */
rtentry *rt_matchaddr(const radix_node_head *, const sockaddr *destination);
rtentry *rt_lookup(const radix_node_head *, const sockaddr *destination, const sockaddr *netmask);

int rt_addaddr(radix_node_head *, rtentry *, const sockaddr *netmask); /* EEXIST */
rtentry *rt_deladdr(radix_node_head *, const sockaddr *destination, const sockaddr *netmask);

void rt_assert_inactive(const rtentry *);

/* The first route for which the function answers something but 0; null: none. */
rtentry *rtbl_search_matched_entry(int family, int (*)(rtentry *, void *), void *argument);
}
