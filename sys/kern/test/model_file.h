/*
 * A memory object like a file's, whose pages are read from and written to memory of the test's
 * own. Every transfer takes a moment, so that others come in between.
 */
#pragma once

#include "kern/sync/condvar.h"
#include "kern/sync/mutex.h"
#include "uvm/object/object.h"

struct lwp;

class model_file
{
public:
    explicit model_file(unsigned npages);
    ~model_file(); /* all mappings are gone */
    model_file(const model_file &) = delete;
    model_file &operator=(const model_file &) = delete;

    uvm_object *object() { return &record_.object; }
    uvm_object *reference(); /* for a mapping, which drops it */

    /* What is on the disk: pages that are in memory may be newer. */
    char *stored() { return stored_; }
    void flush(); /* write all pages, and give them up */

    int gets = 0; /* calls of the pager that may sleep */
    int reads = 0;
    int writes = 0;
    int unreadable = -1; /* a page whose reading fails */
    bool silent = false; /* nothing can be read until that is over */

private:
    friend struct model_pager;

    struct {
        uvm_object object;
        model_file *file;
    } record_;
    const unsigned npages_;
    char *stored_;

    /* Pages that the page daemon wants written: it does not wait for that. */
    static void write_queued(void *self);
    kmutex queue_lock_ = {};
    kcondvar queue_cv_;
    vm_page **queue_ GUARDED_BY(queue_lock_);
    unsigned queued_ GUARDED_BY(queue_lock_) = 0;
    bool ending_ = false;
    lwp *writer_;
};
