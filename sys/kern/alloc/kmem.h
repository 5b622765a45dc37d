/*
 * Memory of any size. The size given when it is freed must be the size it was asked for:
 * a mismatch is caught.
 *
 * With KM_SLEEP an allocation never fails; with KM_NOSLEEP it may return null. The plain
 * forms are for threads, the `intr` forms also for interrupt handlers.
 */
#pragma once

#include <cstddef>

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
char *kmem_strdupsize(const char *string, std::size_t *length, unsigned flags);
char *kmem_strndup(const char *string, std::size_t maximum, unsigned flags);
void kmem_strfree(char *);

/* The caller's own buffer when it is large enough. */
void *kmem_tmpbuf_alloc(std::size_t size, void *stackbuf, std::size_t stackbufsize, unsigned flags);
void kmem_tmpbuf_free(void *, std::size_t size, void *stackbuf);
}
