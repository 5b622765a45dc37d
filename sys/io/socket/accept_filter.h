/*
 * Accept filters: a listening socket may have one that decides when a new connection is worth
 * accepting, for instance when a whole request has come. Until then the connection stays among
 * those in the making, and its `so_callback` is the filter's.
 */
#pragma once

#include "kern/base/annotations.h"
#include "lib/libkern/list.h"

struct accept_filter_arg;
struct socket;
struct sockopt;

struct accept_filter {
    char accf_name[16];
    /* Something came in. When that is enough, it calls accept_filt_release(). */
    void (*accf_callback)(socket *, void *argument, int events, int how);
    /* For a listening socket that is locked: the callback's argument. Null refuses. */
    void *(*accf_create)(socket *listening, char *argument);
    void (*accf_destroy)(socket *listening);
    list_link<accept_filter> accf_next;
    volatile unsigned accf_refcnt; /* listening sockets that have it */
};

/* What a listening socket has of its filter. */
struct accept_filter_use {
    accept_filter *filter;
    void *argument;
};

extern "C" {
int accept_filt_add(accept_filter *); /* EEXIST */
int accept_filt_del(accept_filter *); /* EBUSY */

/* The option SO_ACCFILTER. */
int accept_filt_setopt(socket *so, const sockopt *) ACQUIRES(lock_of(so));
int accept_filt_getopt(socket *so, sockopt *) REQUIRES(lock_of(so));
/* EINVAL: it does not listen. */
int accept_filt_clear(socket *listening) REQUIRES(lock_of(listening));

/* A new connection: leave it to the filter, and give it to accept() after all. */
void accept_filt_hold(socket *so) REQUIRES(lock_of(so));
void accept_filt_release(socket *so) REQUIRES(lock_of(so));
}
