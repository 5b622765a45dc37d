/*
 * An address that a program gave. Only the routines of `machine/copy.h`, and those that build
 * on them, follow it; it is one word in a register, like the pointer that it stands for.
 */
#pragma once

#include "abi/types.h"
#include <concepts>
#include <cstddef>

template <class T>
class user_ptr
{
public:
    user_ptr() = default;
    constexpr user_ptr(std::nullptr_t) : address_(0) {}
    constexpr explicit user_ptr(vaddr_t address) : address_(address) {}

    template <class U>
        requires std::convertible_to<U *, T *>
    constexpr user_ptr(user_ptr<U> other) : address_(other.address())
    {
    }

    constexpr vaddr_t address() const { return address_; }
    constexpr explicit operator bool() const { return address_ != 0; }

    /* For callees that serve both memories and are told apart from it whose the address is. */
    T *pointer() const { return reinterpret_cast<T *>(address_); }

    template <class U>
    constexpr user_ptr<U> as() const
    {
        return user_ptr<U>(address_);
    }

    constexpr user_ptr operator+(std::size_t count) const
    {
        return user_ptr(address_ + count * sizeof(T));
    }
    constexpr user_ptr &operator+=(std::size_t count) { return *this = *this + count; }

private:
    vaddr_t address_;
};

/* The other way: an address in either memory, where a flag or an address space tells in which. */
template <class T>
user_ptr<T> as_user_ptr(T *p)
{
    return user_ptr<T>(reinterpret_cast<vaddr_t>(p));
}

static_assert(sizeof(user_ptr<void>) == sizeof(vaddr_t));
