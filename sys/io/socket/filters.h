/* Event queues that watch sockets. */
#pragma once

struct file;
struct knote;

extern "C" int soo_kqfilter(file *, knote *);
