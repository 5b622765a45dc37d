/*
 * Puts the usual semaphore functions on top of the kernel's calls, which know a semaphore by a
 * number. The wrappers pass on the number kept in sem_t and return the kernel's result. sem_open()
 * allocates a sem_t that sem_close() frees, while sem_init() and sem_destroy() use the caller's
 * storage.
 */
#pragma once

#include "abi/semaphore.h"
#include "abi/types.h"
#include <stdlib.h>

/* Null here, so a failed sem_open() can also be found by a null test. */
#define SEM_FAILED (static_cast<sem_t *>(nullptr))

/* The kernel has the semaphore, and the program what it is called there. */
struct sem_t {
    std::uint32_t id;
};

extern "C" {
int _ksem_init(unsigned value, std::uint32_t *id);
int _ksem_open(const char *name, int flags, mode_t, unsigned value, std::uint32_t *id);
int _ksem_close(std::uint32_t id);
int _ksem_destroy(std::uint32_t id);
int _ksem_post(std::uint32_t id);
int _ksem_wait(std::uint32_t id);
int _ksem_trywait(std::uint32_t id);
int _ksem_timedwait(std::uint32_t id, const timespec *);
int _ksem_getvalue(std::uint32_t id, unsigned *);

/* Takes a name and no sem_t, so a label does instead of a wrapper. */
int sem_unlink(const char *name) asm("_ksem_unlink");
}

inline sem_t *sem_open(const char *name, int flags, mode_t mode = 0, unsigned value = 0)
{
    auto *sem = static_cast<sem_t *>(malloc(sizeof(sem_t)));
    if (_ksem_open(name, flags, mode, value, &sem->id) == 0)
        return sem;
    free(sem);
    return SEM_FAILED;
}

inline int sem_close(sem_t *sem)
{
    /* The memory goes only after the kernel has closed the semaphore; after a failure the pointer
       stays valid. */
    const int result = _ksem_close(sem->id);
    if (result == 0)
        free(sem);
    return result;
}

inline int sem_init(sem_t *sem, int shared, unsigned value)
{
    /* The field carries the request for sharing into the call, which then puts the semaphore's
       number in its place. */
    sem->id = shared ? KSEM_PSHARED : 0;
    return _ksem_init(value, &sem->id);
}

inline int sem_destroy(sem_t *sem)
{
    return _ksem_destroy(sem->id);
}

inline int sem_post(sem_t *sem)
{
    return _ksem_post(sem->id);
}

inline int sem_wait(sem_t *sem)
{
    return _ksem_wait(sem->id);
}

inline int sem_trywait(sem_t *sem)
{
    return _ksem_trywait(sem->id);
}

inline int sem_timedwait(sem_t *sem, const timespec *deadline)
{
    return _ksem_timedwait(sem->id, deadline);
}

inline int sem_getvalue(sem_t *sem, int *value)
{
    unsigned count;
    const int result = _ksem_getvalue(sem->id, &count);
    *value = int(count);
    return result;
}
