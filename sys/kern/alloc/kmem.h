/*
 * Memory of any size.
 *
 *     auto *slot = kmem_new<lease_slot>();             one record, zeroed
 *     auto *page = kmem_alloc_array<char>(PAGE_SIZE);  many, as they come
 *     kmem_free_array(page, PAGE_SIZE);
 *     kmem_delete(slot);
 *
 * kmem_alloc() is for memory without a type. The size given when memory is freed must be the
 * size it was asked for: a mismatch is caught.
 *
 * With KM_SLEEP an allocation never fails; with KM_NOSLEEP it may return null. The plain
 * forms are for threads, the `intr` forms also for interrupt handlers.
 */
#pragma once

#include <cstddef>
#include <new>
#include <type_traits>

enum : unsigned {
    KM_SLEEP = 0x1,
    KM_NOSLEEP = 0x2,
};

extern "C" {
void *kmem_alloc(std::size_t size, unsigned flags);
void *kmem_zalloc(std::size_t size, unsigned flags);
void kmem_free(void *, std::size_t size);

void *kmem_intr_alloc(std::size_t size, unsigned flags);
void *kmem_intr_zalloc(std::size_t size, unsigned flags);
void kmem_intr_free(void *, std::size_t size);

void kmem_init();
std::size_t kmem_roundup_size(std::size_t size);

char *kmem_asprintf(const char *format, ...) __attribute__((format(printf, 1, 2)));
/* With the size that kmem_free() wants, unless that is null. */
char *kmem_strdupsize(const char *string, std::size_t *size, unsigned flags);
char *kmem_strndup(const char *string, std::size_t maximum, unsigned flags);
void kmem_strfree(char *);

/* The caller's own buffer when it is large enough. */
void *kmem_tmpbuf_alloc(std::size_t size, void *stackbuf, std::size_t stackbufsize, unsigned flags);
void kmem_tmpbuf_free(void *, std::size_t size, void *stackbuf);
}

/* Blocks start at a multiple of 8, those of 128 bytes and more at one of 128. */
template <class T>
inline constexpr bool kmem_aligns = alignof(T) <= (sizeof(T) < 128 ? 8 : 128);

/* A record of zeroes, but for the members that the type itself gives another value. */
template <class T>
T *kmem_new(unsigned flags = KM_SLEEP)
{
    static_assert(kmem_aligns<T> && std::is_trivially_destructible_v<T>);
    if constexpr (std::is_trivially_default_constructible_v<T>) {
        return static_cast<T *>(kmem_zalloc(sizeof(T), flags));
    } else {
        void *memory = kmem_alloc(sizeof(T), flags);
        return memory ? new (memory) T() : nullptr;
    }
}

/* The same with a tail of zeroes, `size` bytes in all. Freed with kmem_free(). */
template <class T>
T *kmem_new_sized(std::size_t size, unsigned flags = KM_SLEEP)
{
    static_assert(kmem_aligns<T> && std::is_trivially_destructible_v<T>);
    void *memory = kmem_zalloc(size, flags);
    if constexpr (!std::is_trivially_default_constructible_v<T>) {
        if (memory)
            return new (memory) T();
    }
    return static_cast<T *>(memory);
}

/* The same for interrupt handlers, too. Freed with kmem_intr_free(). */
template <class T>
T *kmem_intr_new_sized(std::size_t size, unsigned flags)
{
    static_assert(kmem_aligns<T> && std::is_trivially_default_constructible_v<T>);
    return static_cast<T *>(kmem_intr_zalloc(size, flags));
}

template <class T>
void kmem_delete(T *object)
{
    kmem_free(object, sizeof(T));
}

/* One record, and the same for interrupt handlers, too. */
template <class T>
T *kmem_intr_new(unsigned flags)
{
    static_assert(kmem_aligns<T> && std::is_trivially_destructible_v<T>);
    void *memory = kmem_intr_alloc(sizeof(T), flags);
    return memory ? new (memory) T() : nullptr;
}

template <class T>
void kmem_intr_delete(T *object)
{
    kmem_intr_free(object, sizeof(T));
}

/* A number that no memory could hold is refused like any other that is too large. */
template <class T>
std::size_t kmem_array_size(std::size_t count)
{
    std::size_t size;
    return __builtin_mul_overflow(count, sizeof(T), &size) ? ~std::size_t{0} : size;
}

template <class T>
T *kmem_alloc_array(std::size_t count, unsigned flags = KM_SLEEP)
{
    static_assert(kmem_aligns<T> && std::is_trivially_default_constructible_v<T>);
    return static_cast<T *>(kmem_alloc(kmem_array_size<T>(count), flags));
}

template <class T>
T *kmem_zalloc_array(std::size_t count, unsigned flags = KM_SLEEP)
{
    static_assert(kmem_aligns<T> && std::is_trivially_destructible_v<T>);
    auto *array = static_cast<T *>(kmem_zalloc(kmem_array_size<T>(count), flags));
    if constexpr (!std::is_trivially_default_constructible_v<T>) {
        for (std::size_t i = 0; array && i < count; i++)
            new (&array[i]) T();
    }
    return array;
}

template <class T>
void kmem_free_array(T *array, std::size_t count)
{
    kmem_free(array, count * sizeof(T));
}
