/*
 * Work that nobody shall wait for, because a silent server or a slow device may keep it for long.
 * A thread for each mount does what there is for it, one errand after the other, and ends with the
 * last one: a silent server keeps only errands of its own.
 */
#pragma once

#include "lib/libkern/list.h"

struct mount;

struct errand {
    tailq_link<errand> er_link;
    const mount *er_mount; /* only to tell it from others; null: devices */
    void (*er_function)(errand *);
};

/* Needs no memory. From the moment that it is called, the errand is the function's, which frees it.
 */
void errand_queue(errand *, const mount *, void (*function)(errand *));

/* Until the mount has no errands. Gives up when one takes longer than that, or for a signal. */
void errands_await(const mount *, int ticks);

void errands_init();
