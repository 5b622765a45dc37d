/*
 * Device registers in memory, for any bus: what differs is the device's byte order, the window
 * of bus addresses, and whether an extent keeps account of what is mapped.
 *
 * The window is the processor's as well: a bus address is a physical one. Below 512 MiB it is
 * reached without translation, in the cached or the uncached window; only a range that ends
 * exactly there needs pages of its own.
 */
#pragma once

#include "abi/errno.h"
#include "arch/mips/cpu/cp0.h"
#include "arch/mips/cpu/stubs.h"
#include "kern/alloc/extent.h"
#include "kern/base/assert.h"
#include "kern/base/printf.h"
#include "lib/libkern/byteorder.h"
#include "machine/bus_space.h"
#include "machine/ipl.h"
#include "uvm/map/km.h"
#include "uvm/pmap/pmap.h"
#include <type_traits>

/*
 * `Bus` says: `name`, which stands in front of the operations' names in messages; `swapped`, for
 * devices of the other byte order; `start` and `end` of the window; `extent_of(cookie)`, null
 * where nobody keeps account.
 */
template <class Bus>
struct memory_space {
    /* Lets the extent allocate its own bookkeeping as regions are taken and returned. */
    static constexpr int EXTENT_FLAGS = EX_MALLOCOK;

    static bool in_window(bus_addr_t address, bus_size_t size)
    {
        /* Compares the last byte, because the end of the window is inclusive. The last test
           catches a sum that wraps round, and also a size of 0 at an address above 0, whose last
           byte would come before its first. */
        return address >= Bus::start && address + size - 1 <= Bus::end &&
               address + size - 1 >= address;
    }

    /* Bus and physical addresses are equal, so the answer is the whole window with the same bounds
       on both sides. */
    static int translate(void *, bus_addr_t address, bus_size_t size, int,
                         bus_space_translation *out)
    {
        if (!in_window(address, size))
            return EINVAL;
        *out = {Bus::start, Bus::end, Bus::start, Bus::end, 0, 0};
        return 0;
    }

    /* There is a single window, number 0. */
    static int get_window(void *, int window, bus_space_translation *out)
    {
        if (window != 0)
            panic("%sget_window: invalid window %d", Bus::window_name, window);
        *out = {Bus::start, Bus::end, Bus::start, Bus::end, 0, 0};
        return 0;
    }

    /* Checks the window, then books the region, then makes the handle, which is a virtual address
       that the access functions use directly. With accounting 0, or on a bus without an extent,
       nothing is booked and overlaps go unnoticed. */
    static int map(void *cookie, bus_addr_t address, bus_size_t size, int flags,
                   bus_space_handle *handle, int accounting)
    {
        if (!in_window(address, size))
            return EINVAL;
        extent *account = accounting ? Bus::extent_of(cookie) : nullptr;
        if (account)
            if (int error = extent_alloc_region(account, address, size, EXTENT_FLAGS))
                return error;
        /* Below the limit the handle is just arithmetic: 0x1f000000 with size 0x1000 becomes
           0xbf000000, or 0x9f000000 if cacheable. */
        if (address + size > MIPS_PHYS_MASK)
            return map_pages(vaddr_t(address), vsize_t(size), handle);
        *handle = vaddr_t(address) |
                  (flags & BUS_SPACE_MAP_CACHEABLE ? MIPS_KSEG0_START : MIPS_KSEG1_START);
        return 0;
    }

    static int map_pages(vaddr_t address, vsize_t size, bus_space_handle *handle)
    {
        /* Pages start on page boundaries, so the offset is put back into the handle. With 4 KiB
           pages, address 0x1ffffff0 and size 0x10 map one page, and the handle points 0xff0 into
           it. */
        const vaddr_t offset = address & PAGE_MASK;
        const vsize_t length = round_page(offset + size);
        const vaddr_t va =
            uvm_km_alloc(kernel_map, length, PAGE_SIZE, UVM_KMF_VAONLY | UVM_KMF_NOWAIT);
        /* The request does not wait, so running out of kernel addresses is an ordinary failure. */
        if (va == 0)
            return ENOMEM;
        /* unmap() tells mapped pages from the fixed windows by this bound alone. */
        KASSERT_TEXT(va >= VM_MIN_KERNEL_ADDRESS, "!(MIPS_KSEG0_P(va) || MIPS_KSEG1_P(va))");
        /* Interrupts stay out until the new mappings are complete. */
        const int s = splhigh();
        for (vsize_t done = 0; done < length; done += PAGE_SIZE)
            pmap_kenter_pa(va + done, trunc_page(address) + done, VM_PROT_READ | VM_PROT_WRITE, 0);
        pmap_update(pmap_kernel());
        splx(s);
        *handle = va + offset;
        return 0;
    }

    /* Works back from the handle to the bus address, since the extent knows regions only by that.
       size must be the one that was mapped. */
    static void unmap(void *cookie, bus_space_handle handle, bus_size_t size, int accounting)
    {
        /* Right for the fixed windows, where 0xbf000000 and 0x9f000000 both give 0x1f000000. For
           mapped pages the next step replaces it. */
        uvm_paddr_t address = handle & MIPS_PHYS_MASK;
        if (handle >= VM_MIN_KERNEL_ADDRESS)
            address = unmap_pages(handle, vsize_t(size));
        extent *account = accounting ? Bus::extent_of(cookie) : nullptr;
        if (!account)
            return;
        /* An address outside the window cannot have come from map() or alloc(). */
        if (!in_window(address, size)) {
            printf("\n%s: sys window[1]=0x%lx-0x%lx\n", Bus::unmap_name,
                   static_cast<unsigned long>(Bus::start), static_cast<unsigned long>(Bus::end));
            panic("%s: don't know how to unmap %#x", Bus::unmap_name, unsigned(handle));
        }
        /* Only a message, because the mapping itself is already gone and the caller gets no
           result. */
        if (int error = extent_free(account, address, size, EXTENT_FLAGS))
            printf("%s: WARNING: could not unmap %#llx-%#llx (error %d)\n", Bus::unmap_name,
                   static_cast<unsigned long long>(address),
                   static_cast<unsigned long long>(address + size - 1), error);
    }

    static uvm_paddr_t unmap_pages(vaddr_t handle, vsize_t size)
    {
        /* The handle kept its offset within the page, so this arrives at the same length as
           map_pages() did. */
        const vsize_t length = round_page((handle & PAGE_MASK) + size);
        uvm_paddr_t address;
        const int s = splhigh();
        /* The physical address is known only from the mapping and has to be read before that is
           removed. */
        if (!pmap_extract(pmap_kernel(), handle, &address))
            panic("%s: pmap_extract failed", Bus::unmap_name);
        pmap_kremove(trunc_page(handle), length);
        pmap_update(pmap_kernel());
        splx(s);
        uvm_km_free(kernel_map, trunc_page(handle), length, UVM_KMF_VAONLY);
        return address;
    }

    /* The whole region is mapped already, so a part of it needs only its address. Neither offset
       nor size is checked. */
    static int subregion(void *, bus_space_handle handle, bus_size_t offset, bus_size_t,
                         bus_space_handle *result)
    {
        *result = handle + vaddr_t(offset);
        return 0;
    }

    /* Lets the extent choose a free region between start and end, then builds the handle in a
       fixed window as map() does. */
    static int alloc(void *cookie, bus_addr_t start, bus_addr_t end, bus_size_t size,
                     bus_size_t alignment, bus_size_t boundary, int flags, bus_addr_t *address,
                     bus_space_handle *handle)
    {
        extent *account = Bus::extent_of(cookie);
        /* Without an extent nobody knows what is free. */
        if (!account)
            return EOPNOTSUPP;
        unsigned long found;
        /* Takes the first region that fits, without looking for a better one. */
        if (int error = extent_alloc_subregion(account,
                                               {.size = vsize_t(size),
                                                .alignment = vsize_t(alignment),
                                                .boundary = vsize_t(boundary),
                                                .substart = vaddr_t(start),
                                                .subend = vaddr_t(end)},
                                               EXTENT_FLAGS | EX_FAST, &found))
            return error;
        /* start and end come from the caller and may reach beyond the window. The region is
           returned, so that a failure leaves the extent as it was. */
        if (!in_window(found, size)) {
            extent_free(account, found, size, EXTENT_FLAGS);
            return EINVAL;
        }
        *address = found;
        *handle = found | (flags & BUS_SPACE_MAP_CACHEABLE ? MIPS_KSEG0_START : MIPS_KSEG1_START);
        return 0;
    }

    /* Always with accounting, since alloc() succeeds only where there is an extent. */
    static void free(void *cookie, bus_space_handle handle, bus_size_t size)
    {
        unmap(cookie, handle, size, 1);
    }

    static void *vaddr(void *, bus_space_handle handle) { return reinterpret_cast<void *>(handle); }

    /* Called for one page at a time. The result is a page number, or -1 if the page does not lie
       wholly within the window. */
    static std::int64_t mmap(void *, bus_addr_t address, std::int64_t offset, int, int flags)
    {
        if (address < Bus::start || !in_window(address + offset, PAGE_SIZE))
            return -1;
        uvm_paddr_t pa = address + offset;
        /* The mark is set before the shift, so it travels down together with the page number. */
        if (flags & BUS_SPACE_MAP_PREFETCHABLE)
            pa |= PMAP_PA_DEVICE;
        return std::int64_t(pa >> PAGE_SHIFT);
    }

    /* Only writes can be held back in the write buffer, so a barrier for reads alone does nothing. */
    static void barrier(void *, bus_space_handle, bus_size_t, bus_size_t, int flags)
    {
        if (flags & BUS_SPACE_BARRIER_WRITE)
            wbflush();
    }

    /* One access. In the plain form the value is the processor's, in a stream it is as it is. */
    template <class T, bool Stream>
    static T read(void *, bus_space_handle handle, bus_size_t offset)
    {
        /* The tag has a slot for this width all the same, and calling it panics. */
        if constexpr (sizeof(T) == 8) {
            panic("%sread%s_8: not implemented!", Bus::name, Stream ? "_stream" : "");
        } else {
            KASSERT_TEXT((offset & (sizeof(T) - 1)) == 0, sizeof(T) == 2   ? "(off & 1) == 0"
                                                          : sizeof(T) == 4 ? "(off & 3) == 0"
                                                                           : "1");
            /* volatile makes this exactly one access of the register's width, which matters where
               reading changes the device's state. */
            const T value = *reinterpret_cast<volatile T *>(handle + vaddr_t(offset));
            return Bus::swapped && !Stream ? reversed(value) : value;
        }
    }

    template <class T, bool Stream>
    static void write(void *, bus_space_handle handle, bus_size_t offset, T value)
    {
        if constexpr (sizeof(T) == 8) {
            panic("%swrite%s_8: not implemented!", Bus::name, Stream ? "_stream" : "");
        } else {
            /* Combining both numbers finds a misaligned handle as well as a misaligned offset: a
               low bit set in either one remains. */
            KASSERT_TEXT(((offset | handle) & (sizeof(T) - 1)) == 0, sizeof(T) == 2 ? "(h & 1) == 0"
                                                                     : sizeof(T) == 4
                                                                         ? "(h & 3) == 0"
                                                                         : "1");
            *reinterpret_cast<volatile T *>(handle + vaddr_t(offset)) =
                Bus::swapped && !Stream ? reversed(value) : value;
        }
    }

    /* A single byte has no order and comes back as it is. */
    template <class T>
    static T reversed(T value)
    {
        if constexpr (sizeof(T) == 2)
            return bswap16(value);
        else if constexpr (sizeof(T) == 4)
            return bswap32(value);
        else
            return value;
    }

    /* Many at once: from one register, or from one after the other. */
    template <class T, bool Stream, bool Region>
    static void read_many(void *c, bus_space_handle handle, bus_size_t offset, T *to,
                          bus_size_t count)
    {
        /* With four 16-bit values at offset 8, a region reads 8, 10, 12 and 14, and the other form
           reads 8 four times. */
        for (; count > 0; count--, offset += Region ? sizeof(T) : 0)
            *to++ = read<T, Stream>(c, handle, offset);
    }

    template <class T, bool Stream, bool Region>
    static void write_many(void *c, bus_space_handle handle, bus_size_t offset, const T *from,
                           bus_size_t count)
    {
        for (; count > 0; count--, offset += Region ? sizeof(T) : 0) {
            write<T, Stream>(c, handle, offset, *from++);
            /* Writes to one register must reach the device one by one; in the write buffer, later
               ones could take the place of earlier ones. Writes to successive addresses have no
               such need. */
            if (!Region)
                wbflush();
        }
    }

    template <class T, bool Region>
    static void set(void *c, bus_space_handle handle, bus_size_t offset, T value, bus_size_t count)
    {
        /* The value is in the processor's order and is swapped anew for each write if the bus
           needs it. */
        for (; count > 0; count--, offset += Region ? sizeof(T) : 0) {
            write<T, false>(c, handle, offset, value);
            if (!Region)
                wbflush();
        }
    }

    /* From the end that does not overwrite what is still to be read. */
    template <class T>
    static void copy(void *c, bus_space_handle from, bus_size_t from_offset, bus_space_handle to,
                     bus_size_t to_offset, bus_size_t count)
    {
        /* Handles are addresses, so overlap can be judged by comparing sums. Copying four 16-bit
           values from offset 0 to 2 starts with the one at 6; starting at 0 would overwrite the
           second value before it was read. */
        const bool backwards = from + from_offset < to + to_offset;
        for (bus_size_t i = 0; i < count; i++) {
            const bus_size_t at = (backwards ? count - 1 - i : i) * sizeof(T);
            /* On a swapped bus the value is reversed twice, so the bytes arrive unchanged. */
            write<T, false>(c, to, to_offset + at, read<T, false>(c, from, from_offset + at));
        }
    }

    /* Devices of the processor's own byte order need no streams of their own. */
    static constexpr bool STREAM = Bus::swapped;

/* Fills the four widths of one operation: EACH(read, READ) sets read_1 to read<std::uint8_t,
   false>, and so on up to read_8. The helper macros are undefined again after use, as they would
   otherwise reach whoever includes this header. */
#define EACH(slot, ...)                                                                            \
    .slot##_1 = __VA_ARGS__(std::uint8_t), .slot##_2 = __VA_ARGS__(std::uint16_t),                 \
    .slot##_4 = __VA_ARGS__(std::uint32_t), .slot##_8 = __VA_ARGS__(std::uint64_t)
#define READ(T)                read<T, false>
#define READ_MULTI(T)          read_many<T, false, false>
#define READ_REGION(T)         read_many<T, false, true>
#define WRITE(T)               write<T, false>
#define WRITE_MULTI(T)         write_many<T, false, false>
#define WRITE_REGION(T)        write_many<T, false, true>
/* On a bus that is not swapped, STREAM is false and these name the very functions of the plain
   slots. On a swapped one they leave out the reversal. */
#define READ_STREAM(T)         read<T, STREAM>
#define READ_MULTI_STREAM(T)   read_many<T, STREAM, false>
#define READ_REGION_STREAM(T)  read_many<T, STREAM, true>
#define WRITE_STREAM(T)        write<T, STREAM>
#define WRITE_MULTI_STREAM(T)  write_many<T, STREAM, false>
#define WRITE_REGION_STREAM(T) write_many<T, STREAM, true>
#define SET_MULTI(T)           set<T, false>
#define SET_REGION(T)          set<T, true>
#define COPY_REGION(T)         copy<T>
    /* Can be evaluated at compile time, so a bus may keep its tag as a constant. The cookie comes
       back as the first argument of the operations, where it serves to find the extent. The
       initialisers must keep the order in which bus_space_tag declares its members. */
    static constexpr bus_space_tag tag(void *cookie)
    {
        return {
            .bs_cookie = cookie,
            .map = map,
            .unmap = unmap,
            .subregion = subregion,
            .translate = translate,
            .get_window = get_window,
            .alloc = alloc,
            .free = free,
            .vaddr = vaddr,
            .mmap = mmap,
            .barrier = barrier,
            EACH(read, READ),
            EACH(read_multi, READ_MULTI),
            EACH(read_region, READ_REGION),
            EACH(write, WRITE),
            EACH(write_multi, WRITE_MULTI),
            EACH(write_region, WRITE_REGION),
            EACH(read_stream, READ_STREAM),
            EACH(read_multi_stream, READ_MULTI_STREAM),
            EACH(read_region_stream, READ_REGION_STREAM),
            EACH(write_stream, WRITE_STREAM),
            EACH(write_multi_stream, WRITE_MULTI_STREAM),
            EACH(write_region_stream, WRITE_REGION_STREAM),
            EACH(set_multi, SET_MULTI),
            EACH(set_region, SET_REGION),
            EACH(copy_region, COPY_REGION),
        };
    }
#undef EACH
#undef READ
#undef READ_MULTI
#undef READ_REGION
#undef WRITE
#undef WRITE_MULTI
#undef WRITE_REGION
#undef READ_STREAM
#undef READ_MULTI_STREAM
#undef READ_REGION_STREAM
#undef WRITE_STREAM
#undef WRITE_MULTI_STREAM
#undef WRITE_REGION_STREAM
#undef SET_MULTI
#undef SET_REGION
#undef COPY_REGION
};
