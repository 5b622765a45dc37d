/*
 * What a program has a call copy into the kernel, and what stays there while the call waits for
 * others, perhaps for ever. A user may have thousands of threads that do, so each user has a share
 * of the memory and of the kernel's addresses.
 */
#pragma once

#include "kern/alloc/kmem.h"
#include "machine/copy.h"

struct uidinfo;

/* A part of that share, for the scope of a call. What is little beside the thread is free. */
class call_memory
{
public:
    call_memory() = default;
    ~call_memory()
    {
        if (user_)
            give_back();
    }
    call_memory(const call_memory &) = delete;
    call_memory &operator=(const call_memory &) = delete;

    /* Once, before there is the memory. ENOMEM: the user's calls have too much already. */
    int take(std::size_t size) { return size <= LITTLE ? 0 : take_share(size); }

private:
    int take_share(std::size_t size);
    void give_back() const;

    static constexpr std::size_t LITTLE = 1024;
    uidinfo *user_ = nullptr;
    std::size_t size_;
};

/* Room for an array, on the stack if it is short. */
template <class T, unsigned FEW>
class call_buffer
{
public:
    call_buffer() = default;
    ~call_buffer()
    {
        if (count_ != 0)
            kmem_free_array(first, count_);
    }
    call_buffer(const call_buffer &) = delete;
    call_buffer &operator=(const call_buffer &) = delete;

    /* Either once. ENOMEM. */
    int make_room(unsigned count)
    {
        if (count <= FEW) {
            first = few_;
            return 0;
        }
        if (int error = memory_.take(count * sizeof(T)))
            return error;
        first = kmem_alloc_array<T>(count);
        count_ = count;
        return 0;
    }

    int fetch(user_ptr<const T> from, unsigned count)
    {
        const int error = make_room(count);
        return error ? error : copyin(from, first, count * sizeof(T));
    }

    T *first = nullptr;

private:
    unsigned count_ = 0; /* of what is not on the stack */
    call_memory memory_;
    T few_[FEW];
};
