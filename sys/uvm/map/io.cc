/* Reading and writing memory of a map that need not be the current one. */
#include "abi/errno.h"
#include "uvm/map/map.h"
#include "uvm/uio.h"

static constexpr vsize_t LARGEST_WINDOW = 64 * 1024;

/* Show the part that begins at the address in the kernel's map; less of it when space is short. */
static int open_window(vm_map *map, vaddr_t va, vsize_t *size, vaddr_t *window, int flags)
{
    for (;;) {
        int error =
            uvm_map_extract(map, trunc_page(va), *size, kernel_map, window,
                            flags | UVM_EXTRACT_CONTIG | UVM_EXTRACT_MAXPROT | UVM_EXTRACT_QREF);
        if (error != ENOMEM || *size <= PAGE_SIZE)
            return error;
        *size = trunc_page(*size / 2);
    }
}

int uvm_io(vm_map *map, uio *uio, int flags)
{
    const std::uint64_t offset = std::uint64_t(uio->uio_offset);
    vaddr_t va = vaddr_t(offset);
    vsize_t left = uio->uio_resid;

    if (left == 0)
        return 0;
    if (va + left < va)
        return EIO;
    if (offset >= VM_MAXUSER_ADDRESS)
        return 0;
    if (left > VM_MAXUSER_ADDRESS - va)
        left = VM_MAXUSER_ADDRESS - va;

    while (left > 0) {
        const vsize_t skipped = va & PAGE_MASK;
        vsize_t size =
            left > LARGEST_WINDOW - skipped ? LARGEST_WINDOW : round_page(skipped + left);
        vaddr_t window;

        if (int error = open_window(map, va, &size, &window, flags))
            return error;
        vsize_t part = left < size - skipped ? left : size - skipped;
        int error = uiomove(reinterpret_cast<void *>(window + skipped), part, uio);
        uvm_unmap1(kernel_map, window, window + size, 0);
        if (error)
            return error;
        va += part;
        left -= part;
    }
    return 0;
}
