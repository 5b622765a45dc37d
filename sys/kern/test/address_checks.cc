/*
 * The compiler has every load and store of the test image checked here. Each 8 bytes of
 * memory have a byte that tells how many of them may be touched, from the first on, or why
 * none may. The allocators keep these up to date (see kern/alloc/marks.h).
 *
 * The first access to memory that nobody has stops the system and names who touched it and
 * who freed it. What the assembler routines for strings do is checked at their callers.
 */
#include "kern/test/address_checks.h"
#include "kern/alloc/marks.h"
#include "kern/base/assert.h"
#include "kern/base/debugger.h"
#include "kern/base/printf.h"
#include "kern/base/system.h"
#include "kern/cpu/info.h"
#include "machine/copy.h"
#include "machine/interrupts_off.h"
#include <cstdint>

using shadow_t = std::int8_t;

enum : shadow_t {
    USABLE = 0, /* and 1 to 7: so many bytes */
    REDZONE = -1,
    UNALLOCATED = -2,
    FREED = -3,
};

/*
 * Directly mapped memory and the start of the kernel's map, where allocators get theirs. The image
 * is at the start of the first, where nothing needs a shadow: the map has it.
 */
static constexpr std::uintptr_t DIRECT_START = 0x80000000;
static constexpr std::uintptr_t MAPPED_START = 0xc0000000;
static constexpr std::size_t DIRECT_SIZE = 128 << 20;
static constexpr std::size_t MAPPED_SIZE = 32 << 20;
static shadow_t shadow[DIRECT_SIZE / 8];

/* The first mark opens the checks: before it, the memory above may not be cleared yet. */
[[gnu::section(".data")]] static constinit bool open = false;

struct free_record {
    std::uintptr_t start;
    std::size_t size;
    const void *caller;
};

static constexpr unsigned FREES = 1 << 14;
static free_record frees[FREES]; /* the last ones, in a ring */
static constinit volatile unsigned free_count = 0;

static shadow_t *shadow_of(std::uintptr_t address)
{
    const bool direct = address - DIRECT_START - MAPPED_SIZE < DIRECT_SIZE - MAPPED_SIZE;
    const bool mapped = address - MAPPED_START < MAPPED_SIZE;
    return open && (direct || mapped) ? &shadow[address % DIRECT_SIZE / 8] : nullptr;
}

static const free_record *last_free(std::uintptr_t address)
{
    for (unsigned i = 1; i <= FREES && i <= free_count; i++) {
        const free_record &record = frees[(free_count - i) % FREES];
        if (address - record.start < record.size)
            return &record;
    }
    return nullptr;
}

struct place_name {
    char text[48];
    explicit place_name(const void *place)
    {
        db_symstr(text, sizeof(text), reinterpret_cast<std::uintptr_t>(place), DB_STGY_DATA);
    }
};

[[gnu::noinline, gnu::cold]] static void report(std::uintptr_t address, std::size_t size,
                                                const char *access, const void *caller)
{
    if (panicstr)
        return;
    shadow_t why = *shadow_of(address);
    if (why >= 0)
        why = *shadow_of(address + size - 1);
    const free_record *record = last_free(address);
    place_name toucher(caller);
    if (why >= 0 || why == REDZONE)
        panic("%s of %zu bytes at %#zx by %s, beyond the end of its block", access, size, address,
              toucher.text);
    if (!record)
        panic("%s of %zu bytes at %#zx by %s, which nobody has", access, size, address,
              toucher.text);
    panic("%s of %zu bytes at %#zx by %s, freed by %s", access, size, address, toucher.text,
          place_name(record->caller).text);
}

bool may_be_touched(const void *p, std::size_t size)
{
    auto start = reinterpret_cast<std::uintptr_t>(p);
    std::uintptr_t last = start + size - 1;
    const shadow_t *at = shadow_of(start);
    const shadow_t *end = shadow_of(last);
    if (size == 0 || !at || !end)
        return true;
    if (last < start) /* a negative length */
        return false;
    for (std::uint32_t four; end - at >= int(sizeof(four)); at += sizeof(four)) {
        __builtin_memcpy(&four, at, sizeof(four));
        if (four != 0) /* not all are usable */
            return false;
    }
    while (at < end)
        if (*at++ != USABLE)
            return false;
    return *end == USABLE || int(last & 7) < *end;
}

/* Reached by a jump from a function that has no frame, so the return address is the toucher's. */
[[gnu::noinline]] static void look_closely(std::uintptr_t address, std::size_t size,
                                           const char *access)
{
    if (!may_be_touched(reinterpret_cast<const void *>(address), size))
        report(address, size, access, __builtin_return_address(0));
}

/*
 * Every access comes here, and most find all of their 8 bytes usable. They lie within 8. What has
 * no shadow sees that of others, and is not taken for theirs after a closer look.
 */
static inline void check_aligned(std::uintptr_t address, std::size_t size, const char *access)
{
    if (shadow[address % DIRECT_SIZE / 8] != USABLE)
        look_closely(address, size, access);
}

#define CHECK(size)                                                                                \
    extern "C" void __asan_load##size##_noabort(std::uintptr_t address)                            \
    {                                                                                              \
        check_aligned(address, size, "load");                                                      \
    }                                                                                              \
    extern "C" void __asan_store##size##_noabort(std::uintptr_t address)                           \
    {                                                                                              \
        check_aligned(address, size, "store");                                                     \
    }

CHECK(1)
CHECK(2)
CHECK(4)
CHECK(8)

static inline void check_range(const void *p, std::size_t size, const char *access,
                               const void *caller)
{
    if (!may_be_touched(p, size))
        report(reinterpret_cast<std::uintptr_t>(p), size, access, caller);
}

extern "C" {
void __asan_load16_noabort(const void *p)
{
    check_range(p, 16, "load", __builtin_return_address(0));
}

void __asan_store16_noabort(const void *p)
{
    check_range(p, 16, "store", __builtin_return_address(0));
}

void __asan_loadN_noabort(const void *p, std::size_t size)
{
    check_range(p, size, "load", __builtin_return_address(0));
}

void __asan_storeN_noabort(const void *p, std::size_t size)
{
    check_range(p, size, "store", __builtin_return_address(0));
}

/* Stacks are not checked. */
void __asan_handle_no_return() {}

/* The assembler routines, by the names that they have in this image. */
void *unchecked_memcpy(void *, const void *, std::size_t);
void *unchecked_memmove(void *, const void *, std::size_t);
void *unchecked_memset(void *, int, std::size_t);
int unchecked_memcmp(const void *, const void *, std::size_t);
int unchecked_copyin(user_ptr<const void> user, void *kernel, std::size_t length);
int unchecked_copyout(const void *kernel, user_ptr<void> user, std::size_t length);

void *memcpy(void *to, const void *from, std::size_t size)
{
    check_range(from, size, "load", __builtin_return_address(0));
    check_range(to, size, "store", __builtin_return_address(0));
    return unchecked_memcpy(to, from, size);
}

void *memmove(void *to, const void *from, std::size_t size)
{
    check_range(from, size, "load", __builtin_return_address(0));
    check_range(to, size, "store", __builtin_return_address(0));
    return unchecked_memmove(to, from, size);
}

void *memset(void *to, int byte, std::size_t size)
{
    check_range(to, size, "store", __builtin_return_address(0));
    return unchecked_memset(to, byte, size);
}

int memcmp(const void *a, const void *b, std::size_t size)
{
    check_range(a, size, "load", __builtin_return_address(0));
    check_range(b, size, "load", __builtin_return_address(0));
    return unchecked_memcmp(a, b, size);
}

/* Checked afterwards: what a program asks for in vain may be larger than the buffer. */
int copyin(user_ptr<const void> user, void *kernel, std::size_t length)
{
    int error = unchecked_copyin(user, kernel, length);
    if (error == 0)
        check_range(kernel, length, "store", __builtin_return_address(0));
    return error;
}

int copyout(const void *kernel, user_ptr<void> user, std::size_t length)
{
    int error = unchecked_copyout(kernel, user, length);
    if (error == 0)
        check_range(kernel, length, "load", __builtin_return_address(0));
    return error;
}
}

static void set_shadow(const void *p, std::size_t size, shadow_t value)
{
    if (shadow_t *first = shadow_of(reinterpret_cast<std::uintptr_t>(p)))
        unchecked_memset(first, value, (size + 7) / 8);
}

void mark_unallocated(const void *p, std::size_t size)
{
    open = true;
    set_shadow(p, size, UNALLOCATED);
}

void mark_allocated(const void *p, std::size_t size, std::size_t given)
{
    set_shadow(p, given, REDZONE);
    set_shadow(p, size, USABLE);
    if (size % 8 != 0)
        set_shadow(static_cast<const char *>(p) + size / 8 * 8, 1, size % 8);
}

void mark_freed(const void *p, std::size_t size, const void *caller)
{
    const shadow_t *first = shadow_of(reinterpret_cast<std::uintptr_t>(p));
    if (first && *first < 0 && !panicstr) {
        const free_record *record = last_free(reinterpret_cast<std::uintptr_t>(p));
        panic("%p freed by %s, and before by %s", p, place_name(caller).text,
              record ? place_name(record->caller).text : "nobody");
    }
    {
        interrupts_off closed;
        frees[free_count % FREES] = {reinterpret_cast<std::uintptr_t>(p), size, caller};
        free_count = free_count + 1;
    }
    set_shadow(p, size, FREED);
}
