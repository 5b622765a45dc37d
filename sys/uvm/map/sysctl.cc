/* The mappings of a process, for its owner to see, and whether programs may have address 0. */
#include "kern/sysctl/sysctl.h"
#include "abi/errno.h"
#include "abi/vmentry.h"
#include "kern/alloc/kmem.h"
#include "kern/auth/actions.h"
#include "kern/auth/kauth.h"
#include "kern/process/life/found.h"
#include "kern/process/life/hold.h"
#include "kern/signal/in_sleep.h"
#include "kern/sysctl/functions.h"
#include "kern/thread/lwp.h"
#include "lib/libkern/minmax.h"
#include "lib/libkern/string.h"
#include "uvm/map/map.h"
#include "uvm/object/aobj.h"
#include "uvm/pager/device.h"
#include "uvm/pager/vnode.h"
#include "uvm/uvm.h"
#include <span>

static constexpr int VM_PROC = 16;
static constexpr int VM_PROC_MAP = 1;
// Callers choose the size of an element, and it may be larger than the record.
static constexpr unsigned MAX_ELEMENT = 2 * sizeof(kinfo_vmentry);
static constexpr std::size_t MAX_BUFFER = 10 << 20;
static constexpr unsigned BATCH = 8; /* entries described at once: a program may have very many */

constinit int user_va0_disable = 1;

namespace
{

struct described_entry {
    kinfo_vmentry record;
    uvm_object *file; /* held; it is asked when the map is not locked any more */
};

} // namespace

static std::uint32_t object_type(const uvm_object *uobj)
{
    // Kernel objects are known by this special reference count, not by their operations, so it is
    // tested first.
    if (uobj->uo_refs == UVM_OBJ_KERN)
        return KVME_TYPE_KERN;
    if (uobj->pgops == &uvm_vnodeops)
        return KVME_TYPE_VNODE;
    if (uobj->pgops == &uvm_deviceops)
        return KVME_TYPE_DEVICE;
    return uobj->pgops == &aobj_pager ? KVME_TYPE_ANON : KVME_TYPE_OBJECT;
}

static std::uint32_t flags_of(const vm_map *map, const vm_map_entry *entry)
{
    std::uint32_t flags = map->flags & VM_MAP_DOWNWARD ? KVME_FLAG_GROWS_DOWN : KVME_FLAG_GROWS_UP;
    if (entry->entry_type & UVM_ET_COPYONWRITE)
        flags |= KVME_FLAG_COW;
    if (entry->entry_type & UVM_ET_NEEDSCOPY)
        flags |= KVME_FLAG_NEEDS_COPY;
    if (map->flags & VM_MAP_PAGEABLE)
        flags |= KVME_FLAG_PAGEABLE;
    return flags;
}

static void describe_entry(const vm_map *map, const vm_map_entry *entry, described_entry *described)
{
    kinfo_vmentry *kve = &described->record;

    // The array is used again for each batch: this clears what the last one left, padding
    // included, before the record goes out to a program. It also sets `file` to null, which means
    // that there is nothing to let go.
    memset(described, 0, sizeof(*described));
    kve->kve_start = entry->start;
    kve->kve_end = entry->end;
    kve->kve_offset = std::uint64_t(entry->offset);
    kve->kve_flags = flags_of(map, entry);
    kve->kve_wired_count = std::uint32_t(entry->wired_count);
    kve->kve_advice = entry->advice;
    kve->kve_protection = std::uint32_t(entry->protection & VM_PROT_ALL);
    kve->kve_max_protection = std::uint32_t(entry->max_protection & VM_PROT_ALL);
    kve->kve_inheritance = std::uint32_t(entry->inheritance);
    kve->kve_type = KVME_TYPE_NONE;
    // The flag tells which member of `object` holds, so it is looked at before `uvm_obj`.
    if (entry->entry_type & UVM_ET_SUBMAP) {
        kve->kve_type = KVME_TYPE_SUBMAP;
        // The submap is not locked here, so the number may already be old.
        kve->kve_count = std::uint32_t(read_unlocked(entry->object.submap->nentries));
        kve->kve_ref_count = entry->object.submap->ref_count;
    } else if (uvm_object *uobj = entry->object.uvm_obj) {
        kve->kve_type = object_type(uobj);
        kve->kve_count = std::uint32_t(uobj->uo_npages);
        kve->kve_ref_count = uobj->uo_refs;
        if (kve->kve_type == KVME_TYPE_VNODE) {
            // Taken while the map is locked, as the mapping may be gone right after.
            // describe_files gives the reference back.
            uobj->pgops->pgo_reference(uobj);
            described->file = uobj;
        }
    }
}

static void describe_files(const sysctl_request *r, std::span<described_entry> entries)
{
    for (described_entry &described : entries) {
        if (!described.file)
            continue;
        uvn_describe(described.file, r->l, &described.record);
        described.file->pgops->pgo_detach(described.file);
    }
}

static int copy_out(const sysctl_request *r, user_ptr<char> to, unsigned element,
                    std::span<const described_entry> entries)
{
    for (const described_entry &described : entries) {
        // A short element gets only the beginning of the record; in a long one the bytes behind
        // the record are left as they were.
        if (int error = sysctl_copyout(r->l, &described.record, to,
                                       min(std::size_t{element}, sizeof(kinfo_vmentry))))
            return error;
        to += element;
    }
    return 0;
}

// Finds the process, asks whether the caller may see its memory, and takes a reference to that
// memory. The hold on the process ends on return; the reference stays with the caller's guard.
// Looking at oneself needs neither permission nor hold.
static int find_space(pid_t pid, vmspace_guard *vm)
{
    found_process p;

    if (int error = p.find_visible(pid))
        return error;
    process_hold held;
    if (p != curproc()) {
        /* Where its memory lies helps to attack a program, and its files' names are its own. */
        if (int error = kauth_authorize_process(curlwp->l_cred, KAUTH_PROCESS_SEE, p,
                                                KAUTH_ARG(KAUTH_REQ_PROCESS_SEE_ENV)))
            return error;
        /* One that is starting another program has that one's memory before its rights. */
        if (!held.take(p))
            return EBUSY;
    }
    return proc_vmspace_getref(p, vm->place());
}

/*
 * The entries from an address on, at most a batch, and how many the map has in all. The address
 * moves behind them. The process can give its memory back as soon as this returns.
 */
static int list_batch(pid_t pid, vaddr_t *from, unsigned wanted, described_entry *entries,
                      unsigned *count, unsigned *all)
{
    // Declared before the lock's guard, so it is destroyed after it: the map is part of this
    // memory and must outlast its unlocking.
    vmspace_guard vm;

    // Every batch finds the process and asks for permission anew, so a listing can fail halfway
    // when the process exits.
    if (int error = find_space(pid, &vm))
        return error;
    vm_map *map = &vm->vm_map_;
    map_read_guard guard(map);
    *all = unsigned(map->nentries);
    *count = 0;
    // If `wanted` is 0, no entry is described, but the number of entries is still told.
    for (vm_map_entry *entry = uvm_map_first_in_range(map, *from);
         entry != &map->header && *count < min(wanted, BATCH); entry = entry->next) {
        describe_entry(map, entry, &entries[(*count)++]);
        *from = entry->end;
    }
    return 0;
}

/* The map is not locked all the time: what changes meanwhile is told as it was or as it is. */
static int report_entries(const sysctl_request *r, pid_t pid, unsigned element, unsigned wanted,
                          unsigned *entries_of_map)
{
    auto *entries = kmem_zalloc_array<described_entry>(BATCH);
    vaddr_t from = 0;
    unsigned told = 0, count = BATCH, all = 0;
    int error = 0;

    // A full batch means that there may be more. With room for 20 records and a map of 50 entries
    // the batches are 8, 8 and 4, and the result is 50, so that the caller learns how much room it
    // needs. With room for 100, the seventh batch has only 2 and ends the loop.
    while (!error && count == BATCH) {
        error = list_batch(pid, &from, wanted - told, entries, &count, &all);
        if (error)
            break;
        // Comes before the copying, so that the references to files are given back even if that
        // fails.
        describe_files(r, {entries, count});
        error = copy_out(r, r->oldp + told * element, element, {entries, count});
        told += count;
        if (killed_at_preempt_point())
            error = EINTR;
    }
    kmem_free_array(entries, BATCH);
    *entries_of_map = told < wanted ? told : max(told, all);
    return error;
}

static int report_vmmap(const sysctl_request *r, pid_t pid, int element)
{
    // Without a buffer the room is 0, so only the size is worked out.
    const std::size_t room = r->oldp ? *r->oldlenp : 0;
    unsigned entries_of_map;

    // Zero must not get through, as the room is divided by the element's size below.
    if (element <= 0 || unsigned(element) > MAX_ELEMENT)
        return EINVAL;
    if (r->oldp) {
        // The limit also keeps the offsets into the buffer, computed as unsigned, from
        // overflowing.
        if (room > MAX_BUFFER)
            return E2BIG;
        if (room < unsigned(element))
            return ENOMEM;
    }
    if (int error = report_entries(r, pid, unsigned(element), unsigned(room / unsigned(element)),
                                   &entries_of_map))
        return error;
    *r->oldlenp = std::size_t(element) * entries_of_map;
    // With elements of 64 bytes and room for 160, two records are copied. If the map has 5
    // entries, the length becomes 320 and the result is ENOSPC. A buffer too small for even one
    // element has got ENOMEM above.
    return r->oldp && *r->oldlenp > room ? ENOSPC : 0;
}

static int sysctl_vmproc(const sysctl_request *r, const sysctlnode *node)
{
    if (r->namelen == 1 && r->name[0] == CTL_QUERY)
        return sysctl_query(r, node);
    // The rest of the name is the operation, the process and the size of an element.
    if (r->namelen != 3 || r->name[0] != VM_PROC_MAP)
        return EINVAL;

    /* To look at a map may take long. */
    const tree_unlocked open;
    return report_vmmap(r, r->name[1], r->name[2]);
}

/* Whoever has a page there turns the kernel's null pointers into his own data. */
static int sysctl_user_va0_disable(const sysctl_request *r, const sysctlnode *node)
{
    int disable = user_va0_disable, error;

    if (!sysctl_new_int(r, node, &disable, &error))
        return error;
    // Only the step from forbidden to allowed needs the privilege; forbidding it again, or writing
    // the value it has, does not. A request without an lwp has no credentials to ask about.
    if (user_va0_disable && !disable && r->l &&
        kauth_authorize_system(r->l->l_cred, KAUTH_SYSTEM_MAP_VA_ZERO) != 0)
        return EPERM;
    // Any value but 0 is kept as 1.
    user_va0_disable = disable != 0;
    return 0;
}

void sysctl_uvmmap_setup(sysctllog **)
{
    static constexpr sysctl_item items[] = {
        {.number = VM_PROC, .name = "proc", .type = CTLTYPE_STRUCT, .handler = sysctl_vmproc},
        {.number = CTL_CREATE,
         .name = "user_va0_disable",
         .type = CTLTYPE_INT,
         .flags = CTLFLAG_READWRITE,
         .size = sizeof(int),
         .handler = sysctl_user_va0_disable},
    };
    sysctl_create_items(CTL_VM, items);
}
