/*
 * Finds the anon or object behind an address and holds it, so that addresses from different maps
 * can be compared. A first look takes the map's lock for reading only; that is enough if the page
 * there can no longer give way to a copy. Otherwise the map is locked for writing and settle_page
 * faults the page in, before hold_object takes the reference. Each success must be paired with one
 * uvm_voaddr_release.
 */
#include "uvm/object/voaddr.h"
#include "kern/base/assert.h"
#include "uvm/amap/amap.h"
#include "uvm/fault/fault.h"

static bool find_entry(vm_map *map, vaddr_t va, vm_map_entry **entry) REQUIRES_SHARED(map->lock)
{
    // An entry that allows no access, or that leads into a submap, counts as not found.
    return uvm_map_lookup_entry(map, va, entry) && (*entry)->protection != VM_PROT_NONE &&
           !((*entry)->entry_type & UVM_ET_SUBMAP);
}

/* The page at the address is about to change: at its first write it will be copied. */
static bool copy_is_due(const vm_map_entry *entry)
{
    // An entry that can never become writable goes on showing its object's page, so its copy never
    // comes due. Without an object there is nothing else to hold, and the amap is needed even
    // then.
    return !VM_MAPENT_ISWIRED(entry) && (entry->entry_type & UVM_ET_NEEDSCOPY) &&
           ((entry->max_protection & VM_PROT_WRITE) || !entry->object.uvm_obj);
}

/* What is wired has all its pages, unless they are just being brought: then the map is busy. */
static bool anon_is_missing(const vm_map *map, const vm_map_entry *entry, vaddr_t va)
    REQUIRES_SHARED(map->lock)
{
    vm_amap *amap = entry->aref.ar_amap;
    // Without an amap the object identifies the address, and no anon is missed.
    if ((VM_MAPENT_ISWIRED(entry) && !map->busy) || !amap)
        return false;
    rw_read_guard guard(*amap->am_lock);
    return !amap_lookup(&entry->aref, trunc_page(va) - entry->start);
}

static bool is_settled(const vm_map *map, const vm_map_entry *entry, vaddr_t va)
    REQUIRES_SHARED(map->lock)
{
    return !copy_is_due(entry) && !anon_is_missing(map, entry, va);
}

/*
 * With the map locked for writing: have the page take its final place. Nobody else changes the
 * map meanwhile. False: it could not be faulted in.
 */
static bool settle_page(vm_map *map, vm_map_entry *entry, vaddr_t va) LETS_GO(map->lock)
{
    const vaddr_t start = trunc_page(va);
    // A fault for reading could leave the copy for later. With all that the entry may ever allow,
    // it is made now.
    const vm_prot_t access = entry->max_protection;

    if (is_settled(map, entry, va))
        return true; /* by another thread, which may want it to stay wired */
    if (copy_is_due(entry))
        amap_copy(map, entry, 0, start, start + PAGE_SIZE);
    // The fault takes the map's lock itself. Marked busy before it is unlocked, and until it is
    // locked again, the map leaves no gap for another writer.
    vm_map_busy(map);
    vm_map_unlock(map);
    int error = uvm_fault_wire(map, start, start + PAGE_SIZE, access, true);
    vm_map_lock(map);
    vm_map_unbusy(map);
    if (error)
        return false;
    // The wiring was only the means to bring the page in.
    uvm_fault_unwire_locked(map, start, start + PAGE_SIZE);
    return true;
}

static bool hold_object(vm_map_entry *entry, vaddr_t va, uvm_voaddr *voaddr)
{
    // An anon hides what the object has at this place, so it is looked for first.
    if (vm_amap *amap = entry->aref.ar_amap) {
        rw_write_guard guard(*amap->am_lock);
        if (vm_anon *anon = amap_lookup(&entry->aref, trunc_page(va) - entry->start)) {
            KASSERT_TEXT(anon->an_lock == amap->am_lock,
                         "anon->an_lock == entry->aref.ar_amap->am_lock");
            // The type goes into the low bits, which alignment must leave free.
            KASSERT((reinterpret_cast<std::uintptr_t>(anon) & UVM_VOADDR_TYPE_MASK) == 0);
            uvm_anon_hold(anon);
            voaddr->object = reinterpret_cast<std::uintptr_t>(anon) | UVM_VOADDR_TYPE_ANON;
            voaddr->offset = va & PAGE_MASK;
            return true;
        }
    }
    uvm_object *uobj = entry->object.uvm_obj;
    if (!uobj)
        return false;
    KASSERT(uobj->pgops->pgo_reference);
    uobj->pgops->pgo_reference(uobj);
    voaddr->object = reinterpret_cast<std::uintptr_t>(uobj) | UVM_VOADDR_TYPE_UOBJ;
    // Counted from the start of the object, while an anon needs only the place within its page.
    // With an entry offset of 0x3000, an address 0x1010 past the entry's start gives 0x4010.
    voaddr->offset = entry->offset + voff_t(va - entry->start);
    return true;
}

bool uvm_voaddr_acquire(vm_map *map, vaddr_t va, uvm_voaddr *voaddr)
{
    vm_map_entry *entry;

    *voaddr = {};
    {
        map_read_guard guard(map);
        if (!find_entry(map, va, &entry))
            return false;
        if (is_settled(map, entry, va))
            return hold_object(entry, va, voaddr);
    }
    map_guard guard(map);
    // The entry is looked up again after settle_page, which gave up the lock meanwhile.
    return find_entry(map, va, &entry) && settle_page(map, entry, va) &&
           find_entry(map, va, &entry) && hold_object(entry, va, voaddr);
}

bool uvm_is_private(vm_map *map, vaddr_t va)
{
    map_read_guard guard(map);
    vm_map_entry *entry;

    return find_entry(map, va, &entry) && (entry->entry_type & UVM_ET_COPYONWRITE) &&
           entry->inheritance != UVM_INHERIT_SHARE;
}

static std::uintptr_t voaddr_type_of(const uvm_voaddr *voaddr)
{
    return voaddr->object & UVM_VOADDR_TYPE_MASK;
}

void uvm_voaddr_release(uvm_voaddr *voaddr)
{
    const std::uintptr_t address = voaddr->object & ~UVM_VOADDR_TYPE_MASK;

    switch (voaddr_type_of(voaddr)) {
    case UVM_VOADDR_TYPE_UOBJ: {
        auto *uobj = reinterpret_cast<uvm_object *>(address);
        KASSERT(uobj->pgops->pgo_detach != NULL);
        uobj->pgops->pgo_detach(uobj);
        break;
    }
    case UVM_VOADDR_TYPE_ANON:
        uvm_anon_let_go(reinterpret_cast<vm_anon *>(address));
        break;
    // A cleared voaddr has type 0, so a second release ends here.
    default:
        panic("uvm_voaddr_release: bad type");
    }
    *voaddr = {};
}

template <class T>
static int voaddr_order(T a, T b)
{
    // The second comparison yields 0 or 1. A difference could overflow, or lose its sign when cut
    // down to an int.
    return a < b ? -1 : a > b;
}

int uvm_voaddr_compare(const uvm_voaddr *a, const uvm_voaddr *b)
{
    const std::uintptr_t type1 = voaddr_type_of(a), type2 = voaddr_type_of(b);

    KASSERT(type1 == UVM_VOADDR_TYPE_UOBJ || type1 == UVM_VOADDR_TYPE_ANON);
    KASSERT(type2 == UVM_VOADDR_TYPE_UOBJ || type2 == UVM_VOADDR_TYPE_ANON);
    if (type1 != type2)
        return voaddr_order(type1, type2);
    // The order of addresses means something only while both are held: a freed one could be used
    // again for something else.
    if (a->object != b->object)
        return voaddr_order(a->object, b->object);
    return voaddr_order(a->offset, b->offset);
}
