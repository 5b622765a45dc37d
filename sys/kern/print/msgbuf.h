/*
 * The message buffer: a ring of text in a page of memory that the boot loader leaves
 * alone, so that it still holds the last run's messages after a warm reset.
 *
 * It is empty when the indices are equal. When it fills up, its oldest line goes.
 * `log_lock` guards it as soon as the system is no longer cold.
 */
#pragma once

#include "abi/types.h"
#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include <cstddef>
#include <cstdint>

struct knote;
struct lwp;
struct uio;

inline constexpr std::int32_t MSG_MAGIC = 0x63061;

struct msgbuf {
    std::int32_t mb_magic;
    std::int32_t mb_write; /* where the next character goes */
    std::int32_t mb_read;  /* where the log device goes on reading */
    std::int32_t mb_size;  /* of the text */
    char mb_text[];
};

static_assert(sizeof(msgbuf) == 16);

extern "C" {
extern msgbuf *msgbufp;
extern int msgbufenabled; /* cleared for good when the buffer's magic number is damaged */
extern int msgbufmapped;
extern kmutex log_lock;
extern kcondvar log_cv; /* readers of the log device */
extern int log_open;

void initmsgbuf(void *memory, std::size_t size);
void loginit();
void logputchar(int c);
void logwakeup(); /* after new text */

/* The log device: one reader at a time takes the text out of the buffer. */
int logopen(dev_t, int flags, int mode, lwp *);
int logclose(dev_t, int flags, int mode, lwp *);
int logread(dev_t, uio *, int flags);
int logioctl(dev_t, unsigned long command, void *data, int flags, lwp *);
int logpoll(dev_t, int events, lwp *);
int logkqfilter(dev_t, knote *);
extern const struct cdevsw log_cdevsw;
}

/* Whether there is a buffer and it is sound. */
bool msgbuf_usable();
/* What is unread, and taking up to `size` characters of it. */
std::size_t msgbuf_unread() REQUIRES(log_lock);
std::size_t msgbuf_take(char *to, std::size_t size) REQUIRES(log_lock);
