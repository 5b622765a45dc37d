/*
 * Kinds of interfaces that are made on request, by a name of their own and a number: lo1, carp0. A
 * kind that is not there yet may come with the module "if_" and its name.
 */
#pragma once

#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"
#include <cstddef>

struct if_cloners_request;
struct ifnet;

struct if_clone {
    list_link<if_clone> ifc_list;
    const char *ifc_name;
    std::size_t ifc_namelen;
    int (*ifc_create)(if_clone *, int unit);
    int (*ifc_destroy)(ifnet *); /* null: they stay */
};

extern "C" {
extern kmutex if_clone_mtx; /* held while an interface is made or destroyed */

void if_clone_attach(if_clone *);
void if_clone_detach(if_clone *);
if_clone *if_clone_lookup(const char *name, int *unit)
    LETS_GO(if_clone_mtx); /* null: no such kind, or no such name */
int if_clone_list(if_cloners_request *);
}
