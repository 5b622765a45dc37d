/* Arenas as the debugger shows them. */
#include "kern/alloc/vmem_impl.h"

// Prints arenas, their tags and free lists through the printer it is given, and finds the ranges
// that hold an address. The walks take no locks: they count on the system standing still.
static const char *type_name(btag_type type)
{
    switch (type) {
    case BT_TYPE_SPAN:
        return "span";
    case BT_TYPE_SPAN_STATIC:
        return "static span";
    case BT_TYPE_FREE:
        return "free";
    case BT_TYPE_BUSY:
        return "busy";
    }
    // Reached when a tag holds none of the four types, say because it was overwritten.
    return "BOGUS";
}

static void print_tag(const vmem_btag *bt, vmem_printer print)
{
    print("\t%p: %llu, %llu, %d(%s)\n", bt, (unsigned long long)bt->bt_start,
          (unsigned long long)bt->bt_size, int(bt->bt_type), type_name(bt->bt_type));
}

void vmem_print(vmem *vm, const char *, vmem_printer print) SYSTEM_STANDS_STILL
{
    print("vmem %p '%s'\n", vm, vm->vm_name);
    for (const vmem_btag *bt = vm->vm_seglist.first(); bt; bt = vm->vm_seglist.next(bt))
        print_tag(bt, print);
    for (unsigned order = 0; order < VMEM_MAXORDER; order++) {
        if (vm->vm_freelist[order].empty())
            continue;
        print("freelist[%d]\n", int(order));
        for (const vmem_btag &bt : vm->vm_freelist[order])
            print_tag(&bt, print);
    }
}

void vmem_printall(const char *modifiers, vmem_printer print)
{
    for (vmem &vm : vmem_list)
        vmem_print(&vm, modifiers, print);
}

void vmem_whatis(vmem_addr_t address, vmem_printer print) SYSTEM_STANDS_STILL
{
    for (const vmem &vm : vmem_list) {
        for (const vmem_btag *bt = vm.vm_seglist.first(); bt; bt = vm.vm_seglist.next(bt)) {
            bool span = bt->bt_type == BT_TYPE_SPAN || bt->bt_type == BT_TYPE_SPAN_STATIC;
            // Spans are skipped, as the ranges tiling them cover the same addresses. The
            // subtraction is unsigned, so one comparison checks both ends: for start 0x5000 and
            // size 0x1000, 0x5fff gives 0xfff and matches, while 0x4fff wraps to a huge number and
            // doesn't.
            if (span || address - bt->bt_start >= bt->bt_size)
                continue;
            print("%p is %p+%zu in VMEM '%s' (%s)\n", reinterpret_cast<void *>(address),
                  reinterpret_cast<void *>(bt->bt_start), std::size_t(address - bt->bt_start),
                  vm.vm_name, bt->bt_type == BT_TYPE_BUSY ? "allocated" : "free");
        }
    }
}
