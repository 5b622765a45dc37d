/*
 * Declares message queues, which are opened by name, used through a descriptor, and closed and
 * unlinked separately. The two timed calls keep their usual names in source, while the labels bind
 * them to other symbols.
 */
#pragma once

#include "abi/mqueue.h"
#include "abi/sigevent.h"

extern "C" {
mqd_t mq_open(const char *name, int flags, ...);
int mq_close(mqd_t);
int mq_unlink(const char *name);
int mq_getattr(mqd_t, mq_attr *);
int mq_setattr(mqd_t, const mq_attr *, mq_attr *old);
int mq_notify(mqd_t, const sigevent *);
int mq_send(mqd_t, const char *, std::size_t, unsigned priority);
ssize_t mq_receive(mqd_t, char *, std::size_t, unsigned *priority);
int mq_timedsend(mqd_t, const char *, std::size_t, unsigned priority,
                 const timespec *) asm("__mq_timedsend50");
ssize_t mq_timedreceive(mqd_t, char *, std::size_t, unsigned *priority,
                        const timespec *) asm("__mq_timedreceive50");
}
