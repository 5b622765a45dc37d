/*
 * Backs a uvm object with an array in memory that plays the disk, so that paging can be tested
 * with delays and read errors. get() fills pages from stored_ and put() writes dirty ones back:
 * ordinary threads do the copying themselves, while the page daemon queues the page for the thread
 * that runs write_queued(). The object's lock guards the pages, PG_BUSY reserves a page while that
 * lock is dropped for a transfer, and queue_lock_ guards the queue. References other than the
 * owner's must be gone before the file is destroyed.
 */
#include "kern/test/model_file.h"
#include "abi/errno.h"
#include "kern/alloc/kmem.h"
#include "kern/cpu/count.h"
#include "kern/sched/switch.h"
#include "kern/thread/kthread.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "machine/atomic.h"
#include "machine/pmap_md.h"
#include "uvm/page/page.h"
#include "uvm/page/pdaemon.h"
#include "uvm/pmap/pmap.h"
#include "uvm/uvm.h"

static void *contents(vm_page *pg)
{
    return reinterpret_cast<void *>(pmap_md_pool_phystov(uvm_vm_page_to_phys(pg)));
}

/* The page daemon waits for pages of files, so these are counted as such. */
static void count_as_file_page(int delta)
{
    cpu_count(CPU_COUNT_FILECLEAN, delta);
}

struct model_pager {
    static model_file *file_of(uvm_object *uobj)
    {
        // Relies on the object being the first member of the record, so that both have the same
        // address.
        return reinterpret_cast<decltype(model_file::record_) *>(uobj)->file;
    }

    static void reference(uvm_object *uobj) { atomic_inc_uint(&uobj->uo_refs); }
    // Dropping a reference frees nothing, since the object is part of its model_file and goes with
    // it.
    static void detach(uvm_object *uobj) { atomic_dec_uint(&uobj->uo_refs); }

    static int get_resident(uvm_object *uobj, voff_t offset, vm_page **pages, int *npages,
                            int center, bool write)
    {
        // The lock is kept and nothing here sleeps, so pages that are absent or busy are passed
        // over. Entries that the caller has already filled are left alone and not counted.
        int found = 0;
        for (int i = 0; i < *npages; i++) {
            vm_page *pg = pages[i] ? nullptr : uvm_pagelookup(uobj, offset + voff_t(ptoa(i)));
            if (!pg || (pg->flags & PG_BUSY))
                continue;
            // Once mapped for writing, the page can change without notice, so it may not stay
            // clean; UNKNOWN makes a later check ask the pmap.
            if (write && uvm_pagegetdirty(pg) == UVM_PAGE_STATUS_CLEAN)
                uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_UNKNOWN);
            pages[i] = pg;
            found++;
        }
        *npages = found;
        // EBUSY makes the fault handler come back without PGO_LOCKED, and then get() may sleep.
        return pages[center] ? 0 : EBUSY;
    }

    /* Most transfers are short. */
    static void take_time(const model_file *file)
    {
        // The counters go up after this, so with one transfer at a time the first sees 0 and
        // sleeps a tick, and so does the ninth.
        if ((file->reads + file->writes) % 8 == 0)
            kpause("model", false, 1, nullptr);
        else
            yield();
        while (file->silent)
            kpause("model", false, 1, nullptr);
    }

    /* A busy page with the right contents; null: the object was unlocked, look again. */
    static int get_page(uvm_object *uobj, voff_t offset, bool overwrite, vm_page **result)
    {
        model_file *file = file_of(uobj);
        vm_page *pg = uvm_pagelookup(uobj, offset);

        *result = nullptr;
        // The wait drops the lock, and the page may be gone before it is taken again. Hence no
        // result: the caller looks up the same offset once more.
        if (pg && (pg->flags & PG_BUSY)) {
            uvm_pagewait(pg, uobj->vmobjlock, "model");
            rw_enter(uobj->vmobjlock, RW_WRITER);
            return 0;
        }
        if (pg) {
            pg->flags |= PG_BUSY;
            *result = pg;
            return 0;
        }
        pg = uvm_pagealloc(uobj, offset, nullptr, 0);
        if (!pg) {
            // The page daemon may need this very lock to free memory, so it is not held during the
            // wait.
            rw_exit(uobj->vmobjlock);
            uvm_wait("model");
            rw_enter(uobj->vmobjlock, RW_WRITER);
            return 0;
        }
        count_as_file_page(1);
        if (!overwrite) {
            // A new page is busy from the start, so others who find it wait while the lock is
            // dropped for the read.
            rw_exit(uobj->vmobjlock);
            take_time(file);
            const bool readable = int(atop(offset)) != file->unreadable;
            memcpy(contents(pg), file->stored_ + offset, PAGE_SIZE);
            file->reads++;
            rw_enter(uobj->vmobjlock, RW_WRITER);
            if (!readable) {
                // Were the page kept, the next lookup would take it for a good one. The lock is
                // held on return, as on success.
                free_page(pg);
                return EIO;
            }
            pg->flags &= ~PG_FAKE;
            with_page_locked(pg, uvm_pageenqueue);
        }
        *result = pg;
        return 0;
    }

    static int get(uvm_object *uobj, voff_t offset, vm_page **pages, int *npages, int center,
                   vm_prot_t access, int, int flags)
    {
        const bool write = access & VM_PROT_WRITE;

        /* What lies behind the end is not there. */
        *npages = min(*npages, int(file_of(uobj)->npages_ - atop(offset)));
        // By now 4 pages from page 8 of a file of 10 have been cut to 2.
        if (flags & PGO_LOCKED)
            return get_resident(uobj, offset, pages, npages, center, write);
        file_of(uobj)->gets++;
        for (int i = 0; i < *npages;) {
            vm_page *pg;
            if (int error =
                    get_page(uobj, offset + voff_t(ptoa(i)), flags & PGO_WILLOVERWRITE, &pg)) {
                // Gives up the pages obtained so far: if the third cannot be read, i is 2 and the
                // first two are released. The object is left unlocked, as on success.
                uvm_page_unbusy(pages, i);
                rw_exit(uobj->vmobjlock);
                return error;
            }
            if (!pg)
                continue;
            // The caller is about to fill the page, and stored_ lacks what it will hold, so it is
            // dirty at once.
            if (flags & PGO_WILLOVERWRITE)
                uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_DIRTY);
            else if (write && uvm_pagegetdirty(pg) == UVM_PAGE_STATUS_CLEAN)
                uvm_pagemarkdirty(pg, UVM_PAGE_STATUS_UNKNOWN);
            pages[i++] = pg;
        }
        rw_exit(uobj->vmobjlock);
        return 0;
    }

    static void free_page(vm_page *pg)
    {
        // Mappings go first, or somebody could still reach the page after it has been given to
        // another use.
        pmap_page_protect(pg, VM_PROT_NONE);
        uvm_pagefree(pg);
        count_as_file_page(-1);
    }

    static void store_page(model_file *file, vm_page *pg)
    {
        memcpy(file->stored_ + pg->offset, contents(pg), PAGE_SIZE);
        take_time(file);
        file->writes++;
    }

    /* With the object locked, which it is again afterwards. */
    static void write_page(uvm_object *uobj, vm_page *pg)
    {
        model_file *file = file_of(uobj);

        pg->flags |= PG_BUSY;
        // The daemon frees memory for everybody and must not sleep through a transfer, so it
        // leaves the page busy and returns. A busy page is not queued again, so npages_ slots are
        // enough.
        if (curlwp == uvm.pagedaemon_lwp) {
            pg->flags |= PG_PAGEOUT;
            uvm_pageout_start(1);
            with_page_locked(pg, uvm_pagedequeue);
            mutex_guard guard(file->queue_lock_);
            file->queue_[file->queued_++] = pg;
            cv_signal(&file->queue_cv_);
            return;
        }
        rw_exit(uobj->vmobjlock);
        store_page(file, pg);
        rw_enter(uobj->vmobjlock, RW_WRITER);
        uvm_page_unbusy(&pg, 1);
    }

    static int put(uvm_object *uobj, voff_t start, voff_t end, int flags)
    {
        for (voff_t at = start; at < end;) {
            vm_page *pg = uvm_pagelookup(uobj, at);
            if (pg && (pg->flags & PG_BUSY)) {
                // The daemon gives up the rest of the range rather than wait for someone else's
                // transfer.
                if (curlwp == uvm.pagedaemon_lwp)
                    break;
                uvm_pagewait(pg, uobj->vmobjlock, "modelput");
                rw_enter(uobj->vmobjlock, RW_WRITER);
                continue;
            }
            if (pg && (flags & PGO_CLEANIT)) {
                // Write access is taken away before the check, so that a later write has to fault
                // and marks the page again through get().
                pmap_page_protect(pg, flags & PGO_FREE ? VM_PROT_NONE : VM_PROT_READ);
                if (uvm_pagecheckdirty(pg, true)) {
                    write_page(uobj, pg);
                    if (curlwp == uvm.pagedaemon_lwp)
                        break;
                    // The lock was dropped meanwhile, so the same offset is looked up again. If
                    // the page is still there and clean, it is now freed or deactivated, and the
                    // loop moves on.
                    continue;
                }
            }
            if (pg && (flags & PGO_FREE))
                free_page(pg);
            else if (pg && (flags & PGO_DEACTIVATE))
                with_page_locked(pg, uvm_pagedeactivate);
            at += PAGE_SIZE;
        }
        rw_exit(uobj->vmobjlock);
        return 0;
    }

    static constexpr uvm_pagerops ops = {
        .pgo_reference = reference,
        .pgo_detach = detach,
        .pgo_get = get,
        .pgo_put = put,
    };
};

void model_file::write_queued(void *self)
{
    auto file = static_cast<model_file *>(self);

    mutex_enter(&file->queue_lock_);
    // Pages still queued when ending_ is set are stored before the thread leaves.
    while (!file->ending_ || file->queued_ > 0) {
        if (file->queued_ == 0) {
            cv_wait(&file->queue_cv_, &file->queue_lock_);
            continue;
        }
        vm_page *pg = file->queue_[--file->queued_];
        // store_page() sleeps, and the daemon takes queue_lock_ while it holds the object's lock.
        // Keeping it here would stall the daemon and, with the object's lock taken below, could
        // deadlock.
        mutex_exit(&file->queue_lock_);
        model_pager::store_page(file, pg);
        {
            rw_write_guard guard(*file->object()->vmobjlock);
            uvm_page_unbusy(&pg, 1);
            // This page does not pass through free_page(), so its count is taken back here.
            count_as_file_page(-1);
        }
        mutex_enter(&file->queue_lock_);
    }
    mutex_exit(&file->queue_lock_);
    kthread_exit(0);
}

model_file::model_file(unsigned npages)
    : npages_(npages), stored_(kmem_zalloc_array<char>(ptoa(npages))),
      queue_(kmem_alloc_array<vm_page *>(npages))
{
    // The 1 is the owner's reference, the one that the destructor expects to find alone.
    uvm_obj_init(&record_.object, &model_pager::ops, true, 1);
    record_.file = this;
    // Has to be ready before the thread starts, which may wait on it at once.
    cv_init(&queue_cv_, "modeldisk");
    int error = kthread_create({.function = write_queued,
                                .argument = this,
                                .priority = PRI_KTHREAD,
                                .flags = KTHREAD_MPSAFE | KTHREAD_MUSTJOIN},
                               &writer_, "modeldisk");
    KASSERT(error == 0);
}

model_file::~model_file()
{
    KASSERT(record_.object.uo_refs == 1);
    // The writer must still be running here, since put() waits for busy pages that are in its
    // queue.
    flush();
    mutex_enter(&queue_lock_);
    ending_ = true;
    cv_signal(&queue_cv_);
    mutex_exit(&queue_lock_);
    // The thread uses stored_, queue_ and the object's lock to its end, so they are released after
    // it.
    kthread_join(writer_);
    uvm_obj_destroy(&record_.object, true);
    kmem_free_array(queue_, npages_);
    kmem_free_array(stored_, ptoa(npages_));
}

uvm_object *model_file::reference()
{
    model_pager::reference(&record_.object);
    return &record_.object;
}

void model_file::flush()
{
    rw_enter(record_.object.vmobjlock, RW_WRITER);
    // put() releases the lock taken above. Dirty pages are stored and then dropped with the rest,
    // so a later get() reads from stored_ again.
    model_pager::put(&record_.object, 0, voff_t(ptoa(npages_)), PGO_CLEANIT | PGO_FREE);
}
