/*
 * Declares kernel event queues; one kevent() call can both register changes and collect events.
 */
#pragma once

#include "abi/event.h"

extern "C" {
int kqueue();
int kqueue1(int flags);
int kevent(int fd, const struct kevent *changes, unsigned changed, struct kevent *events,
           unsigned count, const timespec *limit);
}
