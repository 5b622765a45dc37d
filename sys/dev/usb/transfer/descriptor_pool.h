/*
 * What host controllers work through: descriptors in uncached memory, which goes only with the
 * controller. A descriptor knows its place (`dma`, `offs`, `physaddr`), and `next_free()` is any
 * pointer in it that a free one does not need.
 */
#pragma once

#include "dev/usb/transfer/dma.h"
#include "kern/sync/mutex.h"

template <class Descriptor, std::size_t SIZE>
class usb_descriptor_pool
{
    static_assert(sizeof(Descriptor) <= SIZE);

public:
    bool empty() const { return !free_; }

    /* Takes the lock, which guards the pool, and may sleep; null: no memory. */
    Descriptor *get(kmutex &lock, bus_dma_tag *tag)
    {
        mutex_enter(&lock);
        while (!free_) {
            mutex_exit(&lock);
            usb_dma chunk;
            if (usb_allocmem(tag, CHUNK_SIZE, PAGE, USBMALLOC_COHERENT, &chunk))
                return nullptr;
            mutex_enter(&lock);
            carve(chunk);
        }
        Descriptor *descriptor = free_;
        free_ = descriptor->next_free();
        mutex_exit(&lock);
        descriptor->next_free() = nullptr;
        return descriptor;
    }

    /* With the lock. */
    void put(Descriptor *descriptor) { push(free_, descriptor); }

    /* When all are back. The first descriptor of each chunk stands for all of it. */
    void release()
    {
        Descriptor *firsts = nullptr;
        while (Descriptor *descriptor = free_) {
            free_ = descriptor->next_free();
            if (descriptor->offs == 0)
                push(firsts, descriptor);
        }
        while (Descriptor *first = firsts) {
            firsts = first->next_free();
            usb_dma chunk = first->dma;
            usb_freemem(&chunk);
        }
    }

private:
    static constexpr std::uint32_t PAGE = 4096; /* which no descriptor may cross */
    static constexpr std::uint32_t CHUNK_SIZE = 2 * PAGE;

    static void push(Descriptor *&list, Descriptor *descriptor)
    {
        descriptor->next_free() = list;
        list = descriptor;
    }

    void carve(const usb_dma &chunk)
    {
        for (std::uint32_t page = 0; page < CHUNK_SIZE; page += PAGE)
            for (std::uint32_t at = page; at + SIZE <= page + PAGE; at += SIZE) {
                auto *descriptor = static_cast<Descriptor *>(chunk.address(at));
                descriptor->dma = chunk;
                descriptor->offs = at;
                descriptor->physaddr = std::uint32_t(usb_dmaaddr(&chunk, at));
                push(free_, descriptor);
            }
    }

    Descriptor *free_;
};
