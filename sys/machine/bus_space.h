/*
 * Registers of devices. A driver maps a range of bus addresses with the tag that its bus gave it,
 * and reads and writes at offsets from the handle that it got for the range. The tag knows the
 * device's byte order: values are always the processor's, except in the stream forms, which move
 * bytes as they stand.
 *
 * `multi` forms go on accessing one register, `region` forms advance by the width each time.
 */
#pragma once

#include <cstdint>

using bus_addr_t = std::uint64_t;
using bus_size_t = std::uint64_t;
using bus_space_handle = std::uint32_t;

/* One range seen from two sides, the bus's and the system's. The ends are inclusive: 0x1000 bytes
   from 0x10000 end at 0x10fff, so a size is end - start + 1. */
struct bus_space_translation {
    bus_addr_t bst_bus_start;
    bus_addr_t bst_bus_end; /* the last byte, as below */
    bus_addr_t bst_sys_start;
    bus_addr_t bst_sys_end;
    int bst_align_stride;
    int bst_flags;
};

/* Two separate sets that share the values 1 and 2: the first goes to bus_space_map(), the second
   to bus_space_barrier(). All are plain ints, so the compiler does not notice a flag from the
   wrong set. Flags of one set can be joined with |. */
enum : int {
    BUS_SPACE_MAP_CACHEABLE = 0x1,
    BUS_SPACE_MAP_LINEAR = 0x2, /* the range is memory, not registers */
    BUS_SPACE_MAP_PREFETCHABLE = 0x4,

    BUS_SPACE_BARRIER_READ = 0x1,
    BUS_SPACE_BARRIER_WRITE = 0x2,
};

/* Declares four members, one for each access width in bytes, by pasting the width to the name:
   read becomes read_1, read_2, read_4 and read_8. The arguments are the cookie, the handle and the
   offset. */
#define BUS_SPACE_READ(slot)                                                                       \
    std::uint8_t (*slot##_1)(void *, bus_space_handle, bus_size_t);                                \
    std::uint16_t (*slot##_2)(void *, bus_space_handle, bus_size_t);                               \
    std::uint32_t (*slot##_4)(void *, bus_space_handle, bus_size_t);                               \
    std::uint64_t (*slot##_8)(void *, bus_space_handle, bus_size_t);
/* The buffer has the type of the width and is not const, because the slot fills it. */
#define BUS_SPACE_READ_MANY(slot)                                                                  \
    void (*slot##_1)(void *, bus_space_handle, bus_size_t, std::uint8_t *, bus_size_t);            \
    void (*slot##_2)(void *, bus_space_handle, bus_size_t, std::uint16_t *, bus_size_t);           \
    void (*slot##_4)(void *, bus_space_handle, bus_size_t, std::uint32_t *, bus_size_t);           \
    void (*slot##_8)(void *, bus_space_handle, bus_size_t, std::uint64_t *, bus_size_t);
/* The value comes last, in the type of the width, and nothing is returned: a slot has no way to
   report a failed write. */
#define BUS_SPACE_WRITE(slot)                                                                      \
    void (*slot##_1)(void *, bus_space_handle, bus_size_t, std::uint8_t);                          \
    void (*slot##_2)(void *, bus_space_handle, bus_size_t, std::uint16_t);                         \
    void (*slot##_4)(void *, bus_space_handle, bus_size_t, std::uint32_t);                         \
    void (*slot##_8)(void *, bus_space_handle, bus_size_t, std::uint64_t);
/* Here the buffer is the source, hence const. */
#define BUS_SPACE_WRITE_MANY(slot)                                                                 \
    void (*slot##_1)(void *, bus_space_handle, bus_size_t, const std::uint8_t *, bus_size_t);      \
    void (*slot##_2)(void *, bus_space_handle, bus_size_t, const std::uint16_t *, bus_size_t);     \
    void (*slot##_4)(void *, bus_space_handle, bus_size_t, const std::uint32_t *, bus_size_t);     \
    void (*slot##_8)(void *, bus_space_handle, bus_size_t, const std::uint64_t *, bus_size_t);
/* One value for many accesses, passed by itself instead of in a buffer. */
#define BUS_SPACE_SET(slot)                                                                        \
    void (*slot##_1)(void *, bus_space_handle, bus_size_t, std::uint8_t, bus_size_t);              \
    void (*slot##_2)(void *, bus_space_handle, bus_size_t, std::uint16_t, bus_size_t);             \
    void (*slot##_4)(void *, bus_space_handle, bus_size_t, std::uint32_t, bus_size_t);             \
    void (*slot##_8)(void *, bus_space_handle, bus_size_t, std::uint64_t, bus_size_t);
/* Makes a single member, unlike the macros above: the width is already part of the name that is
   passed in. The two pairs of handle and offset are the two sides of the copy. */
#define BUS_SPACE_COPY(slot)                                                                       \
    void (*slot)(void *, bus_space_handle, bus_size_t, bus_space_handle, bus_size_t, bus_size_t);

/* A table of functions that a bus fills in. The inline functions below take it as const and call
   through it without a test, so a slot must be set before a driver uses it. */
struct bus_space_tag {
    void *bs_cookie; /* the first argument of every operation */

    /* A nonzero last argument asks for accounting; bus_space_map() and bus_space_unmap() both pass
       1, which keeps the two in step. */
    int (*map)(void *, bus_addr_t, bus_size_t, int flags, bus_space_handle *, int accounting);
    void (*unmap)(void *, bus_space_handle, bus_size_t, int accounting);
    int (*subregion)(void *, bus_space_handle, bus_size_t offset, bus_size_t, bus_space_handle *);
    int (*translate)(void *, bus_addr_t, bus_size_t, int flags, bus_space_translation *);
    int (*get_window)(void *, int window, bus_space_translation *);
    /* Unlike map, this is given limits instead of an address, and hands back both the address and
       the handle. */
    int (*alloc)(void *, bus_addr_t start, bus_addr_t end, bus_size_t, bus_size_t alignment,
                 bus_size_t boundary, int flags, bus_addr_t *, bus_space_handle *);
    void (*free)(void *, bus_space_handle, bus_size_t);
    void *(*vaddr)(void *, bus_space_handle);
    std::int64_t (*mmap)(void *, bus_addr_t, std::int64_t offset, int protection, int flags);
    void (*barrier)(void *, bus_space_handle, bus_size_t offset, bus_size_t, int flags);

    /* The expansions give 60 pointers: 8 each for read, write and their stream forms together, 32
       for the buffer forms, 8 for set and 4 for copy. */
    BUS_SPACE_READ(read)
    BUS_SPACE_READ_MANY(read_multi)
    BUS_SPACE_READ_MANY(read_region)
    BUS_SPACE_WRITE(write)
    BUS_SPACE_WRITE_MANY(write_multi)
    BUS_SPACE_WRITE_MANY(write_region)
    BUS_SPACE_READ(read_stream)
    BUS_SPACE_READ_MANY(read_multi_stream)
    BUS_SPACE_READ_MANY(read_region_stream)
    BUS_SPACE_WRITE(write_stream)
    BUS_SPACE_WRITE_MANY(write_multi_stream)
    BUS_SPACE_WRITE_MANY(write_region_stream)
    BUS_SPACE_SET(set_multi)
    BUS_SPACE_SET(set_region)
    BUS_SPACE_COPY(copy_region_1)
    BUS_SPACE_COPY(copy_region_2)
    BUS_SPACE_COPY(copy_region_4)
    BUS_SPACE_COPY(copy_region_8)
};
/* The cookie, the ten functions above and the 60 expanded ones make 71 words, 284 bytes with
   32-bit pointers. This catches a slot added or lost, but not two that changed places. With other
   pointer sizes nothing is checked. */
static_assert(sizeof(void *) != 4 || sizeof(bus_space_tag) == 71 * 4);

#undef BUS_SPACE_READ
#undef BUS_SPACE_READ_MANY
#undef BUS_SPACE_WRITE
#undef BUS_SPACE_WRITE_MANY
#undef BUS_SPACE_SET
#undef BUS_SPACE_COPY

/* 0, EINVAL outside the bus's window, or ENOMEM. */
inline int bus_space_map(const bus_space_tag *t, bus_addr_t address, bus_size_t size, int flags,
                         bus_space_handle *handle)
{
    return t->map(t->bs_cookie, address, size, flags, handle, 1);
}
/* The size is asked for again because a handle is a bare 32-bit number that carries no length. */
inline void bus_space_unmap(const bus_space_tag *t, bus_space_handle h, bus_size_t size)
{
    t->unmap(t->bs_cookie, h, size, 1);
}
/* The offset counts from the given handle, not from the start of the bus. The new handle is valid
   only if the result is 0. */
inline int bus_space_subregion(const bus_space_tag *t, bus_space_handle h, bus_size_t offset,
                               bus_size_t size, bus_space_handle *handle)
{
    return t->subregion(t->bs_cookie, h, offset, size, handle);
}
/* Takes the BUS_SPACE_BARRIER flags; 0x3 orders reads and writes both. */
inline void bus_space_barrier(const bus_space_tag *t, bus_space_handle h, bus_size_t offset,
                              bus_size_t length, int flags)
{
    t->barrier(t->bs_cookie, h, offset, length, flags);
}

/* The offset goes to the slot as it is; keeping it within the mapped range is up to the caller. */
inline std::uint8_t bus_space_read_1(const bus_space_tag *t, bus_space_handle h, bus_size_t offset)
{
    return t->read_1(t->bs_cookie, h, offset);
}
inline std::uint16_t bus_space_read_2(const bus_space_tag *t, bus_space_handle h, bus_size_t offset)
{
    return t->read_2(t->bs_cookie, h, offset);
}
/* The value is ready for use: a little-endian register that holds the bytes 78 56 34 12 reads as
   0x12345678, so a driver must not swap it again. */
inline std::uint32_t bus_space_read_4(const bus_space_tag *t, bus_space_handle h, bus_size_t offset)
{
    return t->read_4(t->bs_cookie, h, offset);
}
inline void bus_space_write_1(const bus_space_tag *t, bus_space_handle h, bus_size_t offset,
                              std::uint8_t value)
{
    t->write_1(t->bs_cookie, h, offset, value);
}
/* Forms that have no function of their own here are called through the tag, with the cookie first:
   t->write_2(t->bs_cookie, h, offset, value). */
inline void bus_space_write_4(const bus_space_tag *t, bus_space_handle h, bus_size_t offset,
                              std::uint32_t value)
{
    t->write_4(t->bs_cookie, h, offset, value);
}
