/* mmap(): which memory, how much of it, and where. */
#include "abi/errno.h"
#include "abi/mman.h"
#include "io/descriptor/filedesc.h"
#include "kern/process/life/emul.h"
#include "kern/process/limits/limits.h"
#include "kern/process/proc.h"
#include "kern/thread/head.h"
#include "lib/libkern/minmax.h"
#include "uvm/mman/mmap.h"
#include "uvm/mman/syscalls.h"

/* The length in whole pages, from the page that holds the position on. */
static int find_size(const sys_mmap_args *uap, vsize_t *size)
{
    if (uap->len == 0 && !(uap->flags & MAP_ANON))
        return EINVAL;
    const std::uint64_t end = std::uint64_t{uap->len} + vsize_t(uap->pos & off_t{PAGE_MASK});
    if (end > ~std::uint32_t{0} - PAGE_MASK)
        return ENOMEM;
    *size = round_page(vsize_t(end));
    return 0;
}

static int check_fixed(const vm_map *map, vaddr_t address, vsize_t size)
{
    if ((address & PAGE_MASK) || address < vm_map_min(map))
        return EINVAL;
    if (address + size < address)
        return EOVERFLOW;
    return address + size > vm_map_max(map) ? EFBIG : 0;
}

/* What a descriptor stands for. The object, if there is one, comes with a reference. */
static int ask_file(file *fp, const sys_mmap_args *uap, uvm_mmap_request *request)
{
    const vm_prot_t prot = uap->prot & VM_PROT_ALL;
    const vm_prot_t extra = uap->prot >> PROT_MAX_SHIFT & VM_PROT_ALL;

    if (!fp->f_ops->fo_mmap)
        return ENODEV;
    if (int error = fp->f_ops->fo_mmap(fp, &request->foff, request->size, prot, &request->flags,
                                       &request->advice, &request->uobj, &request->maxprot))
        return error;
    if (((prot | extra) & ~request->maxprot) == 0)
        return 0;
    if (request->uobj)
        request->uobj->pgops->pgo_detach(request->uobj);
    return EACCES;
}

/* A hint that cannot be followed is none: then it is the default address. */
static int map_near(vm_map *map, vaddr_t *address, vaddr_t fallback,
                    const uvm_mmap_request &request)
{
    uvm_object *uobj = request.uobj;

    if ((request.flags & MAP_FIXED) || *address == fallback)
        return uvm_mmap(map, address, request);
    if (uobj)
        uobj->pgops->pgo_reference(uobj);
    int error = uvm_mmap(map, address, request);
    if (error) {
        *address = fallback;
        return uvm_mmap(map, address, request);
    }
    if (uobj)
        uobj->pgops->pgo_detach(uobj);
    return 0;
}

int sys_mmap(lwp *l, const sys_mmap_args *uap, register_t *result)
{
    proc *p = proc_of(l);
    vm_map *map = &p->p_vmspace->vm_map_;
    const vsize_t pageoff = vsize_t(uap->pos & off_t{PAGE_MASK});
    const bool topdown = map->flags & VM_MAP_DOWNWARD;
    vaddr_t address = uap->addr.address(), fallback = 0;
    uvm_mmap_request request = {
        .prot = uap->prot & VM_PROT_ALL,
        .maxprot = VM_PROT_ALL,
        .flags = uap->flags,
        .advice = UVM_ADVICE_NORMAL,
        .foff = uap->pos - off_t(pageoff),
        .locklimit = p->p_limit->pl_rlimit[RLIMIT_MEMLOCK].rlim_cur,
    };

    if ((uap->flags & (MAP_SHARED | MAP_PRIVATE)) == (MAP_SHARED | MAP_PRIVATE))
        return EINVAL;
    if (int error = find_size(uap, &request.size))
        return error;
    if (uap->flags & MAP_FIXED) {
        address -= pageoff;
        if (int error = check_fixed(map, address, request.size))
            return error;
    } else {
        fallback =
            p->p_emul->e_vm_default_addr(p, p->p_vmspace->vm_dataaddr, request.size, topdown);
        if (address == 0 || !(uap->flags & MAP_HINTONLY))
            address = address == 0 || !topdown ? max(address, fallback) : min(address, fallback);
    }

    if (uap->flags & MAP_ANON) {
        if (uap->fd != -1)
            return EINVAL;
        if (request.size == 0) {
            *result = register_t(address);
            return 0;
        }
        if (int error = map_near(map, &address, fallback, request))
            return error;
    } else {
        file *fp = fd_getfile(uap->fd);
        if (!fp)
            return EBADF;
        int error = ask_file(fp, uap, &request);
        if (error == 0)
            error = map_near(map, &address, fallback, request);
        fd_putfile(uap->fd);
        if (error)
            return error;
    }
    *result = register_t(address + pageoff);
    return 0;
}
