/* The filters that notes can have: those of the system, by number, and what others register. */
#include "abi/errno.h"
#include "io/event/queue.h"
#include "kern/alloc/kmem.h"
#include "lib/libkern/string.h"

constinit krwlock kqueue_filter_lock = {};

#define SYSTEM_FILTER(name, operations) {#name, name, 0, operations}
// kfilter_byfilter() uses the number as the index, so the entries must stay in the order of their
// numbers. An entry may have no operations, as EVFILT_AIO does, and is found all the same.
static constinit kfilter sys_kfilters[EVFILT_SYSCOUNT] = {
    SYSTEM_FILTER(EVFILT_READ, &file_filtops),   SYSTEM_FILTER(EVFILT_WRITE, &file_filtops),
    SYSTEM_FILTER(EVFILT_AIO, nullptr),          SYSTEM_FILTER(EVFILT_VNODE, &file_filtops),
    SYSTEM_FILTER(EVFILT_PROC, &proc_filtops),   SYSTEM_FILTER(EVFILT_SIGNAL, &sig_filtops),
    SYSTEM_FILTER(EVFILT_TIMER, &timer_filtops), SYSTEM_FILTER(EVFILT_FS, &fs_filtops),
    SYSTEM_FILTER(EVFILT_USER, &user_filtops),   SYSTEM_FILTER(EVFILT_EMPTY, &file_filtops),
};

/* An entry without a name is free. Notes point to entries, so each is memory of its own. */
static constinit kfilter **user_kfilters = nullptr;
// Never falls: an entry that is unregistered keeps its place and its number.
static constinit unsigned user_kfilterc = 0;    /* in use, once or still */
static constinit unsigned user_kfiltermaxc = 0; /* room */

// The system's names are searched too, so kfilter_register() refuses them with EEXIST.
kfilter *kfilter_byname(const char *name)
{
    KASSERT(rw_lock_held(&kqueue_filter_lock));
    for (kfilter &filter : sys_kfilters)
        if (strcmp(name, filter.name) == 0)
            return &filter;
    for (unsigned i = 0; i < user_kfilterc; i++)
        if (user_kfilters[i]->name && strcmp(name, user_kfilters[i]->name) == 0)
            return user_kfilters[i];
    return nullptr;
}

kfilter *kfilter_byfilter(std::uint32_t number)
{
    KASSERT(rw_lock_held(&kqueue_filter_lock));
    if (number < EVFILT_SYSCOUNT)
        return &sys_kfilters[number];
    // The rest is an index into the registered ones: EVFILT_SYSCOUNT + 2 is `user_kfilters[2]`. An
    // entry there without a name counts as not found.
    number -= EVFILT_SYSCOUNT;
    return number < user_kfilterc && user_kfilters[number]->name ? user_kfilters[number] : nullptr;
}

static kfilter *free_entry() REQUIRES(kqueue_filter_lock)
{
    constexpr unsigned EXTENT = 8;

    for (unsigned i = 0; i < user_kfilterc; i++)
        if (!user_kfilters[i]->name)
            return user_kfilters[i];
    // Only the array of pointers is replaced, say from 8 places to 16. The entries do not move, so
    // the notes' pointers to them stay good.
    if (user_kfilterc == user_kfiltermaxc) {
        auto *larger = kmem_zalloc_array<kfilter *>(user_kfiltermaxc + EXTENT);
        if (user_kfilters) {
            memcpy(larger, user_kfilters, user_kfilterc * sizeof(kfilter *));
            kmem_free_array(user_kfilters, user_kfiltermaxc);
        }
        user_kfilters = larger;
        user_kfiltermaxc += EXTENT;
    }
    kfilter *entry = user_kfilters[user_kfilterc] = kmem_new<kfilter>();
    // The number follows from the index and stays with the entry when it is used again for another
    // name.
    entry->filter = EVFILT_SYSCOUNT + user_kfilterc++;
    return entry;
}

int kfilter_register(const char *name, const filterops *operations, int *filter)
{
    if (!name || name[0] == '\0' || !operations)
        return EINVAL;

    rw_enter(&kqueue_filter_lock, RW_WRITER);
    if (kfilter_byname(name)) {
        rw_exit(&kqueue_filter_lock);
        return EEXIST;
    }
    kfilter *entry = free_entry();
    // The entry has its own copies of operations and name, which unregister() frees; the caller
    // may drop or change its own afterwards.
    auto *copy = kmem_new<filterops>();
    *copy = *operations;
    entry->filtops = copy;
    entry->name = kmem_strdupsize(name, nullptr, KM_SLEEP);
    if (filter)
        *filter = entry->filter;
    rw_exit(&kqueue_filter_lock);
    return 0;
}

static int unregister(const char *name) REQUIRES(kqueue_filter_lock)
{
    kfilter *entry = kfilter_byname(name);

    if (!entry)
        return ENOENT;
    if (entry->filter < EVFILT_SYSCOUNT)
        return EINVAL;
    // Notes still point to this entry and reach the operations through it, so neither may be freed
    // under them.
    if (entry->refcnt != 0)
        return EBUSY;
    kmem_strfree(const_cast<char *>(entry->name));
    kmem_delete(const_cast<filterops *>(entry->filtops));
    // Marks the entry as free for free_entry(). It is not released itself, as later entries would
    // lose the match of index and number.
    entry->name = nullptr;
    entry->filtops = nullptr;
    return 0;
}

int kfilter_unregister(const char *name)
{
    if (!name || name[0] == '\0')
        return EINVAL;
    rw_enter(&kqueue_filter_lock, RW_WRITER);
    const int error = unregister(name);
    rw_exit(&kqueue_filter_lock);
    return error;
}
