/*
 * POSIX semaphores: a count that threads add one to and take one from, and wait for while it is 0.
 *
 * One with a name can be opened until it is unlinked. One without belongs to a descriptor, which
 * processes share by forking; or it has an identifier as well, by which any process can use it, as
 * long as somebody has the descriptor and its creator has not destroyed it.
 *
 * `ksem_lock` guards the list of names, `ksem_pshared_lock` the table of identifiers, `ks_lock` the
 * semaphore. Lock order: either of the first two, `ks_lock`.
 */
#pragma once

#include "abi/types.h"
#include "io/descriptor/sleepers.h"
#include "kern/sync/mutex.h"
#include "lib/libkern/list.h"

struct ksem {
    list_link<ksem> ks_entry; /* by its name or its identifier */
    kmutex ks_lock;
    kcondvar ks_cv;
    file_sleepers ks_sleepers GUARDED_BY(ks_lock);
    unsigned ks_value GUARDED_BY(ks_lock);
    unsigned ks_ref GUARDED_BY(ks_lock); /* files, and uses by the identifier */
    bool ks_unlinked GUARDED_BY(ks_lock);

    char *ks_name; /* null: none */
    std::size_t ks_namelen;
    mode_t ks_mode;
    uid_t ks_uid;
    gid_t ks_gid;

    std::uint32_t ks_pshared_id;                  /* 0: none */
    int ks_pshared_fd;                            /* the creator's descriptor */
    pid_t ks_pshared_creator GUARDED_BY(ks_lock); /* 0: nobody may use the identifier any more */
};

extern const struct modinfo ksem_modinfo;
