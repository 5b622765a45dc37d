/*
 * Hands a property list to the program that made an ioctl: the list becomes XML text in kernel
 * memory, is copied to new pages mapped into the calling process, and the caller's reference is
 * filled in only when all steps worked.
 */
#include "kern/descriptor/ioctl_plist.h"
#include "abi/errno.h"
#include "abi/ioctl.h"
#include "kern/alloc/kern_malloc.h"
#include "kern/process/proc.h"
#include "lib/libkern/string.h"
#include "libprop/prop.h"
#include "machine/copy.h"
#include "uvm/map/map.h"

/* Memory that is the program's from now on, as if it had asked for it. */
static int map_new_memory(vsize_t size, user_ptr<void> *address)
{
    vm_map *map = &curproc()->p_vmspace->vm_map_;
    constexpr vm_prot_t access = VM_PROT_READ | VM_PROT_WRITE;
    // The search starts from the top of the map; uvm_map() puts the address it chose into `at`.
    vaddr_t at = vm_map_max(map);

    int error = uvm_map(
        map, &at, round_page(size), nullptr, UVM_UNKNOWN_OFFSET, 0,
        UVM_MAPFLAG(access, VM_PROT_ALL, UVM_INHERIT_COPY, UVM_ADVICE_NORMAL, UVM_FLAG_COW));
    *address = user_ptr<void>(at);
    return error;
}

int prop_dictionary_copyout_ioctl(prop_xml_ref *ref, unsigned long command,
                                  prop_dictionary *dictionary)
{
    if (!(command & IOC_OUT))
        return EFAULT;
    char *text = prop_dictionary_externalize(dictionary);
    if (!text)
        return ENOMEM;

    // The NUL goes along and is counted: a text of 99 characters gives a size of 100.
    const std::size_t size = strlen(text) + 1;
    user_ptr<void> address;
    int error = map_new_memory(size, &address);
    if (error == 0)
        error = copyout(text, address, size);
    if (error == 0)
        *ref = {address.address(), std::uint32_t(size)};
    kern_free(text);
    return error;
}
