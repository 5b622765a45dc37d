/*
 * Work that nobody shall wait for, because a silent server may keep it for long. Each mount has a
 * queue, and a thread for as long as there is something in it: a server keeps only its own errands.
 */
#pragma once

#include "kern/thread/threadpool.h"

struct mount;

struct errand {
    simpleq_link<errand> er_link;
    void (*er_function)(errand *);
};

struct errands {
    threadpool_job job; /* with a reference to the mount while it is scheduled */
    simpleq<errand, &errand::er_link> due;
};

extern "C" {
void errands_init();
void errands_begin(mount *);

/* Needs no memory. The function frees the errand. */
void errand_queue(mount *, errand *, void (*function)(errand *));

bool errands_are_due(const mount *);

/* Until the mount has no errands. Gives up after that time, or for a signal. */
void errands_await(mount *, int ticks);
}
