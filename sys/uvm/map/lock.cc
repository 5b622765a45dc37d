/* Locks of maps and of their entries. */
#include "kern/base/assert.h"
#include "machine/atomic.h"
#include "uvm/amap/amap.h"
#include "uvm/map/impl.h"

void uvm_map_setup(vm_map *map, vaddr_t min, vaddr_t max, unsigned flags) HAS_IT_ALONE
{
    // The header stands at both ends of the list: its end is the lowest address and its start the
    // highest, so free space at the edges needs no special case.
    map->header.start = max;
    map->header.end = min;
    map->nentries = 0;
    map->size = 0;
    uvm_map_forget_entries(map);
    map->version = 0;
    map->ref_count = 1;
    map->flags = flags;
    map->busy = nullptr;
    rw_init(&map->lock);
    cv_init(&map->wait_cv, "vm_map");
    mutex_init(&map->wait_lock, MUTEX_DEFAULT, IPL_NONE);
}

void uvm_map_reference(vm_map *map)
{
    atomic_inc_uint(&map->ref_count);
}

void vm_map_lock(vm_map *map)
{
    for (;;) {
        rw_enter(&map->lock, RW_WRITER);
        if (map->busy == nullptr || map->busy == curlwp)
            break;
        /* The owner cannot give it up before we sleep: it takes `wait_lock` for that. */
        mutex_enter(&map->wait_lock);
        rw_exit(&map->lock);
        if (map->busy)
            cv_wait(&map->wait_cv, &map->wait_lock);
        mutex_exit(&map->wait_lock);
    }
    // wait_for_space() compares this to see whether the map was locked for writing since.
    map->version++;
}

bool vm_map_lock_try(vm_map *map)
{
    if (!rw_tryenter(&map->lock, RW_WRITER))
        return false;
    // Unlike vm_map_lock(), this turns away even the thread that made the map busy.
    if (map->busy) {
        rw_exit(&map->lock);
        return false;
    }
    map->version++;
    return true;
}

void vm_map_unlock(vm_map *map)
{
    KASSERT(rw_write_held(&map->lock));
    KASSERT(map->busy == NULL || map->busy == curlwp);
    rw_exit(&map->lock);
}

void vm_map_lock_read(vm_map *map)
{
    rw_enter(&map->lock, RW_READER);
}

void vm_map_unlock_read(vm_map *map)
{
    rw_exit(&map->lock);
}

// Keeps other writers out after the lock is given up; readers still get in.
void vm_map_busy(vm_map *map)
{
    KASSERT(rw_write_held(&map->lock));
    KASSERT(map->busy == NULL);
    map->busy = curlwp;
}

void vm_map_unbusy(vm_map *map)
{
    KASSERT(map->busy == curlwp);
    // A waiter holds `wait_lock` from its check until it sleeps, so the wakeup cannot fall in
    // between.
    mutex_guard guard(map->wait_lock);
    map->busy = nullptr;
    cv_broadcast(&map->wait_cv);
}

// The amap's lock comes before the object's; the reverse order elsewhere could deadlock. An entry
// may have both, one or neither.
void uvm_map_lock_entry(vm_map_entry *entry, krw_t op)
{
    if (entry->aref.ar_amap)
        rw_enter(entry->aref.ar_amap->am_lock, op);
    if (entry->entry_type & UVM_ET_OBJECT)
        rw_enter(entry->object.uvm_obj->vmobjlock, op);
}

/* Whichever of them uvm_map_lock_entry() has found. */
void uvm_map_unlock_entry(vm_map_entry *entry) UNCHECKED_LOCKS
{
    if (entry->entry_type & UVM_ET_OBJECT)
        rw_exit(entry->object.uvm_obj->vmobjlock);
    if (entry->aref.ar_amap)
        rw_exit(entry->aref.ar_amap->am_lock);
}
