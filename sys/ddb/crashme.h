/*
 * Ways to crash the kernel on purpose, to try what happens then: a node below debug.crashme for
 * each, which does it when it is written to. It takes the superuser, and he has to set
 * debug.crashme_enable first.
 */
#pragma once

struct crashme_trigger {
    const char *name;
    const char *description;
    int (*function)(int value); /* 0: the kernel has survived, as it should */
    crashme_trigger *next = nullptr;
    int node = 0;
};

extern "C" {
/* -1: there is one of that name, or no place for it; it is none of those that there are. */
int crashme_add(crashme_trigger *);
int crashme_remove(crashme_trigger *);
}
